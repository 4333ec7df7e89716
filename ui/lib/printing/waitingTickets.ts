import type { Id } from '@/common/id'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { localNow } from '@/common/time'
import { isLackingSql } from '@/ui/lib/orders/kitchenRecord'
import { readRows } from '@/ui/lib/read'
import { isOpenSql, isSoldSql, marksFor, updateRows } from '@/ui/lib/sql'
import { dishText, guestsText } from './kitchenTicket'

/** Nothing is cooked any more for an order that was cancelled, refunded or joined to another. */
const isWaitedForSql = `(${isOpenSql} OR ${isSoldSql})`

/** What an order's ticket would bring to the kitchen. */
export interface WaitingTicket {
  orderNo: string
  /** About all dishes. */
  remark: string | null
  begunAt: string
  /** When the last of its dishes was ordered. */
  grownAt: string
  /** Where the dishes are waited for, in the words of the staff. */
  guests: string
  dishes: string[]
  lineIds: Id[]
}

interface WaitingLine {
  order_no: string
  remark: string | null
  begun_at: string
  customer_no: string | null
  table_number: string | null
  id: Id
  dish_name: string
  spec_name: string | null
  spec_selections: string | null
  line_remark: string | null
  quantity: number
}

/** The noted dishes that are not out, without those that print, in the order in which they were sent. */
export async function readWaitingTickets(
  query: QueryRows,
  printing: string[],
): Promise<WaitingTicket[]> {
  const lines = await readRows<WaitingLine>(
    query,
    `SELECT i.order_no, w.note AS remark, w.begun_at, o.customer_no, t.number AS table_number,
            i.id, i.dish_name, i.spec_name, i.spec_selections, i.remark AS line_remark, i.quantity
     FROM unfinished_work w
     CROSS JOIN (SELECT * FROM order_items WHERE ${isLackingSql}) i ON i.id = w.key
     CROSS JOIN (SELECT * FROM orders WHERE ${isWaitedForSql}) o ON o.order_no = i.order_no
     LEFT JOIN tables t ON t.id = o.table_id
     WHERE w.kind = 'kitchen_dish' AND w.key NOT IN (${marksFor(printing)})
     ORDER BY w.begun_at, w.rowid`,
    printing,
  )
  const tickets = new Map<string, WaitingTicket>()
  for (const line of lines) {
    const { order_no: orderNo, remark, begun_at: begunAt } = line
    const ticket = tickets.get(orderNo) ?? {
      ...{ orderNo, remark, begunAt, grownAt: begunAt, guests: guestsText(line) },
      ...{ dishes: [], lineIds: [] },
    }
    const wish = line.line_remark && `（${line.line_remark}）`
    ticket.dishes.push(dishText(line, line.quantity) + (wish || ''))
    ticket.lineIds.push(line.id)
    ticket.grownAt = begunAt
    tickets.set(orderNo, ticket)
  }
  return [...tickets.values()]
}

/**
 * Named dishes by their ids alone: while they were printing they may have gone to another order.
 * Without ids all that the order has.
 */
export const markPrinted = (orderNo: string, lineIds: Id[]) =>
  updateRows(
    'order_items',
    { kitchen_printed: 1, kitchen_printed_at: localNow() },
    lineIds.length
      ? { sql: `id IN (${marksFor(lineIds)})`, params: lineIds }
      : { sql: 'order_no = ? AND COALESCE(kitchen_printed, 0) = 0', params: [orderNo] },
  )

/** They have the time alone: no ticket follows. */
export const markTold = (lineIds: Id[]): GuardedStatement => ({
  sql: `UPDATE order_items SET kitchen_printed_at = ? WHERE id IN (${marksFor(lineIds)})`,
  params: [localNow(), ...lineIds],
})

/** For what is sold without a kitchen printer in use; what was noted before stays. */
export const markSoldWithoutTicket = (orderNo: string) => ({
  sql: `UPDATE order_items SET kitchen_printed_at = ?
        WHERE order_no = ? AND ${isLackingSql} AND id NOT IN (
          SELECT CAST(key AS INTEGER) FROM unfinished_work
          WHERE kind IN ('kitchen_dish', 'held_dish'))`,
  params: [localNow(), orderNo],
})

/**
 * With them goes what nobody has waited for since yesterday. Until then its record says of a dish
 * whose line is gone that the kitchen never received it.
 */
export const forgetDishes = (lineIds: Id[]): GuardedStatement => ({
  sql: `DELETE FROM unfinished_work WHERE kind IN ('kitchen_dish', 'held_dish') AND (key IN (${marksFor(lineIds)})
          OR begun_at < datetime('now', 'localtime', '-1 day') AND NOT EXISTS (
            SELECT 1 FROM order_items AS i WHERE i.id = key AND ${isLackingSql}
              AND EXISTS (SELECT 1 FROM orders WHERE order_no = i.order_no AND ${isWaitedForSql})))`,
  params: lineIds.map(String),
})
