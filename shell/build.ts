import { readFileSync } from 'node:fs'
import { join } from 'node:path'

/** `npm run dev` is the development run; every other start counts as the packaged build. */
export const isPackaged = process.env.MENSARO_DEV !== '1'

/** The project folder; the start scripts run the host from there. */
export const appDir = process.env.MENSARO_APP_DIR || process.cwd()

export const appVersion: string = JSON.parse(
  readFileSync(join(appDir, 'package.json'), 'utf8'),
).version
