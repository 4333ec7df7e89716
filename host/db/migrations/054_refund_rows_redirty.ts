/*
 * Marks synced refund records for upload again, leaving out numbers that begin with LEGACY-, as
 * 046 writes them.
 */
import type { Connection } from '@/host/db/connection'
import { change, hasTable, logOf } from './helpers'

const log = logOf('054')

export function up(db: Connection): void {
  if (!hasTable(db, 'payment_transactions')) {
    log('payment_transactions 表不存在，跳过')
    return
  }
  // NOT LIKE on NULL is not true, so records without a number need their own test.
  const queued = change(
    db,
    `UPDATE payment_transactions SET local_modified = 1, sync_status = 'pending'
      WHERE trade_type = 'refund' AND local_modified = 0
        AND (out_trade_no IS NULL OR out_trade_no NOT LIKE 'LEGACY-%')`,
  )
  log(`✓ ${queued} 条退款流水等待重新上传`)
}
