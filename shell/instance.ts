import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { createServer, type AddressInfo } from 'node:net'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { app } from './app'
import { userDataDir } from './paths'
import { announceHost, ANSWER_WITHIN, askRunningHost, SHOWN } from './runningHost.js'
import { openSqlite } from './sqlite'

/** Its last prints and its last push take up to half a minute. */
const ENDS_WITHIN = 40_000

/** An open transaction holds a lock of the system's that ends with its process, however it ends. */
function takeLock(): boolean {
  const file = openSqlite(join(userDataDir(), 'host.lock'), { timeout: 0 })
  try {
    file.exec('BEGIN EXCLUSIVE')
  } catch (error) {
    file.close()
    if ((error as { code?: string }).code === 'SQLITE_BUSY') return false
    throw error
  }
  process.once('exit', () => file.close())
  return true
}

/** Shows the application again whenever a later start asks for it. */
async function answerLaterStarts(): Promise<void> {
  const key = randomUUID()
  const server = createServer((socket) => {
    socket.on('error', () => {})
    socket.once('data', (data) => {
      // One that ends on being asked has stopped listening.
      const goesOn = String(data) === key && app.emit('activate') && app.listenerCount('activate')
      if (goesOn) socket.end(SHOWN)
      else socket.destroy()
    })
  })
  server.on('error', (error) => console.error('无法响应再次启动:', error))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  announceHost(`${port} ${key}`)
  server.unref()
}

/**
 * Whether this process is the only host of the data folder. If another one is, it has been asked to
 * show its window, unless it is busy. One that is just ending does not answer, and its place is taken.
 */
export async function becomeOnlyHost(): Promise<'only' | 'shown' | 'busy'> {
  // For its user alone, since the members' numbers lie in it.
  mkdirSync(userDataDir(), { recursive: true, mode: 0o700 })
  let answer: Awaited<ReturnType<typeof askRunningHost>> = 'absent'
  const start = performance.now()
  let lastSign = start
  while (performance.now() - lastSign < ANSWER_WITHIN) {
    if (takeLock()) {
      await answerLaterStarts()
      return 'only'
    }
    answer = await askRunningHost()
    if (answer === 'shown') return answer
    const now = performance.now()
    if (answer === 'absent' && now - start < ENDS_WITHIN) lastSign = now
    await delay(50)
  }
  if (answer === 'busy') return answer
  throw new Error('程序已在运行，但没有响应。请在系统中结束它，或重新启动电脑后再试。')
}
