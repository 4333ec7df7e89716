import type { Id } from '@/common/id'
import { parseJson } from '@/common/json'
import { formatAmount, roundTo, yuanText } from '@/common/money'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import type { PayMethod } from '@/ui/lib/payMethods'
import { brokenKey } from '@/ui/lib/plainReason'
import { readRow, readRows } from '@/ui/lib/read'
import { grossSql, refundedDepositSql, REVENUE_ORDER_STATUSES } from '@/ui/lib/reports/revenue'
import { insertInto, isOpenSql, mustChangeRow, updateRows, type SqlExpression } from '@/ui/lib/sql'
import { insertLogEntry } from '@/ui/lib/staff/operationLogRow'

/** A row of `shift_records` with the name of the employee who opened it. */
export interface Shift {
  id: Id
  employee_name: string | null
  shift_type: string
  reserve_amount: number | null
  cash_amount: number | null
  total_amount: number | null
  order_count: number | null
  expected_cash: number | null
  actual_cash: number | null
  difference_amount: number | null
  stats_data: string | null
  created_at: string
  end_time: string | null
}

const noStats = () => ({
  orderCount: 0,
  grossAmount: 0,
  freeOrderCount: 0,
  refundCount: 0,
  refundAmount: 0,
  refundCash: 0,
  payCash: 0,
  payWechat: 0,
  payAlipay: 0,
  payCard: 0,
  payBalance: 0,
  payMixed: 0,
  depositCollected: 0,
  depositApplied: 0,
  depositRefunded: 0,
  depositForfeited: 0,
  depositCashNet: 0,
  rechargeCash: 0,
})

/** Orders count by the time they were paid, other money by the moment it moved; all in yuan. */
export type ShiftStats = ReturnType<typeof noStats>

export interface ShiftFigures {
  stats: ShiftStats
  /** Orders that nobody has paid yet, at most 20. */
  openOrders: { order_no: string; final_amount: number }[]
  endTime: string
}

const selectShifts = `
  SELECT s.*, e.name AS employee_name
  FROM shift_records s LEFT JOIN employees e ON e.id = s.employee_id`

export const openShiftSql = `${selectShifts}
  WHERE s.status = 'open' AND s.end_time IS NULL ORDER BY s.created_at DESC LIMIT 1`

export const shiftHistorySql = `${selectShifts}
  WHERE s.status = 'closed' OR s.end_time IS NOT NULL ORDER BY s.created_at DESC LIMIT 50`

/**
 * The start counts, the end doesn't. The plain comparison lets an index find the day; a plus before
 * other columns (`+status`) keeps their indexes out of its way.
 */
const inWindow = (column: string) =>
  `${column} >= ? AND datetime(${column}) >= datetime(?) AND datetime(${column}) < datetime(?)`

/** An order from outside was paid before the store took it on. */
const soldAt = 'MAX(datetime(order_time), datetime(COALESCE(pay_time, order_time)))'

const refunds = `('refund', 'deposit_refund', 'recharge_refund')`

interface Movement {
  trade_type: string
  pay_method: string
  count: number
  total: number
  /** Of refunds: the part that their deposits' own rows take from the drawer. */
  deposit: number
}

type ShiftPayMethod = PayMethod | 'mixed'

const payFields: Record<ShiftPayMethod, keyof ShiftStats> = {
  cash: 'payCash',
  wechat: 'payWechat',
  alipay: 'payAlipay',
  card: 'payCard',
  balance: 'payBalance',
  mixed: 'payMixed',
}
const shiftPayMethods = Object.keys(payFields) as ShiftPayMethod[]

/** What each way to pay has brought, under the names that a screen or a slip gives it. */
export const listTakings = (stats: ShiftStats, names: Record<ShiftPayMethod, string>) =>
  shiftPayMethods.map((method): [string, string] => [
    names[method],
    yuanText(stats[payFields[method]]),
  ])

function addMovement(stats: ShiftStats, movement: Movement) {
  const { trade_type, pay_method, count, total, deposit } = movement
  const method = pay_method === '现金' ? 'cash' : pay_method
  const cash = method === 'cash' ? total : 0
  const add = (field: keyof ShiftStats, amount: number) => {
    stats[field] = roundTo(stats[field] + amount)
  }
  switch (trade_type) {
    case 'pay':
      if (method in payFields) add(payFields[method as ShiftPayMethod], total)
      break
    case 'refund':
      add('refundCount', count)
      add('refundAmount', total)
      add('refundCash', method === 'cash' ? total - deposit : 0)
      break
    case 'deposit':
      add('depositCollected', total)
      add('depositCashNet', cash)
      break
    case 'deposit_apply':
      add('depositApplied', total)
      break
    case 'deposit_refund':
      add('depositRefunded', total)
      add('depositCashNet', -cash)
      break
    case 'deposit_forfeit':
      add('depositForfeited', total)
      break
    case 'recharge':
      add('rechargeCash', cash)
      break
    case 'recharge_refund':
      add('rechargeCash', -cash)
      break
  }
}

/** The conditions on the orders and the payments of a shift. */
type Scope = Record<'orders' | 'payments', Required<SqlExpression>>

function betweenTimes(startTime: string, endTime: string): Scope {
  const day = startTime.slice(0, 10)
  const window = [day, startTime, endTime]
  return {
    orders: {
      sql: `(order_time >= ? OR pay_time >= ?)
            AND ${soldAt} >= datetime(?) AND ${soldAt} < datetime(?)`,
      params: [day, ...window],
    },
    payments: {
      sql: `(trade_type NOT IN ${refunds} AND ${inWindow('pay_time')})
            OR (trade_type IN ${refunds} AND ${inWindow('refund_time')})`,
      params: [...window, ...window],
    },
  }
}

/** The last rows before a shift: ids go on growing when somebody sets the clock. */
interface LastRows {
  lastOrder: Id
  lastPayment: Id
}

const lastRowsSql = `json_object(
  'lastOrder', (SELECT COALESCE(MAX(id), 0) FROM orders),
  'lastPayment', (SELECT COALESCE(MAX(id), 0) FROM payment_transactions))`

const recordedAfter = ({ lastOrder, lastPayment }: LastRows): Scope => ({
  orders: {
    sql: `(id > ? OR order_no IN (
            SELECT order_no FROM payment_transactions WHERE id > ? AND trade_type = 'pay'))`,
    params: [lastOrder, lastPayment],
  },
  payments: { sql: 'id > ?', params: [lastPayment] },
})

/**
 * Found only when the clock was set back: a payment of the shift was recorded outside its time, or
 * one from before within it. What a payment says of its own time may be old for good reasons.
 * Without its limit, SQLite would reckon the shift's times anew for each payment.
 */
const readLastRows = (query: QueryRows, shift: Shift, now: string) =>
  readRow<LastRows>(
    query,
    `SELECT lastOrder, lastPayment
     FROM (SELECT datetime(created_at, 'utc') AS start, datetime(?, 'utc') AS now,
                  stats_data ->> 'lastOrder' AS lastOrder,
                  stats_data ->> 'lastPayment' AS lastPayment
           FROM shift_records WHERE id = ? LIMIT 1)
     WHERE EXISTS (SELECT 1 FROM payment_transactions WHERE id > lastPayment
                   AND +created_at NOT BETWEEN start AND now)
        OR EXISTS (SELECT 1 FROM payment_transactions WHERE +id <= lastPayment
                   AND created_at > start AND created_at <= now)`,
    [now, shift.id],
  )

/** The figures of an open shift up to `now`, also when the clock was set meanwhile. */
export async function readShiftFigures(
  query: QueryRows,
  shift: Shift,
  now: string,
): Promise<ShiftFigures> {
  const lastRows = await readLastRows(query, shift, now)
  return computeShiftStats(query, shift.created_at, now, lastRows && recordedAfter(lastRows))
}

/** The figures of a shift that began at `startTime`, up to `endTime` (both local time text). */
export async function computeShiftStats(
  query: QueryRows,
  startTime: string,
  endTime: string,
  scope = betweenTimes(startTime, endTime),
): Promise<ShiftFigures> {
  const stats = noStats()
  const [orders, movements, openOrders] = await Promise.all([
    readRows<Pick<ShiftStats, 'orderCount' | 'grossAmount' | 'freeOrderCount'>>(
      query,
      `SELECT COUNT(*) AS orderCount, ROUND(TOTAL(${grossSql()}), 2) AS grossAmount,
              COUNT(CASE WHEN pay_method = 'free' THEN 1 END) AS freeOrderCount
       FROM orders o
       WHERE +status IN ${REVENUE_ORDER_STATUSES} AND ${scope.orders.sql}`,
      scope.orders.params,
    ),
    readRows<Movement>(
      query,
      `SELECT trade_type, pay_method, COUNT(*) AS count, ROUND(SUM(
                CASE WHEN trade_type IN ${refunds} THEN COALESCE(refund_amount, amount) ELSE amount END
              ), 2) AS total, TOTAL(${refundedDepositSql}) AS deposit
       FROM payment_transactions
       WHERE ${scope.payments.sql}
       GROUP BY trade_type, pay_method`,
      scope.payments.params,
    ),
    readRows<ShiftFigures['openOrders'][number]>(
      query,
      `SELECT order_no, final_amount FROM orders
       WHERE ${isOpenSql} ORDER BY order_time DESC LIMIT 20`,
    ),
  ])
  Object.assign(stats, orders[0])
  for (const movement of movements) addMovement(stats, movement)
  return { stats, openOrders, endTime }
}

export const shiftReserve = (shift: Shift): number =>
  Number(shift.reserve_amount ?? shift.cash_amount ?? 0)

export const expectedCash = (shift: Shift, stats: ShiftStats): number =>
  roundTo(
    shiftReserve(shift) +
      stats.payCash -
      stats.refundCash +
      stats.depositCashNet +
      stats.rechargeCash,
  )

export const netRevenue = (stats: ShiftStats): number =>
  roundTo(stats.grossAmount - stats.refundAmount)

export const needsReason = (difference: number, reason: string): boolean =>
  Math.abs(difference) > 0.01 && !reason.trim()

interface Operator {
  operatorId: Id | null
  operatorName: string | null
}

const logShift = (action: string, content: string, operator: Operator, now: string) =>
  insertLogEntry(
    {
      employeeId: operator.operatorId,
      operator: operator.operatorName,
      module: '交接班',
      action,
      content,
    },
    now,
  )

export const openShiftStatements = ({
  shiftType,
  reserve,
  now,
  ...operator
}: Operator & { shiftType: string; reserve: number; now: string }): GuardedStatement[] => [
  insertInto('shift_records', {
    employee_id: operator.operatorId,
    shift_type: shiftType,
    reserve_amount: roundTo(reserve),
    cash_amount: roundTo(reserve),
    total_amount: 0,
    order_count: 0,
    status: 'open',
    stats_data: { sql: lastRowsSql },
    created_at: now,
    updated_at: now,
  }),
  logShift('开始班次', `开始${shiftType}，备用金 ¥${roundTo(reserve)}`, operator, now),
]

/** Two windows may open a shift at once; the database lets only the first through. */
export const describeOpeningFailure = (error: string): string =>
  brokenKey(error) === 'unique'
    ? '已有进行中的班次（并发开启被拦截），请刷新'
    : `开始班次失败: ${error}`

interface ShiftClosing extends Operator {
  shift: Shift
  figures: ShiftFigures
  actualCash: number
  differenceReason: string
  endEmployeeId: Id | null
  remark: string
}

function takeSnapshot({ shift, figures, differenceReason, ...closing }: ShiftClosing): string {
  const { stats } = figures
  const expected = expectedCash(shift, stats)
  return JSON.stringify({
    caliber: 'v2-dual-dimension',
    startTime: shift.created_at,
    endTime: figures.endTime,
    reserve: shiftReserve(shift),
    orderCount: stats.orderCount,
    grossAmount: stats.grossAmount,
    refundCount: stats.refundCount,
    refundAmount: stats.refundAmount,
    netAmount: netRevenue(stats),
    freeCount: stats.freeOrderCount,
    payment: Object.fromEntries(
      shiftPayMethods.map((method) => [method, stats[payFields[method]]]),
    ),
    refundCash: stats.refundCash,
    rechargeCash: stats.rechargeCash,
    deposit: {
      collected: stats.depositCollected,
      applied: stats.depositApplied,
      refunded: stats.depositRefunded,
      forfeited: stats.depositForfeited,
      cashNet: stats.depositCashNet,
    },
    cash: {
      expected,
      actual: closing.actualCash,
      difference: roundTo(closing.actualCash - expected),
      differenceReason,
    },
    inFlightOrders: figures.openOrders,
  })
}

export function closeShiftStatements(closing: ShiftClosing): GuardedStatement[] {
  const { shift, figures, actualCash } = closing
  const { stats, endTime } = figures
  const expected = expectedCash(shift, stats)
  const difference = roundTo(actualCash - expected)
  const signed = `${difference > 0 ? '+¥' : '¥'}${formatAmount(difference)}`
  const content =
    `结束${shift.shift_type}，营业毛额 ${yuanText(stats.grossAmount)}，` +
    `订单 ${stats.orderCount} 单，应有现金 ${yuanText(expected)}` +
    (difference ? `，差异 ${signed}` : '')
  return [
    mustChangeRow(
      updateRows(
        'shift_records',
        {
          status: 'closed',
          end_time: endTime,
          updated_at: endTime,
          total_amount: stats.grossAmount,
          order_count: stats.orderCount,
          cash_amount: actualCash,
          actual_cash: actualCash,
          reserve_amount: shiftReserve(shift),
          expected_cash: expected,
          difference_amount: difference,
          end_employee_id: closing.endEmployeeId,
          remark: closing.remark,
          stats_data: takeSnapshot(closing),
        },
        { sql: `id = ? AND status = 'open'`, params: [shift.id] },
      ),
      '班次状态已变化，请刷新后重试',
    ),
    logShift('结束班次', content, closing, endTime),
  ]
}

interface StoredSnapshot {
  caliber?: string
  orderCount?: number
  grossAmount?: number
  refundCount?: number
  refundAmount?: number
  /** How older shifts kept their refunds. */
  refund?: { count?: number; amount?: number }
  cash?: { expected?: number; actual?: number; difference?: number; differenceReason?: string }
}

/** What is known of a closed shift; older ones kept less, or nothing beside their own row. */
export function readShiftSnapshot(shift: Shift) {
  const snapshot = (parseJson(shift.stats_data ?? '') ?? {}) as StoredSnapshot
  return {
    isCurrentCaliber: snapshot.caliber === 'v2-dual-dimension',
    orderCount: snapshot.orderCount ?? shift.order_count,
    grossAmount: snapshot.grossAmount ?? shift.total_amount,
    refundCount: snapshot.refundCount ?? snapshot.refund?.count,
    refundAmount: snapshot.refundAmount ?? snapshot.refund?.amount,
    cash: snapshot.cash ?? {
      expected: shift.expected_cash ?? shift.cash_amount,
      actual: shift.actual_cash ?? shift.cash_amount,
      difference: shift.difference_amount,
      differenceReason: '',
    },
  }
}
