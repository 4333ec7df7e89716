import type { Connection } from '@/host/db/connection'
import { addColumns, change, logOf } from './helpers'

const log = logOf('064')

/** Must never run twice: from 065 on the column holds a quantity and no longer a mark. */
export function up(db: Connection): void {
  addColumns(db, log, 'order_items', { stock_deducted: 'INTEGER NOT NULL DEFAULT 0' })
  // With -1 a clean line stays clean; old sales must not all be uploaded again. IN sorts the trail
  // once, where EXISTS would go through all sales of the dish for every line.
  const marked = change(
    db,
    `UPDATE order_items
      SET stock_deducted = 1,
        local_modified = CASE local_modified WHEN 0 THEN -1 ELSE local_modified END
      WHERE stock_deducted = 0 AND (dish_id, '销售-订单' || order_no) IN (
        SELECT dish_id, reason FROM stock_adjustments WHERE adjust_type = 'sale')`,
  )
  log(`✓ 已标记 ${marked} 条扣减过库存的订单明细`)
}
