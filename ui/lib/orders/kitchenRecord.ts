import type { Id } from '@/common/id'
import { localNow } from '@/common/time'
import { insertInto, isUnreturnedSql, newestIdOf } from '@/ui/lib/sql'

/**
 * The condition on `order_items` for what the kitchen is to cook and has not received. What was sold
 * without a ticket to follow has the time, and stays unprinted.
 */
export const isLackingSql = `COALESCE(kitchen_printed, 0) = 0 AND kitchen_printed_at IS NULL
  AND ${isUnreturnedSql}`

/** Of a line of `order_items` by the name of `oi`: it was only held when others were ordered. */
export const isHeldSql = `COALESCE(oi.kitchen_printed, 0) = 0 AND oi.kitchen_printed_at IS NULL AND EXISTS (
  SELECT 1 FROM unfinished_work WHERE kind = 'held_dish' AND key = CAST(oi.id AS TEXT))`

/**
 * Stands behind the statements that store an order and its dishes, with what the kitchen is to heed
 * for all of them. Each has its own record, by the id of its line, and so may move to another order.
 * Without a kitchen printer in use there will be no ticket, also when one is switched on later.
 */
export const noteKitchenTicket = (orderNo: string, remark?: string) =>
  insertInto(
    'unfinished_work',
    { kind: 'kitchen_dish', key: { sql: 'id' }, note: remark || null, begun_at: localNow() },
    {
      sql: `FROM order_items AS oi WHERE order_no = ? AND ${isLackingSql} AND NOT (${isHeldSql})
              AND EXISTS (SELECT 1 FROM orders
                WHERE order_no = oi.order_no AND (status <> 'pending' OR was_placed = 1))
              AND EXISTS (SELECT 1 FROM printers WHERE status = 1 AND ${isKitchenPrinterSql})
            ON CONFLICT (kind, key) DO UPDATE SET note = COALESCE(excluded.note, note)`,
      params: [orderNo],
    },
  )

/** The same for all that is on the bill, also what was only held. */
export const orderAllDishes = (orderNo: string, remark?: string) => [
  {
    sql: `DELETE FROM unfinished_work WHERE kind = 'held_dish'
            AND key IN (SELECT CAST(id AS TEXT) FROM order_items WHERE order_no = ?)`,
    params: [orderNo],
  },
  noteKitchenTicket(orderNo, remark),
]

/** For an order that was never placed, when its dishes and some that were ordered come together. */
export const noteHeldDishes = (orderNo: string) =>
  insertInto(
    'unfinished_work',
    { kind: 'held_dish', key: { sql: 'id' }, begun_at: localNow() },
    {
      sql: `FROM order_items WHERE order_no = ? AND ${isLackingSql}
            ON CONFLICT (kind, key) DO NOTHING`,
      params: [orderNo],
    },
  )

/** It stays so, also when the order is held again. */
export const notePlaced = (orderNo: string) => ({
  sql: 'UPDATE orders SET was_placed = 1 WHERE order_no = ?',
  params: [orderNo],
})

/** For a part of a line that has just become a line of its own. */
export const noteDividedDish = (lineId: Id) =>
  insertInto(
    'unfinished_work',
    {
      kind: { sql: 'kind' },
      key: newestIdOf('order_items'),
      note: { sql: 'note' },
      begun_at: { sql: 'begun_at' },
    },
    {
      sql: `FROM unfinished_work WHERE kind IN ('kitchen_dish', 'held_dish') AND key = ?`,
      params: [lineId],
    },
  )

/** The condition on `printers` for those that the kitchen's tickets may go to. */
export const isKitchenPrinterSql = `(type = 'kitchen' OR id =
  (SELECT CAST(value AS INTEGER) FROM settings WHERE key = 'default_kitchen_printer'))`
