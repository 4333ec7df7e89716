import { existsSync, renameSync } from 'node:fs'
import { chmod, copyFile, open, rm } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'
import { removeWithCompanions, writeWhole } from '@/host/utils/writeWhole'
import { close, getDb, getDbPath, run } from '.'
import { openConnection, type Connection } from './connection'
import { loadDump } from './dump'
import { runMigrationsOn } from './migrations'
import { hasTable } from './migrations/helpers'
import { copyDatabase, isSound, quickCheck } from './snapshot'
import { ensureTillNotes } from './tillNotes'

/*
 * The database that takes the store's place is built beside it, as a draft, and renamed over it
 * when it is complete: a crash, a power cut or a full disk leaves the old store or the new one.
 */

const draft = () => `${getDbPath()}.new`

/** Copies the store aside. It takes no more sales from here on: the copy would not have them. */
export async function makeSafetyCopy(path: string): Promise<void> {
  run('PRAGMA query_only = ON')
  const { name } = getDb()
  await writeWhole(path, async (unfinished) => {
    await copyDatabase(name, unfinished)
    // The copy of a damaged store is damaged too, and such a store needs its restore most.
    if (!(await isSound(unfinished)) && (await isSound(name))) throw new Error('备份完整性校验失败')
  })
}

/** Takes sales again after a restore that came to nothing; false when the store has been closed. */
export function resumeStore(): boolean {
  const db = getDb()
  if (db.open) db.pragma('query_only = OFF')
  return db.open
}

/** Closes the store's database until the next start, with all that it holds in its one file. */
export async function closeStore(): Promise<void> {
  // Refused while another program has the file open, whose writes would go into the new store.
  if (existsSync(getDbPath())) getDb().pragma('journal_mode = DELETE')
  close()
  for (const companion of ['-wal', '-shm']) await rm(getDbPath() + companion, { force: true })
  // Virus scanners hold a file for a moment after it was closed.
  await delay(500)
}

export const removeDraft = (): Promise<void> => removeWithCompanions(draft())

export type BackupFormat = 'db' | 'sql'

/** The migrations would make an empty store of any other program's file. */
const tablesOfEveryStore = [
  'migrations',
  'settings',
  'employees',
  'dishes',
  'members',
  'orders',
  'order_items',
]

async function loadScript(db: Connection, dump: string): Promise<void> {
  db.pragma('foreign_keys = OFF')
  await loadDump(db, dump)
  // The dump's last line has switched them on.
  db.pragma('foreign_keys = OFF')
}

function openDraft(): Connection {
  const db = openConnection(draft())
  // A write-ahead log goes into the file at the closing, which keeps a full disk to itself.
  db.pragma('journal_mode = DELETE')
  return db
}

/** Makes the draft a store that starts: filled, up to date and sound. */
export async function buildDraft(backup: string, format: BackupFormat): Promise<void> {
  await removeDraft()
  if (format === 'db') {
    await copyFile(backup, draft())
    // The copy of a write-protected file is write-protected.
    await chmod(draft(), 0o644)
  }
  const db = openDraft()
  try {
    if (format === 'sql') await loadScript(db, backup)
    if (!tablesOfEveryStore.every((table) => hasTable(db, table)))
      throw new Error('所选文件不是本系统的备份')
    runMigrationsOn(db)
    ensureTillNotes(db)
  } finally {
    db.close()
  }
  const answer = await quickCheck(draft()).catch((error) =>
    console.error('恢复后完整性校验异常:', error),
  )
  if (answer !== 'ok')
    throw Object.assign(new Error('完整性校验未通过'), { code: 'SQLITE_CORRUPT' })
}

/** Has the complete draft take over what only the store knows whose place it takes. */
export async function adjustDraft(adjust: (draft: Connection) => void): Promise<void> {
  const db = openDraft()
  try {
    db.transaction(() => adjust(db))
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
