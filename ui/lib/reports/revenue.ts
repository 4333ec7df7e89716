import type { Id } from '@/common/id'
import { toFen, toYuan } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { noteSql } from '@/ui/lib/payments'
import { readRows } from '@/ui/lib/read'
import { isOnlineSql, marksFor } from '@/ui/lib/sql'
import { addUp, inSpanSql, readInPieces, sumFenSql, sumOf, type Span } from './span'

/*
 * Net turnover is the gross of the paid orders, on the day each was placed, less the refunds, on the
 * day each was made: a refund never changes an earlier day.
 */

export const REVENUE_ORDER_STATUSES = `('completed','partial_refunded','refunded')`

/** The orders `o` that count in a span. The plus keeps SQLite from the far slower status index. */
export const countedOrdersSql = `+o.status IN ${REVENUE_ORDER_STATUSES} AND ${inSpanSql('o.order_time')}`

/** Those orders with their lines `i`; the cross join makes SQLite start from the orders. */
export const countedLinesSql = `FROM orders o CROSS JOIN order_items i ON i.order_no = o.order_no
  WHERE ${countedOrdersSql}`

/** The payment rows `p` that count as refunds in a span, in whatever state they are. */
export const countedRefundsSql = `p.trade_type = 'refund' AND ${inSpanSql('p.refund_time')}`

/** Paid back for dishes of the order with this alias that were returned after its payment. */
export const returnedSql = (order = 'o'): string => `IIF(
  EXISTS (SELECT 1 FROM order_item_refunds WHERE order_id = ${order}.id),
  (SELECT TOTAL(refund_amount) FROM payment_transactions
   WHERE order_no = ${order}.order_no AND +trade_type = 'refund'
     AND ${noteSql('source')} = 'dish_refund'),
  0)`

/**
 * What the order with this alias was sold for. Returning a dish of a paid order lowers its
 * `final_amount` and also books a refund; that is added back here, or it would come off twice.
 */
export const grossSql = (order = 'o'): string =>
  `(COALESCE(${order}.final_amount, 0) + ${returnedSql(order)})`

/**
 * All that the bill of an order `o` takes off, 抹零 and points included. An order from outside only
 * records the store's fees: its guest pays what head office charged.
 */
export const reductionSql = `IIF(o.original_amount > 0, MAX(0, ROUND(
  o.original_amount + COALESCE(o.service_fee, 0) - COALESCE(o.final_amount, 0)
  + IIF(o.${isOnlineSql}, 0,
        (SELECT TOTAL(amount) FROM order_additional_fees WHERE order_no = o.order_no)), 2)), 0)`

/** What discounts, promotions and coupons have of it. */
export const discountsSql = `MAX(0, ROUND(${reductionSql} - COALESCE(o.wipe_zero_amount, 0)
  - COALESCE(o.points_deduction_amount, 0), 2))`

/** The part of a refund row that went back as a deposit, and so not by the row's pay method. */
export const refundedDepositSql = `COALESCE(${noteSql('deposit_amount')}, 0)`

interface Takings<Key> {
  key: Key
  orderCount: number
  guestCount: number
  grossFen: number
  refundCount: number
  refundFen: number
}

const takingsFields = ['orderCount', 'guestCount', 'grossFen', 'refundCount', 'refundFen'] as const
const nothing = { orderCount: 0, guestCount: 0, grossFen: 0, refundCount: 0, refundFen: 0 }

/** Both sides of the rule, by a key that each of the two statements names. */
async function readTakings<Key>(query: QueryRows, span: Span, sold: string, refunded: string) {
  const read = (sql: string) => readInPieces<Partial<Takings<Key>> & { key: Key }>(query, span, sql)
  const rows = [await read(sold), await read(refunded)].flat()
  return addUp(
    rows.map((row): Takings<Key> => ({ ...nothing, ...row })),
    (row) => row.key,
    [...takingsFields],
  )
}

const readTakingsByTime = <Key>(query: QueryRows, span: Span, part: (column: string) => string) =>
  readTakings<Key>(
    query,
    span,
    `SELECT ${part('o.order_time')} AS key, COUNT(*) AS orderCount,
            TOTAL(o.guest_count) AS guestCount, ${sumFenSql(grossSql())} AS grossFen
     FROM orders o WHERE ${countedOrdersSql} GROUP BY 1`,
    `SELECT ${part('p.refund_time')} AS key, COUNT(*) AS refundCount,
            ${sumFenSql('p.refund_amount')} AS refundFen
     FROM payment_transactions p WHERE ${countedRefundsSql} GROUP BY 1`,
  )

export const daySql = (column: string): string => `substr(${column}, 1, 10)`
export const hourSql = (column: string): string => `CAST(substr(${column}, 12, 2) AS INTEGER)`

const inYuan = ({ orderCount, guestCount, refundCount, grossFen, refundFen }: typeof nothing) => ({
  orderCount,
  guestCount,
  grossAmount: toYuan(grossFen),
  refundCount,
  refundAmount: toYuan(refundFen),
  netAmount: toYuan(grossFen - refundFen),
  /** Before refunds. */
  avgOrderAmount: orderCount ? toYuan(grossFen / orderCount) : 0,
})

export type Revenue = ReturnType<typeof inYuan>
export type DailyRevenue = Revenue & { date: string }
type HourlyRevenue = Revenue & { hour: number }

/** Days without orders and refunds are absent. */
export async function queryDailyRevenue(query: QueryRows, span: Span): Promise<DailyRevenue[]> {
  const days = await readTakingsByTime<string>(query, span, daySql)
  return days
    .map((day) => ({ date: day.key, ...inYuan(day) }))
    .sort((a, b) => (a.date < b.date ? -1 : 1))
}

export const summarise = (days: Revenue[]): Revenue =>
  inYuan({
    orderCount: sumOf(days, 'orderCount'),
    guestCount: sumOf(days, 'guestCount'),
    grossFen: toFen(sumOf(days, 'grossAmount')),
    refundCount: sumOf(days, 'refundCount'),
    refundFen: toFen(sumOf(days, 'refundAmount')),
  })

export const queryRevenueSummary = async (query: QueryRows, span: Span): Promise<Revenue> =>
  summarise(await queryDailyRevenue(query, span))

export async function queryOrderCount(query: QueryRows, span: Span): Promise<number> {
  const sql = `SELECT COUNT(*) AS count FROM orders o WHERE ${countedOrdersSql}`
  return sumOf(await readInPieces<{ count: number }>(query, span, sql), 'count')
}

/** All 24 hours of the day. */
export async function queryHourlyRevenue(query: QueryRows, span: Span): Promise<HourlyRevenue[]> {
  const hours = await readTakingsByTime<number>(query, span, hourSql)
  return Array.from({ length: 24 }, (_, hour) => ({
    hour,
    ...inYuan(hours.find(({ key }) => key === hour) ?? nothing),
  }))
}

export interface PayMethodRevenue {
  pay_method: string
  grossAmount: number
  refundAmount: number
  amount: number
}

/** Follows the money and not the orders, so applied deposits are no part of it. */
export async function queryRevenueByPayMethod(
  query: QueryRows,
  span: Span,
): Promise<PayMethodRevenue[]> {
  const methods = await readTakings<string>(
    query,
    span,
    `SELECT +pay_method AS key, ${sumFenSql('amount')} AS grossFen FROM payment_transactions
     WHERE trade_type = 'pay' AND ${inSpanSql('pay_time')} GROUP BY 1`,
    `SELECT +pay_method AS key, ${sumFenSql(`refund_amount - ${refundedDepositSql}`)} AS refundFen
     FROM payment_transactions p WHERE ${countedRefundsSql} GROUP BY 1`,
  )
  return methods.map((method) => {
    const { grossAmount, refundAmount, netAmount } = inYuan(method)
    return { pay_method: method.key, grossAmount, refundAmount, amount: netAmount }
  })
}

interface MemberRevenue {
  id: Id
  name: string
  phone: string
  amount: number
}

const MEMBERS_AT_ONCE = 1000

async function readMemberNames(query: QueryRows, ids: Id[]) {
  const names = new Map<Id, { name: string | null; phone: string }>()
  for (let start = 0; start < ids.length; start += MEMBERS_AT_ONCE) {
    const some = ids.slice(start, start + MEMBERS_AT_ONCE)
    const rows = await readRows<{ id: Id; name: string | null; phone: string }>(
      query,
      `SELECT id, name, phone FROM members WHERE id IN (${marksFor(some)})`,
      some,
    )
    for (const row of rows) names.set(row.id, row)
  }
  return names
}

/** Best first; a member who only got money back is listed too. */
export async function queryTopMembersByRevenue(
  query: QueryRows,
  span: Span,
  limit = 10,
): Promise<MemberRevenue[]> {
  const members = await readTakings<Id>(
    query,
    span,
    `SELECT +o.member_id AS key, ${sumFenSql(grossSql())} AS grossFen FROM orders o
     WHERE ${countedOrdersSql} AND +o.member_id IS NOT NULL GROUP BY 1`,
    `SELECT +o.member_id AS key, ${sumFenSql('p.refund_amount')} AS refundFen
     FROM payment_transactions p CROSS JOIN orders o ON o.order_no = p.order_no
     WHERE ${countedRefundsSql} AND +o.member_id IS NOT NULL GROUP BY 1`,
  )
  const best = members
    .map(({ key, grossFen, refundFen }) => ({ id: key, amount: toYuan(grossFen - refundFen) }))
    .sort((a, b) => b.amount - a.amount || (BigInt(a.id) < BigInt(b.id) ? -1 : 1))
    .slice(0, limit)
  const names = await readMemberNames(
    query,
    best.map(({ id }) => id),
  )
  return best.map((member) => ({
    ...member,
    name: names.get(member.id)?.name ?? '',
    phone: names.get(member.id)?.phone ?? '',
  }))
}
