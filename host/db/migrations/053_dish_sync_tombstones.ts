/*
 * Creates sync_tombstones with an index on type and status, then the tombstone trigger that files
 * dishes under the type dish. A tombstone needs a local id, while server_id may be NULL.
 */
import type { Connection } from '@/host/db/connection'
import { createTombstoneTrigger } from './sync'

export function up(db: Connection): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS sync_tombstones (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      data_type TEXT NOT NULL,
      server_id TEXT,
      local_id INTEGER NOT NULL,
      sync_status TEXT NOT NULL DEFAULT 'pending',
      deleted_at DATETIME DEFAULT (datetime('now', 'localtime')),
      created_at DATETIME DEFAULT (datetime('now', 'localtime'))
    );
    CREATE INDEX IF NOT EXISTS idx_tombstones_type_status
      ON sync_tombstones (data_type, sync_status);
  `)
  createTombstoneTrigger(db, 'dishes', 'dish')
}
