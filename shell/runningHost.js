import { readFileSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { userDataDir } from './paths.js'

export const ANSWER_WITHIN = 5000
export const SHOWN = 'shown'

/** Where the running host can be asked, written by it. */
export const addressFile = () => join(userDataDir(), 'host.address')

/**
 * Asks the host that holds the store to show its window. Needs nothing installed or built.
 * @returns {Promise<'shown' | 'silent' | 'absent'>} One that is just ending counts as absent.
 */
export async function askRunningHost() {
  let silent = false
  try {
    const [port, key] = readFileSync(addressFile(), 'utf8').split(' ')
    const socket = connect({ host: '127.0.0.1', port: Number(port), timeout: ANSWER_WITHIN })
    socket.on('timeout', () => {
      silent = true
      socket.destroy()
    })
    socket.write(key)
    if ((await text(socket)) === SHOWN) return 'shown'
  } catch {
    // No address, or one that nobody has any more.
  }
  return silent ? 'silent' : 'absent'
}
