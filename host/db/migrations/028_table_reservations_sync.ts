import type { Connection } from '../connection'
import {
  addColumns,
  change,
  createStampingTriggers,
  hasTable,
  logOf,
  syncColumnsWithTime,
} from './helpers'

const log = logOf('028')

export function up(db: Connection): void {
  if (!hasTable(db, 'table_reservations')) {
    log('表 table_reservations 不存在，跳过')
    return
  }
  addColumns(db, log, 'table_reservations', syncColumnsWithTime)
  change(
    db,
    `UPDATE table_reservations SET updated_at = COALESCE(created_at, datetime('now', 'localtime'))
      WHERE updated_at IS NULL`,
  )
  createStampingTriggers(db, 'table_reservations')
}
