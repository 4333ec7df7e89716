/*
 * Gives member_transactions an update time taken from created_at, creates the dirty triggers and
 * queues rows for upload.
 */
import type { Connection } from '@/host/db/connection'
import { addColumns, change, logOf } from './helpers'
import { createDirtyTriggers } from './sync'

const log = logOf('043')

export function up(db: Connection): void {
  addColumns(db, log, 'member_transactions', { updated_at: 'TEXT' })
  change(db, 'UPDATE member_transactions SET updated_at = created_at WHERE updated_at IS NULL')
  createDirtyTriggers(db, 'member_transactions', { stamped: true })
  // Just the rows that have a server id and are already marked as modified stay untouched.
  const queued = change(
    db,
    `UPDATE member_transactions SET local_modified = 1, sync_status = 'pending'
      WHERE server_id IS NULL OR local_modified = 0`,
  )
  log(`✓ ${queued} 条会员流水等待上传`)
}
