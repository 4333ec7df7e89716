import type { Id } from '@/common/id'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { readRows } from '@/ui/lib/read'
import { isOpenSql } from '@/ui/lib/sql'
import { releaseUnusedTableStatement } from './tableStatus'

export interface StaleOrder {
  id: Id
  order_no: string
  table_id: Id | null
  reservation_id: Id | null
  status: 'pending' | 'confirmed'
  order_time: string
  /** It has a payment record of any kind, and is left for a person to sort out. */
  is_paid: number
  /** A reservation's arrival opened it, and nothing was ordered. */
  is_empty_arrival: number
}

const isEmptyArrivalSql = `reservation_id IS NOT NULL AND status = 'pending'
  AND NOT EXISTS (SELECT 1 FROM order_items WHERE order_no = orders.order_no)`

/** Open orders of the days before `today`. */
export const readStaleOrders = (query: QueryRows, today: string) =>
  readRows<StaleOrder>(
    query,
    `SELECT id, order_no, table_id, reservation_id, status, order_time,
            EXISTS (SELECT 1 FROM payment_transactions WHERE order_no = orders.order_no) AS is_paid,
            ${isEmptyArrivalSql} AS is_empty_arrival
     FROM orders WHERE ${isOpenSql} AND date(order_time) < ?`,
    [today],
  )

export const clearStaleOrder = (order: StaleOrder, now: string): GuardedStatement[] => [
  {
    ...(order.is_empty_arrival
      ? { sql: `DELETE FROM orders WHERE id = ? AND ${isEmptyArrivalSql}`, params: [order.id] }
      : {
          sql: `UPDATE orders SET status = 'cancelled', updated_at = ?
                WHERE id = ? AND status = ? AND order_time = ?`,
          params: [now, order.id, order.status, order.order_time],
        }),
    minChanges: 1,
    errorMessage: '订单状态已变化，放弃清理',
  },
  ...(order.table_id == null ? [] : [releaseUnusedTableStatement(order.table_id)]),
]
