import type { Connection } from '@/host/db/connection'
import { addColumns, logOf } from './helpers'

/** Of the orders that are held, those that the kitchen knows or a guest waits for were placed. */
export function up(db: Connection): void {
  addColumns(db, logOf('069'), 'orders', { was_placed: 'INTEGER NOT NULL DEFAULT 0' })
  // The column stays on this till, and so does the change.
  db.exec(`
    UPDATE orders SET was_placed = 1,
      local_modified = CASE local_modified WHEN 0 THEN -1 ELSE local_modified END
    WHERE status = 'pending' AND was_placed = 0 AND (customer_no <> '' OR EXISTS (
      SELECT 1 FROM order_items i WHERE i.order_no = orders.order_no
        AND (kitchen_printed = 1 OR serving_status IN (1, 'served') OR EXISTS (
          SELECT 1 FROM unfinished_work WHERE kind = 'kitchen_dish' AND key = CAST(i.id AS TEXT)))))
  `)
}
