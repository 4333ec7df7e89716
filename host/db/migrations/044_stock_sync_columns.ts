/*
 * Takes three stock tables through the same steps: add the sync columns, fill updated_at, create
 * the triggers and mark the rows for upload.
 */
import type { Connection } from '@/host/db/connection'
import { addColumns, change, logOf } from './helpers'
import { createStampingTriggers, syncColumns } from './sync'

const log = logOf('044')

/**
 * Each value is SQL put into the UPDATE as it stands; a check item without checked_at gets the
 * current local time.
 */
const timeSources = {
  stock_adjustments: 'created_at',
  stock_checks: 'created_at',
  stock_check_items: "COALESCE(checked_at, datetime('now', 'localtime'))",
}

export function up(db: Connection): void {
  for (const [table, time] of Object.entries(timeSources)) {
    addColumns(db, log, table, { ...syncColumns, updated_at: 'TEXT' })
    change(db, `UPDATE ${table} SET updated_at = ${time} WHERE updated_at IS NULL`)
    createStampingTriggers(db, table)
    change(db, `UPDATE ${table} SET local_modified = 1, sync_status = 'pending'`)
    log(`✓ ${table} 同步字段已就绪`)
  }
}
