import { existsSync, mkdirSync, renameSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { messageOf } from '@/common/error'
import type { GuardedStatement, SqlParams } from '@/common/sql'
import { writeWhole } from '@/host/utils/writeWhole'
import { userDataDir } from '@/shell/paths'
import { isDamage, openConnection, type Connection, type Row, type RunResult } from './connection'
import { writeDump } from './dump'
import { initialAdminPassword } from './initialPasswords'
import { runMigrationsOn } from './migrations'
import { hasTable } from './migrations/helpers'
import { copyDatabase, quickCheck } from './snapshot'
import { ensureSpeedIndexes } from './speedIndexes'
import { ensureTillNotes } from './tillNotes'
import { runGuarded } from './transaction'

export { runMigrationsOn }

let db: Connection | undefined

export function getDbPath(): string {
  const folder = join(userDataDir(), 'database')
  mkdirSync(folder, { recursive: true })
  return join(folder, 'mensaro.db')
}

function opened(): Connection {
  if (!db) throw new Error('数据库未初始化')
  if (!db.open) throw new Error('数据库已关闭，请重启应用')
  return db
}

/** The store's one connection; there is none before `init`, and a closed one after `close`. */
export const getDb = (): Connection => db!

let wasCutOff = false

/** Whether the run before this one broke off: a store that is closed in order leaves no log behind. */
export const isAfterCut = (): boolean => wasCutOff

/** Opens the store's database and brings its schema up to date; runs once per process. */
export function init(): Connection {
  try {
    const path = getDbPath()
    wasCutOff = existsSync(`${path}-wal`)
    const trace =
      process.env.DB_VERBOSE === 'true'
        ? (sql: string) => console.log(`[DB-SQL] ${sql}`)
        : undefined
    db = openConnection(path, { trace })
    const isNew = !hasTable(db, 'employees')
    // A box shows it now, because the first migration holds the database's lock.
    if (isNew) initialAdminPassword()
    runMigrationsOn(db)
    ensureTillNotes(db)
    ensureSpeedIndexes(db)
    // The file's size is shown as the store's, so a new one must not lie all in the write-ahead log.
    if (isNew) db.pragma('wal_checkpoint(PASSIVE)')
    console.log(`[DB] 数据库初始化完成: ${path}`)
    return db
  } catch (error) {
    console.error('[DB] 数据库初始化失败:', messageOf(error))
    console.error(error instanceof Error ? error.stack : error)
    // Windows renames no folder with an open file, and the user is asked to put this one aside. After
    // other failures the log stays: it tells the next start that a run broke off.
    if (isDamage(error)) db?.close()
    throw error
  }
}

function logged<T>(label: string, work: () => T): T {
  try {
    return work()
  } catch (error) {
    console.error(label, error)
    throw error
  }
}

export const query = <T = Row>(sql: string, params: SqlParams = []): T[] =>
  logged('查询失败:', () =>
    opened()
      .prepare(sql)
      .all<T>(...params),
  )

export const get = <T = Row>(sql: string, params: SqlParams = []): T | undefined =>
  logged('查询失败:', () =>
    opened()
      .prepare(sql)
      .get<T>(...params),
  )

export const run = (sql: string, params: SqlParams = []): RunResult =>
  logged('执行失败:', () =>
    opened()
      .prepare(sql)
      .run(...params),
  )

/** Runs the whole list, or nothing of it. */
export const transaction = (statements: GuardedStatement[]): void =>
  runGuarded(opened(), statements)

/** Writes a consistent copy of the running database, which gets its name once it is found sound. */
export async function backup(path: string): Promise<string> {
  try {
    const { name } = opened()
    await writeWhole(path, async (unfinished) => {
      await copyDatabase(name, unfinished)
      const answer = await quickCheck(unfinished).catch(messageOf)
      if (answer === 'ok') return
      // It may be all that can be read of a dying disk. The next one takes its place, so that a
      // store that fails every night does not fill the disk.
      renameSync(unfinished, join(dirname(path), '校验未通过的备份.damaged'))
      throw new Error(`备份完整性校验失败: ${answer}`)
    })
    return path
  } catch (error) {
    console.error('备份失败:', error)
    throw error
  }
}

/** Writes the running database as an SQL script. */
export const dump = async (path: string, header: string[]): Promise<void> =>
  writeDump(opened().name, path, header)

export function close(): void {
  if (!db) return
  db.close()
  console.log('数据库连接已关闭')
}
