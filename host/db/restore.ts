import { existsSync, renameSync } from 'node:fs'
import { chmod, copyFile, open, rm } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'
import { close, get, getDb, getDbPath } from '.'
import { openConnection, type Connection } from './connection'
import { loadDump } from './dump'
import { runMigrationsOn } from './migrations'
import { copyDatabase, isSound } from './snapshot'

/*
 * The database that takes the store's place is built beside it, as a draft, and renamed over it
 * when it is complete: a crash, a power cut or a full disk leaves the old store or the new one.
 */

const draft = () => `${getDbPath()}.new`

const allowWriting = (db: Connection) => db.pragma('query_only = OFF')

/** Copies the store aside. It takes no more sales from here on: the copy would not have them. */
export async function makeSafetyCopy(path: string): Promise<void> {
  if (get<{ query_only: number }>('PRAGMA query_only')!.query_only)
    throw new Error('正在恢复其他备份')
  const db = getDb()
  db.pragma('query_only = ON')
  try {
    await copyDatabase(db.name, path)
    // The copy of a damaged store is damaged too, and such a store needs its restore most.
    if (!(await isSound(path)) && (await isSound(db.name))) throw new Error('备份完整性校验失败')
  } catch (error) {
    allowWriting(db)
    throw error
  }
}

/** Closes the store's database until the next start, with all that it holds in its one file. */
export async function closeStore(): Promise<void> {
  const db = getDb()
  try {
    // Refused while another program has the file open, whose writes would go into the new store.
    if (existsSync(getDbPath())) db.pragma('journal_mode = DELETE')
  } catch (error) {
    allowWriting(db)
    throw error
  }
  close()
  for (const companion of ['-wal', '-shm']) await rm(getDbPath() + companion, { force: true })
  // Virus scanners hold a file for a moment after it was closed.
  await delay(500)
}

export async function removeDraft(): Promise<void> {
  for (const ending of ['', '-journal', '-wal', '-shm']) await rm(draft() + ending, { force: true })
}

function upgrade(db: Connection): void {
  if (!db.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table'").get())
    throw new Error('备份中没有数据')
  runMigrationsOn(db)
}

export async function copyToDraft(snapshot: string): Promise<void> {
  await removeDraft()
  await copyFile(snapshot, draft())
  // The copy of a write-protected file is write-protected.
  await chmod(draft(), 0o644)
}

export async function checkDraft(): Promise<void> {
  if (!(await isSound(draft()))) throw new Error('完整性校验未通过')
}

/** A database that cannot be brought up to date would keep the application from starting. */
export function upgradeDraft(): void {
  const db = openConnection(draft())
  try {
    upgrade(db)
  } finally {
    db.close()
  }
}

export async function loadIntoDraft(dump: string): Promise<void> {
  await removeDraft()
  const db = openConnection(draft())
  try {
    db.pragma('journal_mode = DELETE')
    db.pragma('foreign_keys = OFF')
    await loadDump(db, dump)
    db.pragma('foreign_keys = OFF')
    upgrade(db)
  } finally {
    db.close()
  }
}

export async function installDraft(): Promise<void> {
  const file = await open(draft(), 'r+')
  try {
    await file.sync()
  } finally {
    await file.close()
  }
  // Whoever opened the closed store meanwhile would mix its log with the new file.
  if (existsSync(`${getDbPath()}-wal`)) throw new Error('数据库正被其他程序使用')
  renameSync(draft(), getDbPath())
}
