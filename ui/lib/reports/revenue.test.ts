/*
 * Books orders, payments and refunds through `sales` and compares what the revenue queries read
 * back through `query`, on the same `db`, with totals worked out by hand. Rows of 500 are ones
 * that must not count, so a slip stands out in the totals. The last test needs no rows: it checks
 * how a span is cut.
 */
import { beforeEach, expect, it } from 'vitest'
import type { QueryRows } from '@/common/sql'
import { formatLocalDateTime } from '@/common/time'
import type { Connection } from '@/host/db/connection'
import { migratedDatabase, queryRowsOf } from '@/testing/database'
import { salesOf } from '@/testing/sales'
import {
  queryDailyRevenue,
  queryHourlyRevenue,
  queryRevenueByPayMethod,
  queryRevenueSummary,
  queryTopMembersByRevenue,
} from './revenue'
import { addDays, piecesOf, type Span } from './span'

const monday = '2025-03-03'
const wednesday = '2025-03-05'
const week: Span = [monday, '2025-03-09']

let db: Connection
let query: QueryRows
let sales: ReturnType<typeof salesOf>

beforeEach(() => {
  db = migratedDatabase()
  query = queryRowsOf(db)
  sales = salesOf(db)
})

it('takes a span that never ends', async () => {
  // Cutting stops at today, so this order lands in the last piece, which runs on to 9999-12-31.
  sales.order('A', formatLocalDateTime(new Date()), 30)
  expect(await queryRevenueSummary(query, [monday, '9999-12-31'])).toMatchObject({ netAmount: 30 })
})

it('counts paid orders on their day and refunds on theirs', async () => {
  sales.order('before', '2025-03-02 23:59:59', 500)
  sales.order('A', `${monday} 00:00:00`, 0.1, { guest_count: 2 })
  // The T instead of a space still gives hour 12, as the hour is read by its position; a null
  // guest count adds 0.
  sales.order('B', `${monday}T12:00:00`, 0.2, { status: 'refunded', guest_count: null })
  sales.order('C', '2025-03-09 23:59:59', 30, { status: 'partial_refunded' })
  sales.order('after', '2025-03-10 00:00:00', 500)
  for (const status of ['pending', 'confirmed', 'cancelled', 'merged', 'split']) {
    sales.order(status, `${monday} 12:00:00`, 500, { status })
  }
  // The status of a refund is not looked at, nor when its order was placed: 0.2 + 40 makes 40.2 on
  // Wednesday.
  sales.refund('B', `${wednesday} 22:10:00`, 0.2, { status: 'failed' })
  sales.refund('before', `${wednesday} 22:20:00`, 40, { status: 'processing' })
  sales.refund('C', '2025-03-10 00:00:00', 10)
  for (const trade_type of ['deposit_refund', 'recharge_refund']) {
    sales.refund('A', `${monday} 12:00:00`, 500, { trade_type })
  }

  // Exactly these three days, as the others are absent. Adding whole fen makes 0.1 + 0.2 exactly
  // 0.3.
  expect(await queryDailyRevenue(query, week)).toMatchObject([
    { date: monday, orderCount: 2, grossAmount: 0.3, refundCount: 0, netAmount: 0.3 },
    { date: wednesday, orderCount: 0, refundCount: 2, refundAmount: 40.2, netAmount: -40.2 },
    { date: '2025-03-09', orderCount: 1, netAmount: 30 },
  ])
  expect(await queryRevenueSummary(query, week)).toEqual({
    orderCount: 3,
    guestCount: 3,
    grossAmount: 30.3,
    avgOrderAmount: 10.1,
    refundCount: 2,
    refundAmount: 40.2,
    netAmount: -9.9,
  })
  const hours = await queryHourlyRevenue(query, week)
  expect(hours.filter((hour) => hour.netAmount).map((each) => [each.hour, each.netAmount])).toEqual(
    [
      [0, 0.1],
      [12, 0.2],
      [22, -40.2],
      [23, 30],
    ],
  )
})

it('takes a returned dish off once, on the day it went back', async () => {
  sales.add('members', { id: 1, phone: '138' })
  sales.order('A', `${monday} 12:00:00`, 100, { member_id: 1 })
  // The bill falls to 80 and 20 is booked as a refund; `grossSql` adds the 20 back, so Monday
  // stays at 100.
  sales.dishRefund('A', `${wednesday} 12:00:00`, 20)
  // This note is not the JSON that marks a returned dish. Were the 5 added back too, Monday would
  // show 105.
  sales.refund('A', `${wednesday} 13:00:00`, 5, { extra_data: 'dish_refund?' })

  expect(await queryDailyRevenue(query, week)).toMatchObject([
    { netAmount: 100, avgOrderAmount: 100 },
    { netAmount: -25 },
  ])
  expect(await queryTopMembersByRevenue(query, week)).toMatchObject([{ amount: 75 }])
})

it('splits the money by pay method, without deposits', async () => {
  const pay_time = `${monday} 12:00:00`
  sales.payment('A', { trade_type: 'pay', pay_method: 'wechat', amount: 150, pay_time })
  sales.payment('A', { trade_type: 'deposit_apply', amount: 50, pay_time })
  sales.payment('M', { trade_type: 'recharge', amount: 500, pay_time })
  sales.refund('A', pay_time, 200, { pay_method: 'wechat', extra_data: '{"deposit_amount":50}' })
  sales.refund('old', pay_time, 8, { pay_method: 'card' })

  expect(await queryRevenueByPayMethod(query, week)).toEqual([
    { pay_method: 'wechat', grossAmount: 150, refundAmount: 150, amount: 0 },
    { pay_method: 'card', grossAmount: 0, refundAmount: 8, amount: -8 },
  ])
})

it('ranks members over a year, equal ones by id, also by ids from head office', async () => {
  // The lower id is 2^53 + 1, which a JavaScript number would round to 2^53, so these ids stay
  // strings and are compared as BigInt.
  const [lower, higher] = ['9007199254740993', '9007199254740994']
  for (const id of [higher, lower, 10, 9, 3]) sales.add('members', { id, phone: `1${id}` })
  // These two fall in different pieces of the year; added as yuan they would give
  // 0.30000000000000004 and break the tie.
  sales.order('A', '2025-01-01 12:00:00', 0.1, { member_id: higher })
  sales.order('B', '2025-12-31 12:00:00', 0.2, { member_id: higher })
  for (const id of [lower, 10, 9]) sales.order(`C${id}`, `${monday} 12:00`, 0.3, { member_id: id })
  sales.order('guest', `${monday} 12:00:00`, 500)
  sales.order('old', '2024-12-31 12:00:00', 80, { member_id: 3 })
  sales.refund('old', `${monday} 12:00:00`, 80)

  const year: Span = ['2025-01-01', '2025-12-31']
  expect(await queryTopMembersByRevenue(query, year)).toEqual([
    ...[9, 10, lower, higher].map((id) => ({ id, name: '', phone: `1${id}`, amount: 0.3 })),
    { id: 3, name: '', phone: '13', amount: -80 },
  ])
  expect(await queryTopMembersByRevenue(query, year, 2)).toHaveLength(2)
})

it('answers zeros for an empty span, but not for a failed read', async () => {
  expect(new Set(Object.values(await queryRevenueSummary(query, week)))).toEqual(new Set([0]))
  db.exec('DROP TABLE payment_transactions')
  await expect(queryRevenueSummary(query, week)).rejects.toThrow('payment_transactions')
})

// From year 0202 the first cut is 2010-01-08, which leaves one long piece and one of three days.
// The span from 2999 starts after today and stays whole.
it.each<[Span, number]>([
  [[monday, monday], 1],
  [week, 1],
  [[monday, '2025-03-10'], 2],
  [['2024-01-01', '2024-12-31'], 53],
  [['0202-01-01', '2010-01-10'], 2],
  [['2999-01-01', '8999-01-01'], 1],
])('cuts %j into %i weeks that leave no day out', (span, count) => {
  const pieces = piecesOf(span, 7)
  expect(pieces).toHaveLength(count)
  // Compares the lists shifted by one: each piece starts the day after the one before it ends, and
  // the last ends with the span.
  expect([...pieces.map(([first]) => first), addDays(span[1], 1)]).toEqual([
    span[0],
    ...pieces.map(([, last]) => addDays(last, 1)),
  ])
})
