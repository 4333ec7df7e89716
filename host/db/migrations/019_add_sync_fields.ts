/*
 * Gives the tables of firstSyncedTables the columns of syncColumns, then creates a queue table and
 * a key and value table for the exchange. The columns and the two tables go through separate
 * attempt calls, each with its own failure message.
 */
import type { Connection } from '@/host/db/connection'
import { addColumns, attempt, hasTable, logOf } from './helpers'
import { firstSyncedTables, syncColumns } from './sync'

const log = logOf('019')

/** A table that cannot get its columns stays out of the exchange; the store opens all the same. */
export function up(db: Connection): void {
  for (const table of firstSyncedTables) {
    if (!hasTable(db, table)) {
      log(`表 ${table} 不存在，跳过`)
      continue
    }
    for (const [column, definition] of Object.entries(syncColumns)) {
      // One column per call, so that the message names the exact table and column that could not
      // be added.
      attempt(db, log, `✗ ${table}.${column} 添加失败:`, () => {
        addColumns(db, log, table, { [column]: definition })
      })
    }
  }
  attempt(db, log, '✗ sync_pending_queue 创建失败:', () =>
    db.exec(`
    CREATE TABLE IF NOT EXISTS sync_pending_queue (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      data_type TEXT NOT NULL,
      record_id INTEGER,
      operation TEXT NOT NULL,
      payload TEXT,
      retry_count INTEGER DEFAULT 0,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    )`),
  )
  attempt(db, log, '✗ sync_config 创建失败:', () =>
    db.exec(`
    CREATE TABLE IF NOT EXISTS sync_config (
      key TEXT PRIMARY KEY,
      value TEXT,
      updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
    )`),
  )
}
