/*
 * Holds `httpRequest` to its overall limit against a server that is never silent for long enough
 * to trip the idle limit.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { httpRequest } from './http'

test('an answer that trickles in is given up after ten minutes', async () => {
  const server = createServer((_, response) => {
    const trickle = setInterval(() => response.write(' '), 20)
    response.on('close', () => clearInterval(trickle))
  }).listen(0, '127.0.0.1')
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  await new Promise((resolve) => server.on('listening', resolve))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  const limit = new AbortController()
  // The ten minutes are replaced by a signal that the test aborts itself.
  const timeout = vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(limit.signal)
  const outcome = vi.fn()
  const done = httpRequest(url, { method: 'GET', idleTimeout: 200 }).catch(outcome)
  // Longer than the idle limit of 200 ms: no outcome by now shows that a space every 20 ms keeps
  // resetting it.
  await delay(500)
  expect([outcome.mock.calls, timeout.mock.calls]).toEqual([[], [[600_000]]])
  limit.abort()
  await done
  expect(outcome.mock.calls).toMatchObject([[{ code: 'ETIMEDOUT' }]])
})
