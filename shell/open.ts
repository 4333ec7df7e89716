import { spawn } from 'node:child_process'

const opener = { win32: 'explorer.exe', darwin: 'open' }[process.platform as string] ?? 'xdg-open'

/** Hands a path or address to the system; answers once the system has been asked. */
const open = (target: string): Promise<void> =>
  new Promise((resolve, reject) => {
    const child = spawn(opener, [target], { stdio: 'ignore', detached: true })
    child.once('error', reject)
    child.once('spawn', () => {
      child.unref()
      resolve()
    })
  })

export const openExternal = open
export const openFolder = open
