import { afterAll, expect, test, vi } from 'vitest'
import { httpRequest } from '@/host/utils/http'
import { startFakeRelay } from '@/testing/fakes/relay'
import { generateSign, sendRequest, socketAddress } from './relay'

vi.mock('@/host/utils/http', { spy: true })

const relay = await startFakeRelay()
afterAll(relay.close)

test('the sign text is sorted by character code, unescaped, and keeps what is empty', () => {
  // The MD5 of "Z=null&amount=12.5&body=&bodyText=a&b=c&subject=餐饮消费&secret=".
  const fields = { subject: '餐饮消费', bodyText: 'a&b=c', body: '', amount: 12.5, Z: null }
  expect(generateSign({ ...fields, left: undefined }, '')).toBe('ABCA1513EB2D4A4BCF180CC81B44FEDD')
})

test.each([
  ['https://relay.example/pay/?v=2', 'wss://relay.example/ws/payment/M%2F1'],
  ['https://user:word@relay.example:8443', 'wss://relay.example:8443/ws/payment/M%2F1'],
  ['tcp://[::1]:81/x', 'ws://[::1]:81/ws/payment/M%2F1'],
])('only scheme, host and port of %s count', (serverUrl, address) => {
  expect(socketAddress({ ...relay.config, serverUrl, merchantNo: 'M/1' }).href).toBe(address)
})

test('a request goes to the root of the host, with its path as it was encoded', async () => {
  const account = { ...relay.config, serverUrl: `${relay.config.serverUrl}/admin/?page=1` }
  expect(await sendRequest(account, 'GET', '/payment/query/a%2Fb%3F')).toMatchObject({
    data: { orderNo: 'a/b?' },
  })
})

test.each(['', 'relay.example', 'localhost:8080'])('nothing is sent to "%s"', async (serverUrl) => {
  const request = sendRequest({ ...relay.config, serverUrl }, 'GET', '/merchant/info')
  await expect(request).rejects.toThrow(/^Invalid URL$/)
})

test('a relay that stays silent is given up after its idle time', async () => {
  const real = await vi.importActual<typeof import('@/host/utils/http')>('@/host/utils/http')
  vi.mocked(httpRequest).mockImplementationOnce((url, request) =>
    real.httpRequest(url, { ...request, idleTimeout: request.idleTimeout / 1000 }),
  )
  relay.faults.set('info', { answer: 'silence' })
  await expect(sendRequest(relay.config, 'GET', '/merchant/info')).rejects.toThrow(/^请求超时$/)
})
