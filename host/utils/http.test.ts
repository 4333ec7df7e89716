import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { httpRequest } from './http'

test('an answer that trickles in is given up after five minutes', async () => {
  const server = createServer((_, response) => {
    const trickle = setInterval(() => response.write(' '), 20)
    response.on('close', () => clearInterval(trickle))
  }).listen(0, '127.0.0.1')
  onTestFinished(() => {
    vi.useRealTimers()
    server.closeAllConnections()
    server.close()
  })
  await new Promise((resolve) => server.on('listening', resolve))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const outcome = vi.fn()
  const done = httpRequest(url, { method: 'GET', idleTimeout: 200 }).catch(outcome)
  vi.advanceTimersByTime(299_000)
  await delay(500)
  expect(outcome).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1000)
  await done
  expect(outcome.mock.calls).toMatchObject([[{ code: 'ETIMEDOUT' }]])
})
