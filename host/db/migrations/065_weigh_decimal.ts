import type { Connection } from '@/host/db/connection'
import { addColumns, change, logOf } from './helpers'

const log = logOf('065')

/** Must never run twice: a line that took exactly 1 from stock would count as its whole quantity. */
export function up(db: Connection): void {
  addColumns(db, log, 'dishes', { is_weight: 'INTEGER NOT NULL DEFAULT 0' })
  addColumns(db, log, 'order_items', { stock_restored: 'REAL NOT NULL DEFAULT 0' })
  const upgraded = change(
    db,
    `UPDATE order_items
      SET stock_deducted = quantity,
        local_modified = CASE local_modified WHEN 0 THEN -1 ELSE local_modified END
      WHERE stock_deducted = 1`,
  )
  log(`✓ 已将 ${upgraded} 条扣减标记改为数量`)
}
