/*
 * Writes a refund payment record for orders that carry a refunded amount but have no such record.
 * Orders without a payment method cannot be completed this way and are listed in a warning.
 */
import type { Connection } from '@/host/db/connection'
import { change, logOf } from './helpers'

const log = logOf('046')

/**
 * Both queries use this condition, so pay_method alone decides whether an order is reported or
 * written.
 */
const refundedWithoutRecord = `COALESCE(orders.refunded_amount, 0) > 0 AND NOT EXISTS (
    SELECT 1 FROM payment_transactions
    WHERE order_no = orders.order_no AND trade_type = 'refund')`

/** Older versions kept a refund only as an amount on the order; reports read payment records. */
export function up(db: Connection): void {
  const unknown = db
    .prepare(`SELECT order_no FROM orders WHERE ${refundedWithoutRecord} AND pay_method IS NULL`)
    .all<{ order_no: string }>()
    .map(({ order_no }) => order_no)
  if (unknown.length > 0) {
    console.warn(
      `[Migration 046] ⚠ ${unknown.length} 笔存量退款单 pay_method 为 NULL，跳过回填（人工补数）： ${unknown.join(',')}`,
    )
  }
  // Order A100 gets LEGACY-A100 as its transaction, refund and outgoing number. The new record
  // makes NOT EXISTS false, so a second run does not add another.
  const written = change(
    db,
    `INSERT OR IGNORE INTO payment_transactions
        (transaction_no, order_no, pay_method, trade_type, amount, refund_amount, refund_no,
          refund_time, status, out_trade_no, extra_data, created_at)
      SELECT 'LEGACY-' || order_no, order_no, pay_method, 'refund', final_amount, refunded_amount,
        'LEGACY-' || order_no, COALESCE(refund_time, pay_time, order_time), 'success',
        'LEGACY-' || order_no, '{"source":"legacy_backfill"}', CURRENT_TIMESTAMP
      FROM orders WHERE ${refundedWithoutRecord} AND pay_method IS NOT NULL`,
  )
  log(`✓ 已补写 ${written} 条退款流水`)
}
