import { spawn } from 'node:child_process'
import { resolve } from 'node:path'

/** Asks the system; answers once it has been asked. */
const run = (program: string, ...args: string[]): Promise<void> =>
  new Promise((done, reject) => {
    const child = spawn(program, args, { stdio: 'ignore', detached: true })
    child.once('error', reject)
    child.once('spawn', () => {
      child.unref()
      done()
    })
  })

const opener = process.platform === 'darwin' ? 'open' : 'xdg-open'

export const openExternal = (address: string): Promise<void> =>
  process.platform === 'win32'
    ? run('rundll32.exe', 'url.dll,FileProtocolHandler', address)
    : run(opener, address)

/** Explorer would take what follows a forward slash for a switch. */
export const openFolder = (path: string): Promise<void> =>
  run(process.platform === 'win32' ? 'explorer.exe' : opener, resolve(path))
