import type { Connection } from '@/host/db/connection'
import { addColumns, logOf } from './helpers'

const log = logOf('060')

/** Head office owns the levels, so they have the columns and no triggers. */
export function up(db: Connection): void {
  addColumns(db, log, 'member_levels', {
    server_id: 'INTEGER',
    version: 'INTEGER DEFAULT 1',
    status: 'INTEGER DEFAULT 1',
    updated_at: 'DATETIME',
    local_modified: 'INTEGER DEFAULT 0',
    sync_status: "TEXT DEFAULT 'synced'",
  })
  db.exec('CREATE INDEX IF NOT EXISTS idx_member_levels_server_id ON member_levels (server_id)')
}
