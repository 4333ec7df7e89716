/*
 * Adds a return flag and an update time to order_items, and copies order_no from orders into three
 * tables that refer to an order by id.
 */
import type { Connection } from '@/host/db/connection'
import { addColumns, change, logOf } from './helpers'
import { fillUpdatedAt } from './sync'

const log = logOf('027')

export function up(db: Connection): void {
  addColumns(db, log, 'order_items', { is_returned: 'INTEGER DEFAULT 0' })
  if (addColumns(db, log, 'order_items', { updated_at: 'DATETIME' }).length > 0) {
    // Marks every line for upload on purpose, together with its order.
    fillUpdatedAt(db, 'order_items')
  }
  for (const table of ['order_item_refunds', 'order_item_additions', 'order_additional_fees']) {
    // Just a new column is filled; a row whose order_id matches no order keeps NULL.
    if (addColumns(db, log, table, { order_no: 'VARCHAR(64)' }).length === 0) continue
    change(
      db,
      `UPDATE ${table}
        SET order_no = (SELECT order_no FROM orders WHERE orders.id = ${table}.order_id)
        WHERE order_no IS NULL`,
    )
  }
}
