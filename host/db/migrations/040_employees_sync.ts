/*
 * Gives employees the sync columns and triggers, then marks the unmodified accounts as pending so
 * that they wait for upload.
 */
import type { Connection } from '@/host/db/connection'
import { addColumns, change, hasTable, logOf } from './helpers'
import {
  createCleanTriggers,
  createDirtyTriggers,
  fillUpdatedAt,
  syncColumnsWithTime,
} from './sync'

const log = logOf('040')

export function up(db: Connection): void {
  if (!hasTable(db, 'employees')) {
    log('表 employees 不存在，跳过')
    return
  }
  if (addColumns(db, log, 'employees', syncColumnsWithTime).includes('updated_at')) {
    fillUpdatedAt(db, 'employees')
  }
  // The condition holds for an update that leaves local_modified as it was; the marking below
  // turns 0 into 1 and so does not meet it.
  createDirtyTriggers(db, 'employees', {
    stamped: true,
    updateCondition: 'NEW.local_modified = OLD.local_modified',
  })
  createCleanTriggers(db, 'employees')
  const queued = change(
    db,
    "UPDATE employees SET local_modified = 1, sync_status = 'pending' WHERE local_modified = 0",
  )
  log(`✓ ${queued} 个员工账号等待上传`)
}
