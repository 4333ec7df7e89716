import { readFileSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { userDataDir } from './paths.js'

export const ANSWER_WITHIN = 5000
export const SHOWN = 'shown'

/** Where the running host can be asked, written by it; "busy" behind it says that it can't answer. */
const addressFile = () => join(userDataDir(), 'host.address')

let ownAddress = ''
let isBusy = true

function tellAddress() {
  if (!ownAddress) return
  try {
    const text = isBusy ? `${ownAddress} busy` : ownAddress
    writeFileSync(addressFile(), text, { mode: 0o600 })
  } catch (error) {
    console.error('无法响应再次启动:', error)
  }
}

/**
 * Lets later starts find this host, which counts as busy until its start is over.
 * @param {string} address
 */
export function announceHost(address) {
  ownAddress = address
  tellAddress()
}

export function startIsOver() {
  isBusy = false
  tellAddress()
}

/**
 * For work that holds the host up until somebody has answered a question.
 * @template T
 * @param {() => T} work
 */
export function whileBusy(work) {
  const before = isBusy
  isBusy = true
  tellAddress()
  try {
    return work()
  } finally {
    isBusy = before
    tellAddress()
  }
}

/**
 * Asks the host that holds the store to show its window. Needs nothing installed or built.
 * @returns {Promise<'shown' | 'busy' | 'silent' | 'absent'>} One that is just ending counts as absent.
 */
export async function askRunningHost() {
  /** @type {'absent' | 'busy' | 'silent'} */
  let answer = 'absent'
  try {
    const [port, key, busy] = readFileSync(addressFile(), 'utf8').split(' ')
    const socket = connect({ host: '127.0.0.1', port: Number(port), timeout: ANSWER_WITHIN })
    /** @param {'busy' | 'silent'} silence */
    const giveUp = (silence) => {
      answer = silence
      socket.destroy()
    }
    socket.on('timeout', () => giveUp('silent'))
    // The system takes the call also for a host that is held up, and for none that has gone.
    if (busy) socket.on('connect', () => giveUp('busy'))
    socket.write(key)
    if ((await text(socket)) === SHOWN) return 'shown'
  } catch {
    // No address, or one that nobody has any more.
  }
  return answer
}
