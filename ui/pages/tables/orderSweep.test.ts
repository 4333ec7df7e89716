import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openDiningRoom, type DiningRoom } from '@/testing/diningRoom'
import { salesOf } from '@/testing/sales'
import type { SqlRow } from '@/ui/lib/sql'
import { runDailyOrderSweep } from './orderSweep'

let room: DiningRoom
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-02T12:00:00') })
  room = openDiningRoom()
  room.db.exec('UPDATE tables SET status = 1')
})
afterEach(() => vi.useRealTimers())

const leave = (no: string, status: string, row: SqlRow = {}) =>
  salesOf(room.db).order(no, '2026-03-01 23:59:59', 10, { status, ...row })
const states = () =>
  Object.fromEntries(room.rows('SELECT * FROM orders').map((row) => [row.order_no, row.status]))
const sweep = () => runDailyOrderSweep()

test('clears what earlier days left unpaid, and frees the tables that nobody else sits at', async () => {
  leave('empty arrival', 'pending', { table_id: 1, reservation_id: 5 })
  leave('arrival', 'pending', { table_id: 2, reservation_id: 6 })
  salesOf(room.db).line('arrival', 1, 10)
  room.db.exec("INSERT INTO employees (id, username, password, name) VALUES (9, 'li', 'x', '李四')")
  leave('placed', 'confirmed', { table_id: 2, employee_id: 9 })
  leave('takeaway', 'pending')
  leave('paying', 'confirmed', { table_id: 3 })
  salesOf(room.db).payment('paying', { status: 'failed' })
  leave('held', 'pending', { table_id: 4 })
  leave('today', 'pending', { table_id: 4, order_time: '2026-03-02 00:00:00' })

  expect(await sweep()).toEqual({
    skippedPaid: 1,
    spared: 0,
    reservationDeleted: 1,
    pendingCancelled: 3,
    confirmedCancelled: 1,
    failed: 0,
  })
  expect(states()).toEqual({
    ...{ arrival: 'cancelled', placed: 'cancelled', takeaway: 'cancelled', held: 'cancelled' },
    ...{ paying: 'confirmed', today: 'pending' },
  })
  expect(room.statuses()).toEqual([0, 0, 1, 1])
  await vi.waitUntil(() => room.notices.length)
  expect(room.notices.map((lines) => lines.slice(0, 2))).toEqual([['作废通知', '桌台：A2']])
  const logged = room.rows(
    "SELECT employee_id, details FROM operation_logs WHERE details LIKE '%placed%'",
  )
  expect(logged).toEqual([
    {
      employee_id: null,
      details: expect.stringContaining('桌台 A2，金额 ¥10.00，下单人 李四 (操作员: 系统)'),
    },
  ])
})

test.each([
  ['false', 'confirmed'],
  ['0', 'cancelled'],
])('with the setting %s a placed order ends %s', async (value, placed) => {
  room.db.exec(`REPLACE INTO settings (key, value) VALUES ('cleanup_confirmed_orders', '${value}')`)
  leave('placed', 'confirmed')
  await sweep()
  expect(states()).toEqual({ placed })
})

test('tells the staff what it has cancelled, and not of a notice that did not come out', async () => {
  leave('placed', 'confirmed')
  const dispatch = vi.fn().mockResolvedValue({ success: false })
  Object.assign(window.mensaro.print, { dispatch })
  await sweep()
  await vi.waitUntil(() => dispatch.mock.calls.length)
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(room.told).toEqual(['已自动取消往日未结账的订单：订单 placed（¥10.00）'])
})

test('names the deposit that it leaves without a bill', async () => {
  const at = '2026-03-01 18:00:00'
  room.db.exec(`
    INSERT INTO table_reservations (id, table_id, phone, reservation_time, deposit, deposit_paid)
    VALUES (5, 1, '1', '${at}', 100, 1), (6, 2, '2', '${at}', 50, 3), (7, 3, '3', '${at}', 80, 1)`)
  leave('A', 'confirmed', { table_id: 1, reservation_id: 5 })
  leave('B', 'confirmed', { table_id: 2, reservation_id: 6 })
  leave('nothing ordered', 'pending', { table_id: 3, reservation_id: 7 })
  await sweep()
  expect(room.told).toEqual([
    '已自动取消往日未结账的订单：桌台 A1 订单 A（¥10.00，押金 ¥100.00 请在「预订管理」中退还）、桌台 A2 订单 B（¥10.00）、桌台 A3 订单 nothing ordered（¥10.00，押金 ¥80.00 请在「预订管理」中退还）',
  ])
})

test('leaves an order that got a dish meanwhile, and does not try again before the next day', async () => {
  leave('A', 'pending', { table_id: 1, reservation_id: 5 })
  const dish = `INSERT INTO order_items (order_id, order_no, price, quantity) VALUES (1, 'A', 5, 1)`
  expect(await room.outrun(dish, sweep)).toEqual({ wrote: false })
  expect(await sweep()).toBeNull()
  vi.setSystemTime(new Date('2026-03-03T09:00:00'))
  expect(await sweep()).toMatchObject({ pendingCancelled: 1 })
})

test('spares guests who ordered or were served in the last twelve hours, and comes back for them', async () => {
  leave('seated', 'confirmed', { table_id: 1 })
  leave('arrived', 'pending', { table_id: 2, reservation_id: 5 })
  leave('forgotten', 'pending', { order_time: '2026-03-01 12:00:00', table_id: 4 })
  const grown = { order_time: '2026-03-01 18:00:00', updated_at: '2026-03-02 00:03:00' }
  leave('grown', 'confirmed', { table_id: 3, ...grown })
  vi.setSystemTime(new Date('2026-03-02T00:05:00'))
  await sweep()
  const open = { seated: 'confirmed', arrived: 'pending', grown: 'confirmed' }
  expect(states()).toEqual({ ...open, forgotten: 'cancelled' })
  expect(room.told).toEqual(['已自动取消往日未结账的订单：桌台 A4 订单 forgotten（¥10.00）'])
  vi.setSystemTime(new Date('2026-03-02T12:01:00'))
  await sweep()
  expect(states()).toEqual({
    ...open,
    seated: 'cancelled',
    arrived: undefined,
    forgotten: 'cancelled',
  })
  vi.setSystemTime(new Date('2026-03-02T12:04:00'))
  await sweep()
  expect(states()).toMatchObject({ grown: 'cancelled' })
  expect(await sweep()).toBeNull()
})

test.each([
  { clock: 'set a day ahead', asStarted: '2026-03-02T01:00:00', state: 'confirmed' },
  { clock: 'right all along', asStarted: '2026-03-03T01:00:00', state: 'cancelled' },
  { clock: 'put right after years', asStarted: '2000-01-01T08:00:00', state: 'cancelled' },
  { clock: 'set back since', asStarted: '2026-03-05T12:00:00', state: 'cancelled' },
])('by a clock that was $clock a party of an hour ago is $state', async ({ asStarted, state }) => {
  vi.setSystemTime(new Date('2026-03-03T01:00:00'))
  leave('seated', 'confirmed')
  leave('forgotten', 'confirmed', { order_time: '2026-02-27 20:00:00' })
  vi.spyOn(window.mensaro, 'clockAsStarted').mockResolvedValue(new Date(asStarted).getTime())
  await sweep()
  expect(states()).toEqual({ seated: state, forgotten: 'cancelled' })
})

test('names ten of many cancelled orders', async () => {
  for (let n = 1; n <= 12; n++) leave(`A${n}`, 'confirmed')
  expect(await sweep()).toMatchObject({ confirmedCancelled: 12 })
  expect(room.told).toEqual([
    expect.stringMatching(/：订单 A1（¥10.00）、.*、订单 A10（¥10.00） 等 12 单$/),
  ])
})
