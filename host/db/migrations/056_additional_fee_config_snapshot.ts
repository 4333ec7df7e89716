/*
 * Adds config_amount to order_additional_fees and allows one row per order number and fee
 * configuration.
 */
import type { Connection } from '@/host/db/connection'
import { addColumns, change, logOf } from './helpers'

const log = logOf('056')

export function up(db: Connection): void {
  addColumns(db, log, 'order_additional_fees', { config_amount: 'DECIMAL(10,2)' })
  // Duplicates must go before the unique index is built. Of rows 4 and 9 for the same pair, 9
  // stays; rows with NULL in either column are kept.
  const deleted = change(
    db,
    `DELETE FROM order_additional_fees
      WHERE order_no IS NOT NULL AND fee_config_id IS NOT NULL AND id NOT IN (
        SELECT MAX(id) FROM order_additional_fees GROUP BY order_no, fee_config_id)`,
  )
  if (deleted > 0) log(`✓ 已删除 ${deleted} 条重复附加费`)
  db.exec(`CREATE UNIQUE INDEX IF NOT EXISTS uk_order_fees_no_config
    ON order_additional_fees (order_no, fee_config_id)`)
  log('✓ 唯一索引 uk_order_fees_no_config 已就绪')
}
