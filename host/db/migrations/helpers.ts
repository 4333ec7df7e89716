import type { SqlValue } from '@/common/sql'
import type { Connection } from '@/host/db/connection'

export type Log = (message: string, ...details: unknown[]) => void

export const logOf =
  (number: string): Log =>
  (message, ...details) =>
    console.log(`[Migration ${number}] ${message}`, ...details)

/** Names a failure in the log before it goes on to the runner. */
export function reported(log: Log, message: string, work: () => void): void {
  try {
    work()
  } catch (error) {
    log(message, error)
    throw error
  }
}

/** Runs `work` in a savepoint; a failure undoes only this piece and is logged. */
export function attempt(db: Connection, log: Log, message: string, work: () => void): void {
  try {
    db.transaction(work)
  } catch (error) {
    // A full disk ends the whole transaction, and going on would commit half a migration.
    if (!db.inTransaction) throw error
    log(message, error)
  }
}

export const hasTable = (db: Connection, table: string): boolean =>
  db.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?").get(table) != null

export const columnsOf = (db: Connection, table: string): string[] =>
  db
    .prepare('SELECT name FROM pragma_table_info(?)')
    .all<{ name: string }>(table)
    .map(({ name }) => name)

/** Adds the columns that the table lacks, in their order, and answers which these were. */
export function addColumns(
  db: Connection,
  log: Log,
  table: string,
  columns: Record<string, string>,
): string[] {
  const present = columnsOf(db, table)
  const added: string[] = []
  for (const [column, definition] of Object.entries(columns)) {
    if (present.includes(column)) {
      log(`${table}.${column} 已存在，跳过`)
      continue
    }
    db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${definition}`)
    added.push(column)
    log(`✓ ${table}.${column} 已添加`)
  }
  return added
}

/** Runs a statement and answers how many rows it changed. */
export const change = (db: Connection, sql: string, ...params: SqlValue[]): number =>
  db.prepare(sql).run(...params).changes

export type SettingRow = readonly [key: string, value: string, type: string, description: string]

/** Adds a settings row unless its key exists, and answers whether it did. */
export const addSetting = (
  db: Connection,
  row: SettingRow,
  updatedAt: 'CURRENT_TIMESTAMP' | "datetime('now', 'localtime')" = 'CURRENT_TIMESTAMP',
): boolean =>
  change(
    db,
    `INSERT OR IGNORE INTO settings (key, value, type, description, updated_at)
      VALUES (?, ?, ?, ?, ${updatedAt})`,
    ...row,
  ) > 0
