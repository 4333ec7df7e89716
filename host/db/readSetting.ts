import type { Connection } from './connection'

/** Undefined without its row, null for a row without a value. */
export const readSetting = (db: Connection, key: string): string | null | undefined =>
  db.prepare('SELECT value FROM settings WHERE key = ?').get<{ value: string | null }>(key)?.value
