/*
 * Runs the life of a shift against a migrated database: opening, counting, closing and reading
 * back. Each test begins with one open shift and a set of orders and payments placed in and around
 * its hours; tests that need a history of their own take a new database or another day. Figures
 * are read in two ways, by computeShiftStats for a given span and by readShiftFigures for a shift
 * up to a moment, which must also cope with a clock that was set meanwhile.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { Connection } from '@/host/db/connection'
import { migratedDatabase, queryRowsOf, runStatements } from '@/testing/database'
import { salesOf } from '@/testing/sales'
import { buildShiftReportHtml } from './shiftReport'
import {
  closeShiftStatements,
  computeShiftStats,
  describeOpeningFailure,
  expectedCash,
  needsReason,
  openShiftSql,
  openShiftStatements,
  readShiftFigures,
  readShiftSnapshot,
  shiftHistorySql,
  type Shift,
} from './shifts'

/**
 * The span includes its start but not its end: order A at 08:00:00 counts, order D at 16:00:00
 * does not.
 */
const start = '2026-03-01 08:00:00'
const end = '2026-03-01 16:00:00'
/** As SQLite stamps a row. */
const toUtc = (localTime: string) =>
  new Date(localTime).toISOString().slice(0, 19).replace('T', ' ')
const operator = { operatorId: 1, operatorName: '小王' }

let db: Connection
/**
 * Throws if the database already has an open shift, which the test with two windows relies on.
 */
const openShift = (now = start) =>
  runStatements(db, openShiftStatements({ ...operator, shiftType: '早班', reserve: 120.5, now }))

// Orders A, B and C fall into the shift, D and E just outside it, and F and G are still unpaid.
// Payments carry their amount and time in the `pay` columns, refunds in the `refund` columns. One
// recharge names cash in Chinese and must count as cash all the same.
beforeEach(() => {
  db = migratedDatabase()
  openShift()
  db.exec(`
    INSERT INTO orders (order_no, status, pay_method, final_amount, order_time) VALUES
      ('A', 'completed', 'cash', 0.1, '${start}'), ('B', 'refunded', 'cash', 0.2, '2026-03-01 09:00:00'),
      ('C', 'completed', 'free', 0, '2026-03-01T10:00:00'), ('D', 'completed', 'cash', 500, '${end}'),
      ('E', 'completed', 'cash', 500, '2026-03-01 07:59:59'),
      ('F', 'pending', NULL, 30, '2026-03-01 11:00:00'), ('G', 'confirmed', NULL, 30, '2026-02-28 11:00:00');
    INSERT INTO payment_transactions
      (transaction_no, order_no, pay_method, trade_type, amount, pay_time, refund_amount, refund_time)
    VALUES
      ('1', 'A', 'cash', 'pay', 0.1, '${start}', 0, NULL),
      ('2', 'E', 'cash', 'pay', 0.2, '2026-03-01 08:30:00', 0, NULL),
      ('3', 'D', 'cash', 'pay', 500, '${end}', 0, NULL),
      ('4', 'B', 'wechat', 'pay', 88, '2026-03-01 09:00:00', 0, NULL),
      ('5', 'old', 'cash', 'refund', 0, '2026-02-01 09:00:00', 0.05, '2026-03-01 12:00:00'),
      ('6', 'old', 'wechat', 'refund', 0, NULL, 10, '2026-03-01 12:00:00'),
      ('7', 'r', 'cash', 'deposit', 100, '2026-03-01 09:00:00', 0, NULL),
      ('8', 'r', 'cash', 'deposit_refund', 0, NULL, 20, '2026-03-01 09:00:00'),
      ('9', 'r', 'cash', 'deposit_apply', 80, '2026-03-01 09:00:00', 0, NULL),
      ('10', 'm', '现金', 'recharge', 200, '2026-03-01 09:00:00', 0, NULL),
      ('11', 'm', 'cash', 'recharge_refund', 0, NULL, 50, '2026-03-01 09:00:00'),
      ('12', 'm', 'wechat', 'recharge', 1000, '2026-03-01 09:00:00', 0, NULL)`)
})

const currentShift = () => db.prepare(openShiftSql).get<Shift>()!

it('counts orders by their time and money by the moment it moved', async () => {
  const figures = await computeShiftStats(queryRowsOf(db), start, end)
  // B counts in the gross amount though it was refunded. Cash is 0.1 of A and 0.2 of E, whose
  // order is older than the shift but whose money came at 08:30. The sums must be rounded, as 0.1
  // + 0.2 is not exactly 0.3 in floating point. Deposits leave 100 − 20 = 80 in cash and recharges
  // 200 − 50 = 150; the 1000 by WeChat stay out of the drawer.
  expect(figures).toEqual({
    endTime: end,
    openOrders: [
      { order_no: 'F', final_amount: 30 },
      { order_no: 'G', final_amount: 30 },
    ],
    stats: {
      orderCount: 3,
      grossAmount: 0.3,
      freeOrderCount: 1,
      refundCount: 2,
      refundAmount: 10.05,
      refundCash: 0.05,
      payCash: 0.3,
      payWechat: 88,
      payAlipay: 0,
      payCard: 0,
      payBalance: 0,
      payMixed: 0,
      depositCollected: 100,
      depositApplied: 80,
      depositRefunded: 20,
      depositForfeited: 0,
      depositCashNet: 80,
      rechargeCash: 150,
    },
  })
  // 120.5 + 0.3 − 0.05 + 80 + 150
  expect(expectedCash(currentShift(), figures.stats)).toBe(350.75)
  const report = buildShiftReportHtml(currentShift(), figures.stats, end)
  expect(report).toContain('¥350.75')
  // The deposit that was applied is shown, but is no part of the expected cash above. The pattern
  // allows for white space because the template puts each cell on its own line.
  expect(report).toMatch(/押金抵扣<\/td>\s*<td>¥80\.00/)
})

it('counts a bill in the shift that took its money, and an order from outside once it was accepted', async () => {
  // In these three orders the later of order time and pay time decides: 12:00, 12:00 and 16:00.
  // The last is the end of the span and thus outside it, which leaves 100 + 20 = 120.
  const [before, from, at, to] = ['07', '08', '12', '16'].map((hour) => `2026-03-02 ${hour}:00:00`)
  const sales = salesOf(db)
  sales.order('handed over', before, 100, { pay_time: at })
  sales.order('outside', at, 20, { pay_time: before })
  sales.order('paid later', at, 500, { pay_time: to })
  const { stats } = await computeShiftStats(queryRowsOf(db), from, to)
  expect(stats).toMatchObject({ orderCount: 2, grossAmount: 120 })
})

it('counts by what was recorded since the opening when the clock was set meanwhile', async () => {
  db = migratedDatabase()
  const sales = salesOf(db)
  const at = (time: string) => `2026-03-01 ${time}`
  // The moment of recording is in UTC, while the order and pay times beside it are local.
  const recorded = (time: string) => ({ created_at: toUtc(at(time)) })
  const pay = (no: string, time: string, amount: number) =>
    sales.payment(no, { trade_type: 'pay', amount, pay_time: at(time), ...recorded(time) })
  const sell = (no: string, time: string, amount: number) => {
    sales.order(no, at(time), amount, { pay_time: at(time) })
    pay(no, time, amount)
  }
  const figuresAt = async (time: string) =>
    (await readShiftFigures(queryRowsOf(db), currentShift(), at(time))).stats

  // Recorded before the opening, so it must stay out even when the clock is later set back to
  // before 08:00.
  sell('earlier shift', '07:15', 1)
  sales.order('held over', at('07:20'), 20, { status: 'confirmed' })
  openShift(at('08:00'))
  sell('before', '09:00', 10)
  expect(await figuresAt('09:01')).toMatchObject({ orderCount: 1, payCash: 10 })

  // Set back by half an hour, then by two.
  expect(await figuresAt('08:31')).toMatchObject({ orderCount: 1, payCash: 10 })
  db.exec(`UPDATE orders SET status = 'completed', pay_time = '${at('07:02')}'
           WHERE order_no = 'held over'`)
  pay('held over', '07:02', 20)
  sell('after', '07:03', 40)
  sales.refund('earlier shift', at('07:04'), 1, recorded('07:04'))
  // 10 from before the change, 20 held over and 40 sold after it make 70, although the times of
  // the last two lie before the opening at 08:00. The earlier sale of 1 stays out, but its refund
  // was recorded in this shift and counts.
  expect(await figuresAt('07:05')).toMatchObject({
    orderCount: 3,
    grossAmount: 70,
    payCash: 70,
    refundCash: 1,
  })

  db.exec(`UPDATE shift_records SET status = 'closed', end_time = '${at('07:05')}'`)
  openShift(at('07:06'))
  // Put right.
  sell('next shift', '09:10', 80)
  // The sale at 09:00 lies between 07:06 and 09:11 by the clock, yet it was recorded in the shift
  // that has been closed, so only the 80 count.
  expect(await figuresAt('09:11')).toMatchObject({ orderCount: 1, grossAmount: 80, payCash: 80 })
})

it('leaves a sale of yesterday that arrives late out of the drawer of today', async () => {
  db = migratedDatabase()
  openShift()
  const sales = salesOf(db)
  // Both payments are recorded at the same moment after the opening, so only their pay time can
  // tell yesterday's from today's.
  const created_at = toUtc('2026-03-01 09:00')
  for (const pay_time of ['2026-02-28 20:00:00', '2026-03-01 09:00:00']) {
    // The pay time doubles as the order number.
    sales.order(pay_time, pay_time, 10, { pay_time })
    sales.payment(pay_time, { trade_type: 'pay', amount: 10, pay_time, created_at })
  }
  const { stats } = await readShiftFigures(queryRowsOf(db), currentShift(), end)
  expect(stats).toMatchObject({ orderCount: 1, payCash: 10 })
})

it('takes a returned dish and a returned deposit from turnover and drawer once each', async () => {
  const [from, at, to] = ['08', '12', '16'].map((hour) => `2026-03-02 ${hour}:00:00`)
  const sales = salesOf(db)
  sales.order('dish', at, 100)
  sales.dishRefund('dish', at, 20)
  sales.order('booked', at, 200, { status: 'refunded' })
  // 50 of these 200 are the deposit that the next row returns. Turnover loses 20 + 200 = 220, but
  // the cash refunds come to 20 + 150 = 170, because the 50 already leave the drawer through
  // `depositCashNet`.
  sales.refund('booked', at, 200, { extra_data: '{"deposit_amount":50}' })
  sales.refund('booked', at, 50, { trade_type: 'deposit_refund' })

  const { stats } = await computeShiftStats(queryRowsOf(db), from, to)
  expect(stats).toMatchObject({
    grossAmount: 300,
    refundAmount: 220,
    refundCash: 170,
    depositCashNet: -50,
  })
})

it('says when figures are missing, so that no shift is closed on them', async () => {
  // The query now fails, and the failure must reach the caller: figures of zero would pass for a
  // shift without takings.
  db.exec('ALTER TABLE payment_transactions RENAME pay_method TO gone')
  await expect(computeShiftStats(queryRowsOf(db), start, end)).rejects.toThrow('pay_method')
})

it('closes a shift once, with its snapshot and its log entry', async () => {
  const shift = currentShift()
  const figures = await computeShiftStats(queryRowsOf(db), start, end)
  // The counted 345.75 against the expected 350.75 gives the difference of −5 below.
  const closing = closeShiftStatements({
    ...operator,
    shift,
    figures,
    actualCash: 345.75,
    differenceReason: '找零',
    endEmployeeId: null,
    remark: '',
  })
  runStatements(db, closing)
  expect(db.prepare(openShiftSql).get()).toBeUndefined()
  const closed = db.prepare(shiftHistorySql).get<Shift>()!
  expect(closed).toMatchObject({
    status: 'closed',
    end_time: end,
    expected_cash: 350.75,
    actual_cash: 345.75,
    difference_amount: -5,
  })
  expect(readShiftSnapshot(closed)).toMatchObject({
    isCurrentCaliber: true,
    refundCount: 2,
    cash: { expected: 350.75, difference: -5, differenceReason: '找零' },
  })
  const logged = () => db.prepare(`SELECT action, details FROM operation_logs`).all()
  expect(logged()).toEqual([
    { action: '开始班次', details: '开始早班，备用金 ¥120.5 (操作员: 小王)' },
    {
      action: '结束班次',
      details: '结束早班，营业毛额 ¥0.30，订单 3 单，应有现金 ¥350.75，差异 ¥-5.00 (操作员: 小王)',
    },
  ])

  vi.spyOn(console, 'error').mockImplementation(() => {})
  // The same statements meet a shift that is already closed. They must fail as a whole, so the log
  // keeps its two entries.
  expect(() => runStatements(db, closing)).toThrow('班次状态已变化，请刷新后重试')
  expect(logged()).toHaveLength(2)
})

it('opens one shift at a time, also from two windows', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  let error = ''
  try {
    openShift()
  } catch (refusal) {
    error = String(refusal)
  }
  expect(describeOpeningFailure(error)).toBe('已有进行中的班次（并发开启被拦截），请刷新')
  // The one entry is that of the opening in `beforeEach`; the refused one must leave none.
  expect(db.prepare('SELECT COUNT(*) AS count FROM operation_logs').get()).toEqual({ count: 1 })
})

// A difference of 0.01 passes without a reason, −0.02 does not, and a blank counts as no reason.
it.each([
  { difference: 0.01, reason: '', needed: false },
  { difference: -0.02, reason: ' ', needed: true },
  { difference: -5, reason: '找零', needed: false },
])('asks for a reason: $difference, "$reason"', (row) => {
  expect(needsReason(row.difference, row.reason)).toBe(row.needed)
})

it('reads the snapshots of older shifts, and closed shifts without one', () => {
  // The columns differ from the snapshot on purpose, 4 orders against 9, so the result shows which
  // was read: the snapshot where there is one, else the columns. With `expected_cash` null, the
  // 300 of `cash_amount` stand in.
  const shift = { ...currentShift(), order_count: 4, expected_cash: null, cash_amount: 300 }
  // Here the refunds are nested in an object of their own; the amount is still found, but the
  // snapshot is marked as not of the current caliber.
  const stats_data = '{"orderCount":9,"refund":{"count":2,"amount":30}}'
  expect(readShiftSnapshot({ ...shift, stats_data })).toMatchObject({
    isCurrentCaliber: false,
    orderCount: 9,
    refundAmount: 30,
  })
  expect(readShiftSnapshot({ ...shift, stats_data: null })).toMatchObject({
    orderCount: 4,
    cash: { expected: 300 },
  })
})
