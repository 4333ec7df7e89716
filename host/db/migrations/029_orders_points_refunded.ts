/*
 * Adds earned points and refunded amount to orders and works both out for old orders. Each is
 * computed only when its column is new, so later values are not overwritten.
 */
import type { Connection } from '@/host/db/connection'
import { addColumns, change, logOf } from './helpers'

const log = logOf('029')

export function up(db: Connection): void {
  if (addColumns(db, log, 'orders', { points_earned: 'INTEGER DEFAULT 0' }).length > 0) {
    // CAST cuts off the fraction: a final_amount of 58.90 gives 58 points.
    change(
      db,
      `UPDATE orders SET points_earned = CAST(final_amount AS INTEGER)
        WHERE status IN ('completed', 'partial_refunded') AND member_id IS NOT NULL`,
    )
  }
  if (addColumns(db, log, 'orders', { refunded_amount: 'DECIMAL(10,2) DEFAULT 0' }).length > 0) {
    change(
      db,
      `UPDATE orders SET refunded_amount = COALESCE((
          SELECT ROUND(SUM(refund_amount), 2) FROM payment_transactions
          WHERE order_no = orders.order_no AND trade_type = 'refund'), 0)
        WHERE status IN ('refunded', 'partial_refunded')`,
    )
  }
}
