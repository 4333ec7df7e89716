/*
 * Gives table_reservations the sync columns, fills updated_at and then creates the stamping
 * triggers, so that the triggers added here do not fire on the fill.
 */
import type { Connection } from '@/host/db/connection'
import { addColumns, hasTable, logOf } from './helpers'
import { createStampingTriggers, fillUpdatedAt, syncColumnsWithTime } from './sync'

const log = logOf('028')

export function up(db: Connection): void {
  if (!hasTable(db, 'table_reservations')) {
    log('表 table_reservations 不存在，跳过')
    return
  }
  addColumns(db, log, 'table_reservations', syncColumnsWithTime)
  fillUpdatedAt(db, 'table_reservations')
  createStampingTriggers(db, 'table_reservations')
}
