/*
 * Reports per table how often it was used, for how long and what it brought in. `readUses` sums
 * paid orders and refunds in two queries and merges them by table; `readTurnover` joins the sums
 * to the list of tables and derives rates and averages. Seconds and fen stay raw sums until the
 * end, so that the totals are not built from rounded rows.
 */
import type { Id } from '@/common/id'
import { roundTo, toYuan } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { countedRefundsSql, grossSql, REVENUE_ORDER_STATUSES } from '@/ui/lib/reports/revenue'
import {
  addUp,
  countDays,
  inSpanSql,
  readInPieces,
  sumFenSql,
  sumOf,
  type Span,
} from '@/ui/lib/reports/span'
import { readTables } from './table'

/** `timed` counts the orders whose dining time is known; older rows may lack their `order_time`. */
const nothing = { orders: 0, timed: 0, seconds: 0, fen: 0 }
type Use = typeof nothing & { table_id: Id }

/**
 * NULL when either time is missing, which COUNT skips and TOTAL ignores.
 */
const diningSeconds = 'unixepoch(o.pay_time) - unixepoch(o.order_time)'

/** An order counts on the day it was paid, a refund on the day it was made. */
async function readUses(query: QueryRows, span: Span): Promise<Use[]> {
  // The unary plus keeps SQLite from using an index on that column.
  const paid = await readInPieces<Use>(
    query,
    span,
    `SELECT +o.table_id AS table_id, COUNT(*) AS orders, COUNT(${diningSeconds}) AS timed,
            TOTAL(${diningSeconds}) AS seconds, ${sumFenSql(grossSql())} AS fen
     FROM orders o
     WHERE +o.status IN ${REVENUE_ORDER_STATUSES} AND ${inSpanSql('o.pay_time')}
       AND +o.table_id IS NOT NULL
     GROUP BY 1`,
  )
  // CROSS JOIN makes SQLite start from the payments and look up their orders.
  const refunded = await readInPieces<Pick<Use, 'table_id' | 'fen'>>(
    query,
    span,
    `SELECT +o.table_id AS table_id, -${sumFenSql('p.refund_amount')} AS fen
     FROM payment_transactions p CROSS JOIN orders o ON o.order_no = p.order_no
     WHERE ${countedRefundsSql} GROUP BY 1`,
  )
  // Refund rows are filled up with zeros, so that they change only the revenue.
  return addUp(
    [...paid, ...refunded.map((row) => ({ ...nothing, ...row }))],
    (use) => use.table_id,
    ['orders', 'timed', 'seconds', 'fen'],
  )
}

/**
 * `null` tells "unknown" from a stay of 0 minutes.
 */
const meanMinutes = (seconds: number, orders: number) =>
  orders ? Math.round(seconds / orders / 60) : null

const perDay = (orders: number, days: number) => roundTo(orders / days, 1).toFixed(1)

export async function readTurnover(query: QueryRows, span: Span) {
  const days = Math.max(1, countDays(span))
  const uses = new Map((await readUses(query, span)).map((use) => [use.table_id, use]))
  // A table without use keeps the zeros. Uses of a table that is not in the list drop out of rows
  // and totals alike.
  const tables = (await readTables(query))
    .map((table) => ({ table, ...nothing, ...uses.get(table.id) }))
    .sort((a, b) => b.orders - a.orders)
  const totalOrders = sumOf(tables, 'orders')
  return {
    rows: tables.map(({ table, orders, timed, seconds, fen }) => ({
      ...table,
      order_count: orders,
      turnoverRate: perDay(orders, days),
      avg_minutes: meanMinutes(seconds, timed),
      revenue: toYuan(fen),
    })),
    totalOrders,
    avgTurnover: perDay(totalOrders, days * Math.max(1, tables.length)),
    avgMinutes: meanMinutes(sumOf(tables, 'seconds'), sumOf(tables, 'timed')) ?? 0,
    totalRevenue: toYuan(sumOf(tables, 'fen')),
  }
}
