/*
 * Creates the table of planned exports and the history of their runs, linked by task_id, with
 * indexes for both. Existing tables and rows are kept.
 */
import type { Connection } from '@/host/db/connection'
import { logOf } from './helpers'

const log = logOf('017')

export function up(db: Connection): void {
  // A plan given only a name and a data type is enabled and stands for a daily Excel export of
  // yesterday at 08:00. With foreign keys enforced, deleting a plan clears task_id in its history
  // but keeps the rows, which carry their own task_name, data_type and format. The created_at
  // defaults are in local time.
  db.exec(`
    CREATE TABLE IF NOT EXISTS scheduled_exports (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL,
      data_type TEXT NOT NULL,
      format TEXT NOT NULL DEFAULT 'excel',
      time_range TEXT NOT NULL DEFAULT 'yesterday',
      schedule_type TEXT NOT NULL DEFAULT 'daily',
      schedule_day INTEGER,
      schedule_time TEXT NOT NULL DEFAULT '08:00',
      save_path TEXT,
      enabled INTEGER NOT NULL DEFAULT 1,
      last_run TEXT,
      created_at TEXT DEFAULT (datetime('now', 'localtime')),
      updated_at TEXT DEFAULT (datetime('now', 'localtime'))
    );

    CREATE TABLE IF NOT EXISTS export_history (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      task_id INTEGER REFERENCES scheduled_exports (id) ON DELETE SET NULL,
      task_name TEXT,
      data_type TEXT NOT NULL,
      format TEXT NOT NULL,
      file_name TEXT NOT NULL,
      file_path TEXT,
      record_count INTEGER DEFAULT 0,
      status TEXT NOT NULL DEFAULT 'success',
      error_message TEXT,
      created_at TEXT DEFAULT (datetime('now', 'localtime'))
    );

    CREATE INDEX IF NOT EXISTS idx_scheduled_exports_enabled ON scheduled_exports (enabled);
    CREATE INDEX IF NOT EXISTS idx_scheduled_exports_schedule_type ON scheduled_exports (schedule_type);
    CREATE INDEX IF NOT EXISTS idx_export_history_task_id ON export_history (task_id);
    CREATE INDEX IF NOT EXISTS idx_export_history_created_at ON export_history (created_at);
  `)
  log('定时导出表创建成功')
}
