/*
 * Finds rows that name pictures by a cloud address, downloads each picture into the image store
 * and writes the local path into the row. Three column scans and a search for lost files run side
 * by side and share one Run, whose attempts keep an address from being fetched twice. The map in
 * the database carries results and failure counts from run to run. The database may be closed
 * while a download is under way, so failures are caught at every level and end in the log.
 */
import { createHash } from 'node:crypto'
import { posix } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { messageOf } from '@/common/error'
import type { Id } from '@/common/id'
import { parseJson } from '@/common/json'
import type { Connection } from '@/host/db/connection'
import { PASS_THROUGH } from '@/host/db/syncMarks'
import { ALLOWED_EXTS } from '@/host/services/images/formats'
import { createLogger } from '@/host/utils/log'
import { download, Unusable } from './download'
import { mapFail, mapGet, mapStored, mapUpsert, MAX_FAIL } from './imageMap'
import { isCloudImageRef, isStored, resolveUrl, storePicture } from './pictures'

const log = createLogger('CloudImageLocalizer')

/**
 * Applies to each scan. With three columns and the search for missing files, up to twelve
 * downloads can run at once.
 */
const CONCURRENCY = 3

/**
 * Table and column name go into the SQL as text, so they must be constants such as those below.
 */
interface Column {
  table: string
  name: 'image' | 'detail_images'
  /** The image store's folder. */
  category: string
  /** What the map records as having asked first. */
  source: string
}

const COLUMNS: Column[] = [
  { table: 'dishes', name: 'image', category: 'dishes', source: 'dishes' },
  { table: 'combo_packages', name: 'image', category: 'combo', source: 'combo_packages' },
  { table: 'dishes', name: 'detail_images', category: 'dishes', source: 'dishes_detail' },
]

interface Run {
  db: Connection
  origin: string
  /** One attempt for each address, however many rows hold it. */
  attempts: Map<string, Promise<string | undefined>>
  downloaded: number
  reused: number
}

/**
 * The digest covers the whole address with its query, so a.png?v=1 and a.png?v=2 become two files,
 * while the same address gives the same name in every run.
 */
export function localNameFor(url: string): string {
  const extension = posix.extname(url.split('?')[0]).toLowerCase()
  const digest = createHash('sha1').update(url).digest('hex').slice(0, 16)
  return `cloud_${digest}${ALLOWED_EXTS.includes(extension) ? extension : '.jpg'}`
}

/** The picture's path in the image store, if it can be had. */
async function localizeOneUrl(run: Run, url: string, { category, source }: Column) {
  try {
    const known = mapGet(run.db, url)
    if (known && known.fail_count >= MAX_FAIL) return undefined
    if (isStored(known?.local_path)) {
      run.reused++
      return known!.local_path
    }
    const picture = await download(url)
    // A picture that was fetched before keeps its path, since rows may name it already, even if
    // another column with another folder asks now. A "failed:" entry is only a placeholder and
    // gives way to a real path.
    const isMapped = known && !known.local_path.startsWith('failed:')
    const localPath = isMapped ? known.local_path : `${category}/${localNameFor(url)}`
    await storePicture(localPath, picture)
    mapUpsert(run.db, url, localPath, source)
    run.downloaded++
    return localPath
  } catch (error) {
    log.warn(`云端图片下载失败（下轮重试）: ${url} -> ${messageOf(error)}`)
    // A database that was closed during the download would throw here too, and the attempt would
    // reject instead of giving undefined.
    if (run.db.open) mapFail(run.db, url, source, error instanceof Unusable)
    return undefined
  }
}

/**
 * The promise is stored before it settles, so rows that ask during the download wait for the same
 * one. Whoever asks first decides folder and source.
 */
function attempt(run: Run, url: string, column: Column): Promise<string | undefined> {
  if (!run.attempts.has(url)) run.attempts.set(url, localizeOneUrl(run, url, column))
  return run.attempts.get(url)!
}

async function localize(run: Run, column: Column, value: unknown): Promise<unknown> {
  if (!isCloudImageRef(value)) return value
  return (await attempt(run, resolveUrl(value, run.origin), column)) ?? value
}

async function localizeList(run: Run, column: Column, json: string): Promise<string> {
  const list = parseJson(json)
  if (!Array.isArray(list)) return json
  const local: unknown[] = []
  for (const value of list) local.push(await localize(run, column, value))
  // An unchanged list is returned as the very text that came in. Serialized again it could differ
  // in its spaces alone, and scan would write the row for nothing.
  return local.some((value, index) => value !== list[index]) ? JSON.stringify(local) : json
}

function findCloudRows(db: Connection, { table, name }: Column) {
  // An image is the bare reference, so the pattern is tied to its start. detail_images holds a
  // JSON list, where an address can stand anywhere.
  const before = name === 'image' ? '' : '%'
  const patterns = ['/uploads/', 'http://', 'https://'].map((start) => `${before}${start}%`)
  try {
    return db
      .prepare(
        `SELECT id, ${name} AS value FROM ${table}
         WHERE ${patterns.map(() => `${name} LIKE ?`).join(' OR ')}`,
      )
      .all<{ id: Id; value: string }>(...patterns)
  } catch (error) {
    log.warn(
      `扫描 ${name === 'image' ? table : `${table}.${name}`} 云端图片失败: ${messageOf(error)}`,
    )
    return []
  }
}

async function someAtATime<Item>(items: Item[], work: (item: Item) => Promise<unknown>) {
  // The workers draw from one iterator, so each item goes to just one of them.
  const queue = items.values()
  const worker = async () => {
    for (const item of queue) await work(item)
  }
  await Promise.all(Array.from({ length: CONCURRENCY }, worker))
}

async function scan(run: Run, column: Column): Promise<void> {
  const { table, name } = column
  await someAtATime(findCloudRows(run.db, column), async ({ id, value }) => {
    const local = await (name === 'image' ? localize : localizeList)(run, column, value)
    if (local === value) return
    // A picture that the user has chosen meanwhile stays.
    run.db
      .prepare(`UPDATE ${table} SET ${name} = ?, ${PASS_THROUGH} WHERE id = ? AND ${name} = ?`)
      .run(String(local), id, value)
    // Database calls block the thread, so other work gets a turn between rows.
    await setImmediate()
  })
}

/** A restored backup brings the rows and the map, and no files. */
async function fetchMissing(run: Run): Promise<void> {
  const isShown = run.db.prepare(
    `SELECT 1 FROM (SELECT ? AS path)
     WHERE EXISTS (SELECT 1 FROM combo_packages WHERE image = path)
       OR EXISTS (SELECT 1 FROM dishes WHERE image = path OR instr(detail_images, path))`,
  )
  await someAtATime(mapStored(run.db), async ({ url, local_path }) => {
    // The map holds a real path for this address, so the file returns to that path whatever column
    // is passed.
    if (!isStored(local_path) && isShown.get(local_path)) await attempt(run, url, COLUMNS[0])
    else await setImmediate()
  })
}

/**
 * Pages show pictures only from the image store, so those that rows name by a cloud address are
 * fetched into it, and the rows are given the local paths. Answers whether there are new ones to
 * show, and never fails.
 */
export async function localizeCloudImages(db: Connection, origin: string): Promise<boolean> {
  const run: Run = { db, origin, attempts: new Map(), downloaded: 0, reused: 0 }
  const warn = (error: unknown) =>
    log.warn('云端图片本地化失败（静默，下轮重试）:', messageOf(error))
  // Each part has its own catch, so a column that fails does not stop the others.
  await Promise.all([
    ...COLUMNS.map((column) => scan(run, column).catch(warn)),
    fetchMissing(run).catch(warn),
  ])
  const { downloaded, reused } = run
  if (downloaded + reused > 0) log.debug(`云端图片本地化完成: 下载 ${downloaded}，复用 ${reused}`)
  return downloaded + reused > 0
}
