/*
 * Creates the sync_log table, where a row must carry a direction and a status while its message
 * and detail may stay NULL. A table already there is kept.
 */
import type { Connection } from '@/host/db/connection'
import { attempt, logOf } from './helpers'

const log = logOf('020')

export function up(db: Connection): void {
  attempt(db, log, '✗ sync_log 创建失败:', () =>
    db.exec(`
    CREATE TABLE IF NOT EXISTS sync_log (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      direction TEXT NOT NULL,
      status TEXT NOT NULL,
      data_type TEXT,
      count INTEGER DEFAULT 0,
      message TEXT,
      detail TEXT,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    )`),
  )
}
