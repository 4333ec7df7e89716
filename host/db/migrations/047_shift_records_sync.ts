/*
 * Adds the sync columns and stamping triggers to shift_records and queues its rows for upload. The
 * set without a time is enough here, because 045 already added updated_at.
 */
import type { Connection } from '@/host/db/connection'
import { addColumns, change, hasTable, logOf } from './helpers'
import { createStampingTriggers, syncColumns } from './sync'

const log = logOf('047')

export function up(db: Connection): void {
  if (!hasTable(db, 'shift_records')) {
    log('shift_records 表不存在，跳过')
    return
  }
  addColumns(db, log, 'shift_records', syncColumns)
  createStampingTriggers(db, 'shift_records')
  const queued = change(db, "UPDATE shift_records SET local_modified = 1, sync_status = 'pending'")
  log(`✓ ${queued} 条班次等待上传`)
}
