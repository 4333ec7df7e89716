import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { messageOf } from '@/common/error'
import type { Id } from '@/common/id'
import { parseJson } from '@/common/json'
import type { Connection } from '@/host/db/connection'
import { PASS_THROUGH } from '@/host/db/syncMarks'
import { ALLOWED_EXTS } from '@/host/services/images/formats'
import { imagesDir } from '@/host/services/images/imageManager'
import { createLogger } from '@/host/utils/log'
import { download, Unusable } from './download'
import { mapFail, mapGet, mapUpsert, MAX_FAIL } from './imageMap'

const log = createLogger('CloudImageLocalizer')

const CONCURRENCY = 3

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

const isAbsolute = (reference: string) => /^https?:\/\//i.test(reference)

const isCloudImageRef = (value: unknown): value is string =>
  typeof value === 'string' && (isAbsolute(value) || value.startsWith('/uploads/'))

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
    const isStored = known && !known.local_path.startsWith('failed:')
    if (isStored && existsSync(join(imagesDir(), known.local_path))) {
      run.reused++
      return known.local_path
    }
    const picture = await download(url)
    const localPath = `${category}/${localNameFor(url)}`
    await mkdir(join(imagesDir(), category), { recursive: true })
    await writeFile(join(imagesDir(), localPath), picture)
    mapUpsert(run.db, url, localPath, source)
    run.downloaded++
    return localPath
  } catch (error) {
    log.warn(`云端图片下载失败（下轮重试）: ${url} -> ${messageOf(error)}`)
    if (run.db.open) mapFail(run.db, url, source, error instanceof Unusable)
    return undefined
  }
}

async function localize(run: Run, column: Column, value: unknown): Promise<unknown> {
  if (!isCloudImageRef(value)) return value
  const url = isAbsolute(value) ? value : run.origin + value
  if (!run.attempts.has(url)) run.attempts.set(url, localizeOneUrl(run, url, column))
  return (await run.attempts.get(url)) ?? value
}

async function localizeList(run: Run, column: Column, json: string): Promise<string> {
  const list = parseJson(json)
  if (!Array.isArray(list)) return json
  const local: unknown[] = []
  for (const value of list) local.push(await localize(run, column, value))
  return local.some((value, index) => value !== list[index]) ? JSON.stringify(local) : json
}

function findCloudRows(db: Connection, { table, name }: Column) {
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

async function scan(run: Run, column: Column): Promise<void> {
  const { table, name } = column
  const queue = findCloudRows(run.db, column).values()
  const work = async () => {
    for (const { id, value } of queue) {
      const local = await (name === 'image' ? localize : localizeList)(run, column, value)
      if (local === value) continue
      // A picture that the user has chosen meanwhile stays.
      run.db
        .prepare(`UPDATE ${table} SET ${name} = ?, ${PASS_THROUGH} WHERE id = ? AND ${name} = ?`)
        .run(String(local), id, value)
      await setImmediate()
    }
  }
  await Promise.all(Array.from({ length: CONCURRENCY }, work))
}

/**
 * Pages show pictures only from the image store, so those that rows name by a cloud address are
 * fetched into it, and the rows are given the local paths. Never fails.
 */
export async function localizeCloudImages(db: Connection, origin: string): Promise<void> {
  const run: Run = { db, origin, attempts: new Map(), downloaded: 0, reused: 0 }
  const warn = (error: unknown) =>
    log.warn('云端图片本地化失败（静默，下轮重试）:', messageOf(error))
  await Promise.all(COLUMNS.map((column) => scan(run, column).catch(warn)))
  const { downloaded, reused } = run
  if (downloaded + reused > 0) log.debug(`云端图片本地化完成: 下载 ${downloaded}，复用 ${reused}`)
}
