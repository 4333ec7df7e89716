/*
 * Creates a table of begun work in which a kind and key occur only once together.
 */
import type { Connection } from '@/host/db/connection'

export function up(db: Connection): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS unfinished_work (
      kind TEXT NOT NULL,
      key TEXT NOT NULL,
      note TEXT,
      begun_at TEXT NOT NULL,
      PRIMARY KEY (kind, key)
    )
  `)
}
