/*
 * Fills missing out_trade_no values from transaction_no and marks synced payment records for
 * upload again, in three updates that are counted apart for the log.
 */
import type { Connection } from '@/host/db/connection'
import { change, hasTable, logOf } from './helpers'

const log = logOf('049')

export function up(db: Connection): void {
  if (!hasTable(db, 'payment_transactions')) {
    log('payment_transactions 表不存在，跳过')
    return
  }
  // The numbers come first, so that every record is pushed with its own.
  const clean = change(
    db,
    `UPDATE payment_transactions
      SET out_trade_no = transaction_no, local_modified = 1, sync_status = 'pending'
      WHERE out_trade_no IS NULL AND local_modified = 0`,
  )
  // Records already waiting for upload need the number but no new mark.
  const changed = change(
    db,
    `UPDATE payment_transactions SET out_trade_no = transaction_no
      WHERE out_trade_no IS NULL AND local_modified = 1`,
  )
  log(`✓ out_trade_no 回填：已同步 ${clean} 条、待上传 ${changed} 条`)
  // Records that had a number from the start are still unmarked at this point.
  const queued = change(
    db,
    `UPDATE payment_transactions SET local_modified = 1, sync_status = 'pending'
      WHERE local_modified = 0`,
  )
  log(`✓ 另有 ${queued} 条流水等待重新上传`)
}
