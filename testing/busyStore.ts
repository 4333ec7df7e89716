import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { copyFile, open, rename, writeFile } from 'node:fs/promises'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { getTodayLocalDate } from '@/common/time'
import { openConnection } from '@/host/db/connection'
import { hashPassword } from '@/ui/lib/staff/password'
import { staffPassword } from './browser/staff'
import { fillBusyYears } from './busyYears'
import { migratedDatabase, openTestStore } from './database'

/** Not the temporary folder: every run of the benchmarks has one of its own. */
const shelf = join(homedir(), '.cache', 'mensaro')
const FILLED_WITHIN = 900_000

/** A store serves for the day on which its years end, and for the code that wrote them. */
function storeName(): string {
  const recipe = join(import.meta.dirname, 'busyYears')
  const hash = createHash('sha256').update(String(new Date().getTimezoneOffset()))
  for (const file of readdirSync(recipe)) hash.update(readFileSync(join(recipe, file)))
  return `busy-${getTodayLocalDate()}-${hash.digest('hex').slice(0, 8)}.db`
}

async function fill(file: string): Promise<void> {
  process.stdout.write(`Filling ${file}, about a minute…\n`)
  for (const old of readdirSync(shelf)) {
    if (old.startsWith('busy-') && !old.includes(getTodayLocalDate())) rmSync(join(shelf, old))
  }
  const draft = `${file}.draft`
  await writeFile(draft, migratedDatabase().serialize())
  const db = openConnection(draft)
  fillBusyYears(db, await hashPassword(staffPassword))
  db.close()
  await rename(draft, file)
}

async function filledStore(): Promise<string> {
  const file = join(shelf, storeName())
  if (existsSync(file)) return file
  mkdirSync(shelf, { recursive: true })
  // Other runs wait here for the one that fills; a database's lock ends with its process.
  const lock = new Database(join(shelf, 'filling.lock'), { timeout: FILLED_WITHIN })
  try {
    lock.exec('BEGIN EXCLUSIVE')
    if (!existsSync(file)) await fill(file)
  } finally {
    lock.close()
  }
  return file
}

/**
 * A temporary data folder with a store after three busy years that end today: 300,000 orders with
 * a million lines, 50,000 members, 1,000 dishes; a shift and the orders of 20 of its 100 tables are
 * open. "manager" (all rights) and "cashier1" to "cashier5" sign in with `staffPassword`.
 */
export async function copyBusyStore(): Promise<string> {
  const filled = await filledStore()
  const dataDir = mkdtempSync(join(tmpdir(), 'mensaro-busy-'))
  const copy = join(dataDir, 'database', 'mensaro.db')
  mkdirSync(join(dataDir, 'database'))
  await copyFile(filled, copy)
  // Otherwise some measured write would wait until the whole copy has reached the disk.
  const written = await open(copy, 'r+')
  await written.sync().finally(() => written.close())
  return dataDir
}

/** A copy as this process's own database, like `openTestStore`. */
export const openBusyStore = async () => openTestStore(await copyBusyStore())
