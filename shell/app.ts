import { spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { closeBrowser } from './browser'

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

/** Ends this process without waiting for prints, and the application starts anew. */
export async function restart(): Promise<never> {
  // Killed with this process, it would lose what the pages have stored last, such as the cart.
  await closeBrowser()
  const command = [...process.execArgv, ...process.argv.slice(1)]
  spawn(process.execPath, command, { detached: true, stdio: 'ignore', windowsHide: true }).unref()
  process.exit(0)
}
