import type Database from 'better-sqlite3'
import type { Id } from '@/common/id'
import type { SqlValue } from '@/common/sql'
import { protectCloudConfig } from '@/host/utils/cloudSecrets'
import { openSqlite } from '@/shell/sqlite'

export type Row = Record<string, SqlValue>

export interface RunResult {
  /** Rows that the statement itself changed, without those of triggers and foreign keys. */
  changes: number
  /** The row id of the connection's most recent insert. */
  lastInsertRowid: Id
}

export interface Statement {
  all<T = Row>(...params: SqlValue[]): T[]
  get<T = Row>(...params: SqlValue[]): T | undefined
  run(...params: SqlValue[]): RunResult
}

export interface Connection {
  /** The path of the database file. */
  readonly name: string
  readonly open: boolean
  readonly inTransaction: boolean
  prepare(sql: string): Statement
  /** Runs a script of several statements. */
  exec(sql: string): void
  /** Runs `work` at once in one transaction, or in a savepoint inside a running one. */
  transaction<T>(work: () => T): T
  /** The first value that the pragma answers. */
  pragma(source: string): SqlValue | undefined
  /** The whole database as the bytes of its file. */
  serialize(): Buffer
  close(): void
}

/** Whether it failed because the file is damaged, and not for want of room or rights. */
export const isDamage = (error: unknown): boolean =>
  /^SQLITE_(CORRUPT|NOTADB)/.test((error as NodeJS.ErrnoException).code ?? '')

/** Preparing a write with its sync triggers takes four times as long as running it. */
const KEPT_STATEMENTS = 300

type Bound = SqlValue | bigint

/** A plain 5 would otherwise be stored as a real, which text columns keep as "5.0". */
const bind = (value: SqlValue): Bound => (Number.isSafeInteger(value) ? BigInt(value!) : value)

function release(value: bigint): Id {
  const number = Number(value)
  return Number.isSafeInteger(number) ? number : String(value)
}

function prepare(database: Database.Database, sql: string): Statement {
  const statement = database.prepare<Bound[], Bound[]>(sql).safeIntegers(true)
  if (!statement.reader) {
    const run = (...params: SqlValue[]): RunResult => {
      const { changes, lastInsertRowid } = statement.run(...params.map(bind))
      return { changes, lastInsertRowid: release(lastInsertRowid as bigint) }
    }
    return {
      run,
      all(...params) {
        run(...params)
        return []
      },
      get(...params) {
        run(...params)
        return undefined
      },
    }
  }

  statement.raw(true)
  let names: string[] | undefined
  // Rows built here are plain fast objects; those of the binding are slower to read and to send.
  const toRow = (values: Bound[]): Row => {
    if (names?.length !== values.length) names = statement.columns().map(({ name }) => name)
    const row: Row = {}
    for (let i = 0; i < values.length; i++) {
      const value = values[i]
      row[names[i]] = typeof value === 'bigint' ? release(value) : value
    }
    return row
  }
  return {
    all: <T>(...params: SqlValue[]) => statement.all(...params.map(bind)).map(toRow) as T[],
    get<T>(...params: SqlValue[]) {
      const values = statement.get(...params.map(bind))
      return values && (toRow(values) as T)
    },
    run(...params) {
      const counters = database
        .prepare<[], bigint[]>('SELECT total_changes(), changes(), last_insert_rowid()')
        .safeIntegers(true)
        .raw(true)
      const [before] = counters.get()!
      statement.all(...params.map(bind))
      const [after, changes, lastInsertRowid] = counters.get()!
      return {
        changes: after === before ? 0 : Number(changes),
        lastInsertRowid: release(lastInsertRowid),
      }
    },
  }
}

const traced = (statement: Statement, log: () => void): Statement => ({
  all(...params) {
    log()
    return statement.all(...params)
  },
  get(...params) {
    log()
    return statement.get(...params)
  },
  run(...params) {
    log()
    return statement.run(...params)
  },
})

/**
 * Opens a database file, or one held in memory from the bytes of a file. With `trace`, the text
 * of every statement is told as it runs, without the bound values.
 */
export function openConnection(
  source: string | Buffer,
  { trace }: { trace?: (sql: string) => void } = {},
): Connection {
  const database = openSqlite(source)
  try {
    database.pragma('journal_mode = WAL')
    database.pragma('foreign_keys = ON')
    // The binding's default for WAL files could lose the last paid sales in a power cut.
    database.pragma('synchronous = FULL')
    database.function('protect_cloud_config', protectCloudConfig)
  } catch (error) {
    database.close()
    throw error
  }
  const inTransaction = database.transaction((work: () => unknown) => work())

  const statements = new Map<string, Statement>()
  const prepared = (sql: string): Statement => {
    let statement = statements.get(sql)
    if (!statement) {
      statement = prepare(database, sql)
      if (trace) statement = traced(statement, () => trace(sql))
      if (statements.size >= KEPT_STATEMENTS) statements.delete(statements.keys().next().value!)
      statements.set(sql, statement)
    }
    return statement
  }

  return {
    name: database.name,
    get open() {
      return database.open
    },
    get inTransaction() {
      return database.inTransaction
    },
    prepare: prepared,
    exec(sql) {
      trace?.(sql)
      statements.clear()
      database.exec(sql)
    },
    // Taking the write lock first lets a second process wait for it instead of failing half-way.
    transaction: <T>(work: () => T) => inTransaction.immediate(work) as T,
    pragma(source) {
      trace?.(`PRAGMA ${source}`)
      return database.pragma(source, { simple: true }) as SqlValue | undefined
    },
    serialize: () => database.serialize(),
    close() {
      database.close()
    },
  }
}
