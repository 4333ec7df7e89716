import type { Id } from '@/common/id'
import type { SqlValue } from '@/common/sql'
import { formatLocalDateTime } from '@/common/time'
import type { Connection, Row } from '@/host/db/connection'

/* How values from head office get into the tables. Names of tables and columns are always ours. */

export const now = (): string => formatLocalDateTime(new Date())

/** A value of a frame as a column holds it. */
export function stored(value: unknown): SqlValue {
  if (typeof value === 'string' || typeof value === 'number') return value
  if (typeof value === 'boolean') return Number(value)
  return value == null ? null : JSON.stringify(value)
}

/** The local id of the row that head office knows by this id. */
export function localIdOf(db: Connection, table: string, cloudId: unknown): Id | null {
  if (cloudId == null) return null
  const sql = `SELECT id FROM ${table} WHERE server_id = ?`
  return db.prepare(sql).get<{ id: Id }>(stored(cloudId))?.id ?? null
}

/** Thousands of rows in a row have the same columns, and composing their statement shows. */
let lastInsert = { table: '', columns: [] as string[], sql: '' }

function insertSql(table: string, columns: string[]): string {
  const last = lastInsert.columns
  const isSame = columns.length === last.length && columns.every((name, i) => name === last[i])
  if (table !== lastInsert.table || !isSame) {
    const sql = `INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => '?')})`
    lastInsert = { table, columns, sql }
  }
  return lastInsert.sql
}

export const insertRow = ({ db, table }: { db: Connection; table: string }, fields: Row): Id =>
  db.prepare(insertSql(table, Object.keys(fields))).run(...Object.values(fields)).lastInsertRowid
