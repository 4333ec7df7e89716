import type { Id } from '@/common/id'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { readRows } from '@/ui/lib/read'
import { isOpenSql } from '@/ui/lib/sql'
import { holdsDepositSql } from './deposits'
import { releaseUnusedTableStatement } from './tableStatus'

export interface StaleOrder {
  id: Id
  order_no: string
  table_id: Id | null
  reservation_id: Id | null
  status: 'pending' | 'confirmed'
  order_time: string
  updated_at: string | null
  final_amount: number | null
  table_number: string | null
  /** Still held, and no bill will apply it any more. */
  deposit: number | null
  /** Who placed it. */
  employee_name: string | null
  /** It has a payment record of any kind, and is left for a person to sort out. */
  is_paid: number
  /** A reservation's arrival opened it, and nothing was ordered. */
  is_empty_arrival: number
  /** It was placed or changed in the last hours: its guests may still sit there. */
  is_recent: number
}

const SPARED_HOURS = 12

const isEmptyArrivalSql = `reservation_id IS NOT NULL AND status = 'pending'
  AND NOT EXISTS (SELECT 1 FROM order_items WHERE order_no = orders.order_no)`

const changedAtSql = `MAX(order_time, COALESCE(updated_at, ''))`

/**
 * Open orders of the days before `now`. Recent is also what was so by the clock as it went since the
 * start of the application: set ahead, it must not send today's guests away.
 */
export const readStaleOrders = (query: QueryRows, now: string, asStarted = now) =>
  readRows<StaleOrder>(
    query,
    `SELECT id, order_no, table_id, reservation_id, status, order_time, updated_at, final_amount,
            (SELECT number FROM tables WHERE id = table_id) AS table_number,
            (SELECT deposit FROM table_reservations WHERE id = reservation_id AND ${holdsDepositSql}) AS deposit,
            (SELECT name FROM employees WHERE id = employee_id) AS employee_name,
            EXISTS (SELECT 1 FROM payment_transactions WHERE order_no = orders.order_no) AS is_paid,
            ${isEmptyArrivalSql} AS is_empty_arrival,
            ${changedAtSql} > datetime(?, '-${SPARED_HOURS} hours')
              OR ${changedAtSql} BETWEEN datetime(?, '-${SPARED_HOURS} hours')
                AND datetime(?, '+1 hours') AS is_recent
     FROM orders WHERE ${isOpenSql} AND date(order_time) < date(?)`,
    [now, asStarted, asStarted, now],
  )

export const clearStaleOrder = (order: StaleOrder, now: string): GuardedStatement[] => [
  {
    ...(order.is_empty_arrival
      ? { sql: `DELETE FROM orders WHERE id = ? AND ${isEmptyArrivalSql}`, params: [order.id] }
      : {
          sql: `UPDATE orders SET status = 'cancelled', updated_at = ?
                WHERE id = ? AND status = ? AND updated_at IS ?`,
          params: [now, order.id, order.status, order.updated_at],
        }),
    minChanges: 1,
    errorMessage: '订单状态已变化，放弃清理',
  },
  ...(order.table_id == null ? [] : [releaseUnusedTableStatement(order.table_id)]),
]
