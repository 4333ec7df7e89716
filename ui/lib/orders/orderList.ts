import type { Id } from '@/common/id'
import type { QueryRows } from '@/common/sql'
import { readRow, readRows } from '@/ui/lib/read'
import { reductionSql } from '@/ui/lib/reports/revenue'
import { isUnreturnedSql, likePattern, type SqlExpression } from '@/ui/lib/sql'
import type { OpenOrder } from './openOrder'

/** A row of `orders` in any state. */
export interface StoredOrder extends OpenOrder {
  pay_method: string | null
  pay_time: string | null
  received_amount: number | null
  change_amount: number | null
  points_earned: number | null
  points_used: number | null
  points_deduction_amount?: number | null
  reservation_id: Id | null
  /** By refunds of the order; a returned dish lowers `final_amount` instead. */
  refunded_amount: number | null
  refund_no: string | null
  refund_time: string | null
  refund_operator: string | null
}

export interface OrderRow extends StoredOrder {
  member_name: string | null
  item_count: number
  /** All that its bill takes off, 抹零 included. */
  reduction: number
}

const selectOrderRows = `SELECT o.*, ${reductionSql} AS reduction,
    (SELECT number FROM tables WHERE id = o.table_id) AS table_number,
    (SELECT name FROM members WHERE id = o.member_id) AS member_name,
    (SELECT COUNT(*) FROM order_items WHERE order_no = o.order_no
       AND ${isUnreturnedSql}) AS item_count
  FROM orders o`

export const readOrderRow = (query: QueryRows, orderNo: string) =>
  readRow<OrderRow>(query, `${selectOrderRows} WHERE order_no = ?`, [orderNo])

/** Local times in whole minutes, both included. */
export type Period = [from: string, to: string]

export interface OrderSearch {
  keyword?: string
  status?: string | null
  period?: Period | null
  /** Only this employee's orders, and those of nobody. */
  employeeId?: Id | null
}

const allOf = (conditions: SqlExpression[]): Required<SqlExpression> => ({
  sql: conditions.map(({ sql }) => `(${sql})`).join(' AND '),
  params: conditions.flatMap(({ params }) => params ?? []),
})

/** All but the period. Each plus keeps SQLite on the index of the times, which gives the order. */
function buildOrderFilter({ keyword, status, employeeId }: OrderSearch): SqlExpression[] {
  const like = `LIKE ? ESCAPE '\\'`
  const conditions: SqlExpression[] = []
  if (status) conditions.push({ sql: '+status = ?', params: [status] })
  if (employeeId !== undefined) {
    conditions.push({
      sql: '+employee_id = CAST(? AS INTEGER) OR +employee_id IS NULL',
      params: [employeeId],
    })
  }
  if (keyword) {
    conditions.push({
      sql: `order_no ${like}
            OR +table_id IN (SELECT id FROM tables WHERE number ${like})
            OR +member_id IN (SELECT id FROM members WHERE phone ${like})`,
      params: Array(3).fill(likePattern(keyword)),
    })
  }
  return conditions
}

/**
 * The search as conditions that each look at about `size` orders, newest first. They meet at
 * times and not at places, so a sale made meanwhile brings no order twice.
 */
async function slicesOf(query: QueryRows, search: OrderSearch, size: number) {
  const [from, to] = search.period ?? ['', '9999-12-31']
  const times: SqlExpression[] = []
  // The tilde sorts after every second of its minute.
  let upTo = `${to}~`
  for (;;) {
    const cut = await readRow<{ order_time: string }>(
      query,
      `SELECT order_time FROM orders WHERE order_time >= ? AND order_time < ?
       ORDER BY order_time DESC LIMIT 1 OFFSET ?`,
      [from, upTo, size],
    )
    if (!cut) break
    times.push({ sql: 'order_time > ? AND order_time <= ?', params: [cut.order_time, upTo] })
    upTo = cut.order_time
  }
  times.push({ sql: 'order_time BETWEEN ? AND ?', params: [from, upTo] })
  if (!search.period) times.push({ sql: 'order_time IS NULL' })
  return times.map((time) => allOf([time, ...buildOrderFilter(search)]))
}

type Slice = Awaited<ReturnType<typeof slicesOf>>[number]

const newestFirst = 'ORDER BY order_time DESC, id DESC'

const readSlice = (query: QueryRows, { sql, params }: Slice, limit = -1, offset = 0) =>
  readRows<OrderRow>(
    query,
    `${selectOrderRows}
     WHERE id IN (SELECT id FROM orders WHERE ${sql} ${newestFirst} LIMIT ? OFFSET ?) ${newestFirst}`,
    [...params, limit, offset],
  )

/** How many orders one statement may filter, search or read without keeping the cashier waiting. */
const FILTERED_AT_ONCE = 160_000
const SEARCHED_AT_ONCE = 65_000
const READ_AT_ONCE = 1000

/** SQLite counts and skips orders in no time as long as it has nothing to test. */
async function findEveryOrder(query: QueryRows) {
  const [{ total }] = await readRows<{ total: number }>(
    query,
    'SELECT COUNT(*) AS total FROM orders',
  )
  const all = { sql: 'true', params: [] }
  return {
    total,
    readPage: (limit: number, offset: number) => readSlice(query, all, limit, offset),
  }
}

/** Counts the matching orders; a page is then read from only the slices that hold it. */
export async function findOrders(
  query: QueryRows,
  search: OrderSearch,
  size = search.keyword ? SEARCHED_AT_ONCE : FILTERED_AT_ONCE,
) {
  if (!search.period && !buildOrderFilter(search).length) return findEveryOrder(query)

  const counted: { slice: Slice; first: number; end: number }[] = []
  let total = 0
  for (const slice of await slicesOf(query, search, size)) {
    const sql = `SELECT COUNT(*) AS count FROM orders WHERE ${slice.sql}`
    const [{ count }] = await readRows<{ count: number }>(query, sql, slice.params)
    counted.push({ slice, first: total, end: (total += count) })
  }

  async function readPage(limit: number, offset: number): Promise<OrderRow[]> {
    const rows: OrderRow[] = []
    for (const { slice, first, end } of counted) {
      const start = Math.max(first, offset)
      const wanted = Math.min(end, offset + limit) - start
      if (wanted > 0) rows.push(...(await readSlice(query, slice, wanted, start - first)))
    }
    return rows
  }

  return { total, readPage }
}

/** `onProgress` is told the share that is read, up to 1. */
export async function readAllOrders(
  query: QueryRows,
  search: OrderSearch,
  onProgress: (share: number) => void,
): Promise<OrderRow[]> {
  const slices = await slicesOf(query, search, READ_AT_ONCE)
  const found: OrderRow[][] = []
  for (const slice of slices) {
    found.push(await readSlice(query, slice))
    onProgress(found.length / slices.length)
  }
  return found.flat()
}
