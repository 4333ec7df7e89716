import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, rmSync, unlinkSync, writeFileSync } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import { messageOf } from '@/common/error'
import { ImageCategory } from '@/common/imageCategory'
import { createLogger } from '@/host/utils/log'
import { isPathSafe } from '@/host/utils/pathGuard'
import { showOpenDialog } from '@/shell/dialogs'
import { userDataDir } from '@/shell/paths'
import {
  ALLOWED_EXTS,
  imageTypeOf,
  pictureFromDataURL,
  pictureFromFile,
  type Picture,
} from './formats'

export const log = createLogger('ImageManager')

export const IMAGE_CATEGORIES = Object.values(ImageCategory)

export const imagesDir = (): string => resolve(userDataDir(), 'images')

const success = true as const

/** What these functions answer instead of throwing: the till sells without its pictures. */
export function failed(what: string, error: unknown) {
  log.warn(`${what}:`, error)
  return { success: false as const, error: messageOf(error) }
}

export function initImageDirs() {
  try {
    if (mkdirSync(imagesDir(), { recursive: true })) log.info('创建图片存储目录:', imagesDir())
    for (const category of IMAGE_CATEGORIES)
      mkdirSync(join(imagesDir(), category), { recursive: true })
    log.info('图片存储目录初始化完成')
    return { success }
  } catch (error) {
    return failed('初始化失败', error)
  }
}

/** Null for an empty path, and for one that leaves the store. */
export function getAbsolutePath(relativePath: string | null | undefined): string | null {
  if (!relativePath) return null
  const path = join(imagesDir(), relativePath)
  if (isPathSafe(path, imagesDir())) return path
  log.warn('检测到路径遍历攻击尝试:', relativePath)
  return null
}

function checkCategory(category: ImageCategory): void {
  if (!IMAGE_CATEGORIES.includes(category)) throw new Error(`无效的图片分类: ${category}`)
}

const generateUniqueFilename = (extension: string) =>
  `${Date.now()}_${randomBytes(4).toString('hex')}${extension}`

function store(category: ImageCategory, { bytes, extension }: Picture, logLine: string) {
  const filename = generateUniqueFilename(extension)
  const relativePath = join(category, filename)
  const absolutePath = join(imagesDir(), relativePath)
  mkdirSync(join(imagesDir(), category), { recursive: true })
  try {
    // On the disk before a row names it, or a power cut leaves the row with an empty file.
    writeFileSync(absolutePath, bytes, { flush: true })
  } catch (error) {
    rmSync(absolutePath, { force: true })
    if ((error as NodeJS.ErrnoException).code !== 'ENOSPC') throw error
    throw new Error('磁盘空间不足，图片未保存', { cause: error })
  }
  log.info(logLine, relativePath)
  return { absolutePath, relativePath, filename, category }
}

export async function selectAndSaveImage(
  category: ImageCategory = 'temp',
  options?: { title?: string },
) {
  try {
    checkCategory(category)
    const { filePaths } = await showOpenDialog({
      title: options?.title || '选择图片',
      filters: [{ name: '图片文件', extensions: ALLOWED_EXTS.map((dotted) => dotted.slice(1)) }],
    })
    const [source] = filePaths
    if (!source) return { success: false as const, canceled: true as const }
    const stored = store(category, pictureFromFile(source), '图片已保存:')
    return { success, ...stored, originalName: basename(source) }
  } catch (error) {
    return failed('选择图片失败', error)
  }
}

export function saveDataURLImage(category: ImageCategory, dataURL: string, prefix = 'detail') {
  try {
    checkCategory(category)
    if (!/^[\w-]{1,20}$/.test(prefix)) throw new Error(`无效的文件名前缀: ${prefix}`)
    const picture = pictureFromDataURL(dataURL)
    return { success, ...store(category, picture, 'dataURL 图片已保存:') }
  } catch (error) {
    return failed('保存 dataURL 图片失败', error)
  }
}

export function copyImageToCategory(source: string, category: ImageCategory = 'temp') {
  try {
    if (!existsSync(source)) throw new Error('源文件不存在')
    checkCategory(category)
    return { success, ...store(category, pictureFromFile(source), '图片已复制:') }
  } catch (error) {
    return failed('复制图片失败', error)
  }
}

export function deleteImage(relativePath: string) {
  try {
    if (!relativePath) throw new Error('路径不能为空')
    const path = getAbsolutePath(relativePath)
    if (!path) throw new Error('无效的文件路径')
    if (!existsSync(path)) throw new Error('文件不存在')
    unlinkSync(path)
    log.info('图片已删除:', relativePath)
    return { success }
  } catch (error) {
    return failed('删除图片失败', error)
  }
}

/** Undefined for a missing file, which is common: a restored backup brings no pictures. */
export function readImageAsDataURL(relativePath: string): string | undefined {
  if (!relativePath) throw new Error('路径不能为空')
  const path = getAbsolutePath(relativePath)
  if (!path || !existsSync(path)) return undefined
  return `data:${imageTypeOf(path)};base64,${readFileSync(path, 'base64')}`
}
