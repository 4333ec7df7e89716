import type { Connection } from './connection'
import { columnsOf } from './migrations/helpers'

/**
 * What the till notes for itself beside the books. The migrations leave it out: their names are the
 * same in every store and backup. A store that lacks one of these gets it at its next start.
 */
export function ensureTillNotes(db: Connection): void {
  db.transaction(() => {
    db.exec(`
      CREATE TABLE IF NOT EXISTS unfinished_work (
        kind TEXT NOT NULL,
        key TEXT NOT NULL,
        note TEXT,
        begun_at TEXT NOT NULL,
        PRIMARY KEY (kind, key)
      )
    `)
    // Lines that earlier versions sold stay without one.
    if (!columnsOf(db, 'order_items').includes('paid_amount'))
      db.exec('ALTER TABLE order_items ADD COLUMN paid_amount DECIMAL(10,2)')
    if (!columnsOf(db, 'orders').includes('was_placed')) addWasPlaced(db)
    // Stores of the earlier schema line may lack it, and no printer can be saved there.
    if (!columnsOf(db, 'printers').includes('device_name'))
      db.exec('ALTER TABLE printers ADD COLUMN device_name VARCHAR(255)')
  })
}

/** Of the orders that are held, those that the kitchen knows or a guest waits for were placed. */
function addWasPlaced(db: Connection): void {
  // The column stays on this till, and so does the change.
  db.exec(`
    ALTER TABLE orders ADD COLUMN was_placed INTEGER NOT NULL DEFAULT 0;
    UPDATE orders SET was_placed = 1,
      local_modified = CASE local_modified WHEN 0 THEN -1 ELSE local_modified END
    WHERE status = 'pending' AND (customer_no <> '' OR EXISTS (
      SELECT 1 FROM order_items i WHERE i.order_no = orders.order_no
        AND (kitchen_printed = 1 OR serving_status IN (1, 'served') OR EXISTS (
          SELECT 1 FROM unfinished_work WHERE kind = 'kitchen_dish' AND key = CAST(i.id AS TEXT)))))
  `)
}
