/*
 * Indexes order lines and payments by order number and orders by time, for lookups without a full
 * scan.
 */
import type { Connection } from '@/host/db/connection'

export function up(db: Connection): void {
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_order_items_order_no ON order_items (order_no);
    CREATE INDEX IF NOT EXISTS idx_orders_order_time ON orders (order_time);
    CREATE INDEX IF NOT EXISTS idx_payment_transactions_order_no ON payment_transactions (order_no);
  `)
}
