/*
 * Creates a table that ties each url to one local path, neither of them occurring twice.
 */
import type { Connection } from '@/host/db/connection'

export function up(db: Connection): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS cloud_image_map (
      url TEXT PRIMARY KEY,
      local_path TEXT UNIQUE NOT NULL,
      source_table TEXT NOT NULL,
      fail_count INTEGER DEFAULT 0,
      downloaded_at TEXT
    )
  `)
}
