import { readdir, stat, unlink } from 'node:fs/promises'
import { join } from 'node:path'
import { formatFileSize } from '@/common/fileSize'
import type { Id } from '@/common/id'
import type { ImageCategory } from '@/common/imageCategory'
import { DAY_MS } from '@/common/time'
import type { Connection } from '@/host/db/connection'
import { failed, IMAGE_CATEGORIES, imagesDir, log, saveDataURLImage } from './imageManager'

async function entriesOf(category: ImageCategory) {
  const folder = join(imagesDir(), category)
  const names = await readdir(folder).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return []
    throw error
  })
  return Promise.all(
    names.map(async (name) => {
      const path = join(folder, name)
      return { path, stats: await stat(path).catch(() => undefined) }
    }),
  )
}

export async function cleanTempImagesAsync(daysToKeep = 7) {
  try {
    if (!Number.isFinite(daysToKeep) || daysToKeep < 0) throw new Error('无效的保留天数')
    const oldest = Date.now() - daysToKeep * DAY_MS
    const old = (await entriesOf('temp')).filter(({ stats }) => stats && stats.mtimeMs < oldest)
    const outcomes = await Promise.allSettled(old.map(({ path }) => unlink(path)))
    const deletedCount = outcomes.filter(({ status }) => status === 'fulfilled').length
    log.info(`清理临时文件: 删除 ${deletedCount} 个文件`)
    return { success: true as const, deletedCount }
  } catch (error) {
    return failed('清理临时文件失败', error)
  }
}

async function measureStorage() {
  const folders = await Promise.all(
    IMAGE_CATEGORIES.map(async (category) => {
      const entries = await entriesOf(category)
      const size = entries.reduce((sum, { stats }) => sum + (stats?.size ?? 0), 0)
      const usage = { fileCount: entries.length, size, sizeFormatted: formatFileSize(size) }
      return [category, usage] as const
    }),
  )
  const totalSize = folders.reduce((sum, [, { size }]) => sum + size, 0)
  return {
    rootPath: imagesDir(),
    categories: Object.fromEntries(folders),
    totalSize,
    totalSizeFormatted: formatFileSize(totalSize),
    totalFiles: folders.reduce((sum, [, { fileCount }]) => sum + fileCount, 0),
  }
}

export const getStorageInfoAsync = () =>
  measureStorage().then(
    (data) => ({ success: true as const, data }),
    (error) => failed('获取存储信息失败', error),
  )

/** The number of pictures moved; one that can't be stored stays for the next start. */
function moveInlineImages(db: Connection, id: Id): number {
  const row = db.prepare('SELECT detail_images FROM dishes WHERE id = ?').get(id)
  const entries: unknown = JSON.parse(String(row?.detail_images))
  if (!Array.isArray(entries)) return 0
  const stored = entries.map((entry: unknown) => {
    if (typeof entry !== 'string' || !entry.startsWith('data:image/')) return entry
    const reply = saveDataURLImage('dishes', entry)
    if (reply.success) return reply.relativePath
    log.warn(`迁移菜品 ${id} 详情图失败:`, reply.error)
    return entry
  })
  const moved = stored.filter((entry, index) => entry !== entries[index]).length
  if (moved)
    db.prepare('UPDATE dishes SET detail_images = ? WHERE id = ?').run(JSON.stringify(stored), id)
  return moved
}

/** Moves the detail pictures that earlier versions kept inside the rows into files; never throws. */
export function migrateDishDetailImages(db: Connection): void {
  try {
    const dishes = db
      .prepare("SELECT id FROM dishes WHERE detail_images LIKE '%data:image/%'")
      .all<{ id: Id }>()
    if (!dishes.length) return
    log.info(`开始迁移详情图 base64 → 文件存储，共 ${dishes.length} 个菜品`)
    let rows = 0
    let images = 0
    for (const { id } of dishes) {
      try {
        const moved = moveInlineImages(db, id)
        if (moved) rows++
        images += moved
      } catch (error) {
        log.error(`迁移菜品 ${id} 详情图失败:`, error)
      }
    }
    log.info(`详情图迁移完成: ${rows} 个菜品 / ${images} 张图片`)
  } catch (error) {
    log.error('详情图 base64 迁移失败:', error)
  }
}
