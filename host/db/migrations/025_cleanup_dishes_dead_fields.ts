/*
 * Drops three columns of dishes, one table and a list of indexes. Each part is dropped only where
 * it exists, so a database without them goes through unchanged.
 */
import type { Connection } from '@/host/db/connection'
import { columnsOf } from './helpers'

/** Removes what only databases of older versions have and nothing reads. */
export function up(db: Connection): void {
  const present = columnsOf(db, 'dishes')
  for (const column of ['specs', 'discount', 'printer_id']) {
    // DROP COLUMN has no IF EXISTS in SQLite, hence the look at the column list.
    if (present.includes(column)) db.exec(`ALTER TABLE dishes DROP COLUMN ${column}`)
  }
  db.exec(`
    DROP INDEX IF EXISTS idx_dish_spec_dish_id;
    DROP TABLE IF EXISTS dish_specifications;
    DROP INDEX IF EXISTS idx_dish_spec_groups_dish_id;
    DROP INDEX IF EXISTS idx_dish_spec_items_group_id;
    DROP INDEX IF EXISTS idx_dishes_category_id;
    DROP INDEX IF EXISTS idx_orders_status;
    DROP INDEX IF EXISTS idx_order_items_order_id;
    DROP INDEX IF EXISTS idx_order_items_dish_id;
    DROP INDEX IF EXISTS idx_refunds_time;
    DROP INDEX IF EXISTS idx_additions_time;
  `)
}
