import { spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'

/** What happens to the application as a whole. */
export const app = new EventEmitter<{
  /** The last window has closed and no work that counts as one is running. */
  allClosed: []
  /** The user asked for the application again while it is running. */
  activate: []
  quit: []
}>()

/** Ends the application in order, as closing its last window does. */
export const quit = (): void => void app.emit('quit')

/** Ends this process at once, and the application starts anew. */
export function restart(): never {
  const command = [...process.execArgv, ...process.argv.slice(1)]
  spawn(process.execPath, command, { detached: true, stdio: 'ignore', windowsHide: true }).unref()
  process.exit(0)
}
