import { createReadStream } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import Database from 'better-sqlite3'
import { writeWhole } from '@/host/utils/writeWhole'
import type { Connection } from './connection'

type Stored = null | bigint | number | string | Buffer
type StoredRow = Record<string, Stored>

/** What a dump leaves empty, by table: it is plain text that may be handed on. */
export const SENSITIVE_EXPORT_RULES: Record<string, (row: StoredRow) => StoredRow> = {
  sync_config: (row) => (row.key === 'secretKey' ? { ...row, value: '' } : row),
  settings: (row) =>
    row.key === 'sync_secret_key' || row.key === 'sync_token' ? { ...row, value: '' } : row,
  payment_gateway_config: (row) => ({ ...row, api_secret: '' }),
}

const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`

function literal(value: Stored): string {
  if (value === null) return 'NULL'
  if (typeof value === 'bigint') return String(value)
  if (typeof value === 'number') {
    if (!Number.isFinite(value)) return value > 0 ? '9e999' : '-9e999'
    return Number.isInteger(value) && Math.abs(value) < 1e21 ? `${value}.0` : String(value)
  }
  if (typeof value !== 'string') return `X'${value.toString('hex')}'`
  // A script ends at its first NUL character.
  if (value.includes('\0')) return `CAST(X'${Buffer.from(value).toString('hex')}' AS TEXT)`
  return `'${value.replaceAll("'", "''")}'`
}

function* linesOf(db: Database.Database, header: string[]): Generator<string> {
  const catalogue = (type: string) =>
    db
      .prepare<[string], { name: string; sql: string }>(
        `SELECT name, sql FROM sqlite_master
          WHERE type = ? AND sql IS NOT NULL AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\'`,
      )
      .all(type)

  yield* header.map((line) => `-- ${line}`)
  yield* ['', 'PRAGMA foreign_keys = OFF;', 'BEGIN TRANSACTION;', '']
  for (const { name, sql } of catalogue('table')) {
    const table = quoted(name)
    yield* [`-- 表: ${name}`, `DROP TABLE IF EXISTS ${table};`, `${sql};`, '']
    const rows = db.prepare<[], Stored[]>(`SELECT * FROM ${table}`).raw()
    const columns = rows.columns().map((column) => column.name)
    const insert = `INSERT INTO ${table} (${columns.map(quoted).join(', ')}) VALUES (`
    const blank = SENSITIVE_EXPORT_RULES[name]
    let empty = true
    for (const stored of rows.iterate()) {
      const values = blank
        ? Object.values(blank(Object.fromEntries(columns.map((column, i) => [column, stored[i]]))))
        : stored
      yield `${insert}${values.map(literal).join(', ')});`
      empty = false
    }
    if (!empty) yield ''
  }
  for (const [type, title] of [
    ['index', '-- 索引'],
    ['trigger', '-- 触发器'],
  ]) {
    const entries = catalogue(type)
    if (entries.length) yield* [title, ...entries.map(({ sql }) => `${sql};`), '']
  }
  yield* ['COMMIT;', 'PRAGMA foreign_keys = ON;']
}

const PIECE = 2 ** 18

function* inPieces(lines: Iterable<string>): Generator<string> {
  let piece = ''
  let separator = ''
  for (const line of lines) {
    piece += separator + line
    separator = '\n'
    if (piece.length < PIECE) continue
    yield piece
    piece = ''
  }
  yield piece
}

/**
 * Writes a database as one SQL script. Requests are served between the pieces; the script still
 * shows a single moment, because a connection of its own reads it in one transaction.
 */
export async function writeDump(file: string, dump: string, header: string[]): Promise<void> {
  const db = new Database(file, { readonly: true })
  try {
    db.defaultSafeIntegers().exec('BEGIN')
    const script = inPieces(linesOf(db, header))
    await writeWhole(dump, (unfinished) => writeFile(unfinished, script, { flush: true }))
  } finally {
    db.close()
  }
}

// Each comment in one way only, or a failing match would try them all, and end one inside a text.
const comment = String.raw`--[^\n]*\n|/\*[^*]*\*+(?:[^*/][^*]*\*+)*/`
const quotation = String.raw`'[^']*'|"[^"]*"|\`[^\`]*\`|\[[^\]]*\]`
const toSemicolon = new RegExp(
  String.raw`(?:[^;'"\`[/-]|${quotation}|${comment}|-(?!-)|/(?!\*))*;`,
  'y',
)
const triggerStart = new RegExp(
  String.raw`^(?:\s|${comment})*CREATE\s+(?:TEMP\s+|TEMPORARY\s+)?TRIGGER\s`,
  'i',
)
const triggerEnd = new RegExp(String.raw`^(?:\s|${comment})*END\s*;`, 'i')
const reachesBeyond = new RegExp(String.raw`^(?:\s|${comment})*(?:ATTACH|VACUUM)\b`, 'i')

/**
 * Where the last complete statement ends; texts, comments and triggers hold semicolons too. Raises
 * at one that could write other files.
 */
function endOfStatements(sql: string): number {
  let end = 0
  let inTrigger = false
  toSemicolon.lastIndex = 0
  for (let part; (part = toSemicolon.exec(sql)?.[0]);) {
    if (reachesBeyond.test(part)) throw new Error('备份文件含有会写入其他文件的语句')
    inTrigger = inTrigger ? !triggerEnd.test(part) : triggerStart.test(part)
    if (!inTrigger) end = toSemicolon.lastIndex
  }
  return end
}

/** Runs an SQL script of any length; one that was cut off raises. */
export async function loadDump(db: Connection, dump: string): Promise<void> {
  let waiting = ''
  for await (const text of createReadStream(dump, { encoding: 'utf8', highWaterMark: 2 ** 22 })) {
    // SQLite would silently skip what follows in the same piece.
    if (text.includes('\0')) throw new Error('备份文件已损坏')
    waiting += text
    const end = endOfStatements(waiting)
    db.exec(waiting.slice(0, end))
    waiting = waiting.slice(end)
  }
  // The last statement may lack its semicolon, and a comment in it its end.
  endOfStatements(`${waiting}\n*/;`)
  db.exec(waiting)
  if (db.inTransaction) throw new Error('备份文件不完整')
}
