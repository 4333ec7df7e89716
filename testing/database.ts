import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { GuardedStatement, QueryRows, SqlParams } from '@/common/sql'
import { close, init } from '@/host/db'
import { openConnection, type Connection } from '@/host/db/connection'
import { runMigrationsOn } from '@/host/db/migrations'
import { ensureTillNotes } from '@/host/db/tillNotes'
import { runGuarded } from '@/host/db/transaction'

process.env.MENSARO_ADMIN_PASSWORD ??= 'admin-for-tests'

let migrated: Buffer | undefined

function migratedBytes(): Buffer {
  if (!migrated) {
    const db = openConnection(':memory:')
    const { log } = console
    console.log = () => {}
    try {
      runMigrationsOn(db)
      ensureTillNotes(db)
    } finally {
      console.log = log
    }
    migrated = db.serialize()
    db.close()
  }
  return migrated
}

/** A new store's database in memory, with its whole schema and default rows. */
export const migratedDatabase = (): Connection => openConnection(Buffer.from(migratedBytes()))

/** Runs a list the way `db:transaction` does. */
export const runStatements = (db: Connection, statements: GuardedStatement[]): void =>
  runGuarded(db, statements)

/** The pages' `dbQuery` over a test's database. */
export const queryRowsOf =
  (db: Connection): QueryRows =>
  async <Row>(sql: string, params: SqlParams = []) => {
    try {
      return { success: true, data: db.prepare(sql).all<Row>(...params) }
    } catch (error) {
      return { success: false, error: String(error) }
    }
  }

function newStore(): string {
  const dataDir = mkdtempSync(join(tmpdir(), 'mensaro-test-'))
  mkdirSync(join(dataDir, 'database'))
  writeFileSync(join(dataDir, 'database', 'mensaro.db'), migratedBytes())
  return dataDir
}

/**
 * A new store in a temporary data folder, opened as the host's own database, for tests of code
 * that works on `getDb()`. `remove` closes it and deletes the folder.
 */
export function openTestStore(dataDir = newStore()) {
  const before = process.env.MENSARO_DATA_DIR
  process.env.MENSARO_DATA_DIR = dataDir
  const db = init()
  return {
    db,
    dataDir,
    remove() {
      close()
      if (before === undefined) delete process.env.MENSARO_DATA_DIR
      else process.env.MENSARO_DATA_DIR = before
      rmSync(dataDir, { recursive: true, force: true })
    },
  }
}
