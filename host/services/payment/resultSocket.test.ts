import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { sendToAll } from '@/host/bridge/server'
import { openTestStore } from '@/testing/database'
import { startFakeRelay, type FakeRelay } from '@/testing/fakes/relay'
import { fakeTimersOnly, until } from '@/testing/timers'
import { saveConfig } from './config'
import { createOrder } from './payments'
import { getLocalOrders } from './records'
import {
  bindDevice,
  connectWebSocket,
  disconnectWebSocket,
  getWsStatus,
  setWsEventCallback,
} from './resultSocket'
import { initDatabase } from './tables'

vi.mock('@/host/bridge/server', () => ({ sendToAll: vi.fn() }))

let relay: FakeRelay
let store: ReturnType<typeof openTestStore>

const told = (event: string) =>
  vi.mocked(sendToAll).mock.calls.flatMap(([name, payload]) => (name === event ? [payload] : []))
const results = () => told('payment-gateway:payment-result')

async function connect() {
  connectWebSocket()
  await until(() => getWsStatus().connected)
}

beforeEach(async () => {
  relay = await startFakeRelay()
  store = openTestStore()
  initDatabase(store.db)
  saveConfig(relay.config)
  fakeTimersOnly()
  vi.mocked(sendToAll).mockClear()
})
afterEach(async () => {
  const closes = told('ws-disconnected').length + Number(getWsStatus().readyState >= 0)
  disconnectWebSocket()
  await until(() => told('ws-disconnected').length >= closes)
  vi.useRealTimers()
  await relay.close()
  store.remove()
})

test('there is one socket however often it is asked for, and it beats while it is open', async () => {
  const listener = vi.fn()
  setWsEventCallback(listener)
  const connecting = { success: true, message: '正在连接...' }
  expect([connectWebSocket(), connectWebSocket()]).toEqual([connecting, connecting])
  expect(bindDevice('POS001')).toEqual({ success: false, message: 'WebSocket未连接' })
  await connect()
  expect(connectWebSocket()).toEqual({ success: true, message: '已连接' })

  vi.advanceTimersByTime(59_999)
  bindDevice('POS001')
  await until(() => relay.frames.length >= 2)
  expect(relay.frames).toEqual([
    { type: 'heartbeat', timestamp: expect.any(Number) },
    { type: 'bind_device', deviceId: 'POS001' },
  ])
  expect([relay.sockets.size, told('ws-connected')]).toEqual([1, [{ connected: true }]])
  expect(listener).toHaveBeenCalledExactlyOnceWith('connected', { connected: true })
})

test('a result settles its record once and ends its poller; rubbish is passed over', async () => {
  await connect()
  await createOrder({ outTradeNo: 'S1', channel: 'wechat', amount: 8 })
  await until(() => relay.requests.length === 2)
  const timers = vi.getTimerCount()
  for (const frame of ['<html>', 'null', { type: 'news' }, { type: 'payment_result' }])
    relay.send(frame)
  relay.pay('P1')
  relay.push({ orderNo: 'P1', status: 'closed' })
  relay.push({ status: 'failed' })
  await until(() => results().length === 3)
  expect(results()).toEqual([
    relay.orders[0],
    { orderNo: 'P1', status: 'closed' },
    { status: 'failed' },
  ])
  expect(getLocalOrders().data.records).toMatchObject([{ status: 'success', tradeNo: 'TP1' }])
  expect([vi.getTimerCount(), getWsStatus().connected]).toEqual([timers - 2, true])
})

test('a lost relay is tried ten times, at growing intervals', async () => {
  await connect()
  await relay.close()
  for (const [index, seconds] of [5, 10, 15, 20, 25, 25, 25, 25, 25, 25].entries()) {
    await until(() => getWsStatus().reconnectAttempts === index + 1)
    vi.advanceTimersByTime(seconds * 1000 - 1)
    expect(getWsStatus().readyState).toBe(-1)
    vi.advanceTimersByTime(1)
    expect(getWsStatus().readyState).toBe(0)
  }
  await until(() => told('ws-disconnected').length === 11)
  expect(vi.getTimerCount()).toBe(0)

  relay = await startFakeRelay()
  saveConfig(relay.config)
  await connect()
  expect(getWsStatus().reconnectAttempts).toBe(0)
})

test.each([
  ['open', connect],
  ['still connecting', connectWebSocket],
])('a socket let go while %s is told as closed, and stays so', async (_, start) => {
  await start()
  disconnectWebSocket()
  await until(() => told('ws-disconnected').length)
  expect(getWsStatus()).toMatchObject({ readyState: -1, reconnectAttempts: 0 })
  expect([told('ws-disconnected').length, vi.getTimerCount()]).toEqual([1, 0])
})

test('the late close of an old socket leaves the new one alone', async () => {
  await connect()
  const [old] = relay.sockets
  disconnectWebSocket()
  relay.push({ orderNo: 'old' })
  await connect()
  await until(() => !relay.sockets.has(old))
  relay.push({ orderNo: 'new' })
  await until(() => results().length)
  expect([results(), told('ws-disconnected')]).toEqual([[{ orderNo: 'new' }], []])
  expect([relay.sockets.size, getWsStatus().connected]).toEqual([1, true])
})

test.each([
  ['the gateway is switched off', () => saveConfig({ ...relay.config, enabled: false })],
  ['a restore has closed the store', () => store.db.close()],
])('a planned reconnect comes to nothing once %s', async (_, change) => {
  await connect()
  for (const socket of relay.sockets) socket.close(1012, '重启')
  await until(() => getWsStatus().reconnectAttempts)
  expect(told('ws-disconnected')).toEqual([{ connected: false, code: 1012, reason: '重启' }])
  change()
  vi.advanceTimersByTime(5000)
  expect([getWsStatus().readyState, vi.getTimerCount()]).toEqual([-1, 0])
})

test('a closed store keeps no result from the windows', async () => {
  await connect()
  store.db.close()
  relay.push({ orderNo: 'P1', status: 'success' })
  await until(() => results().length)
  await relay.close()
  await until(() => told('ws-disconnected').length)
  expect(vi.getTimerCount()).toBe(0)
})
