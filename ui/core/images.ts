import { ImageCategory } from '@/common/imageCategory'
import { isInlineImage, unusedImages } from '@/ui/lib/imageUse'
import { dbQuery } from './database'
import { granted } from './granted'

const longestEdge = 1024
const largestFile = 2 * 1024 * 1024
const largestGif = 5 * 1024 * 1024
const quality = 0.85

interface PickOptions {
  title?: string
}

export const selectComboImage = (options?: PickOptions) =>
  window.mensaro.image.select(ImageCategory.COMBO, { title: '选择套餐图片', ...options })

export const selectTableIcon = (options?: PickOptions) =>
  window.mensaro.image.select(ImageCategory.TABLE, { title: '选择桌台图标', ...options })

export const selectLayoutBackground = (options?: PickOptions) =>
  window.mensaro.image.select(ImageCategory.LAYOUT, { title: '选择布局背景图片', ...options })

/**
 * Puts a smaller picture in the place of one just picked. The cashier's page shows all of them at
 * once, and photographs as they come would hold it up.
 */
export async function scalePicked(
  category: ImageCategory,
  picked: Awaited<ReturnType<typeof selectComboImage>>,
) {
  if (!picked.success) return picked
  const { relativePath } = picked
  let kept = false
  try {
    const { dataURL } = granted(await window.mensaro.image.readAsDataURL(relativePath))
    const [, type] = /^data:([^;]+)/.exec(dataURL)!
    const scaled = await scaleDown(dataURL, { type, size: (dataURL.length * 3) / 4 })
    kept = scaled === dataURL
    return kept ? picked : await saveImageDataURL(category, scaled)
  } finally {
    if (!kept) void removeUnusedImages([relativePath])
  }
}

export const saveDishImageDataURL = (dataURL: string) =>
  window.mensaro.image.saveDataURL(ImageCategory.DISHES, dataURL)

export const saveImageDataURL = (category: ImageCategory, dataURL: string, prefix?: string) =>
  window.mensaro.image.saveDataURL(category, dataURL, prefix)

export const readDataURL = (file: Blob): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(new Error('图片读取失败'))
    reader.readAsDataURL(file)
  })

/** Gives the data URL to save: large pictures shrink, GIFs keep their animation. */
export async function compressImageForUpload(file: File | null | undefined): Promise<string> {
  if (!file?.type.startsWith('image/')) throw new Error('只能上传图片文件')
  return scaleDown(await readDataURL(file), file)
}

async function scaleDown(
  dataURL: string,
  { type, size }: Pick<File, 'type' | 'size'>,
): Promise<string> {
  if (type === 'image/gif') {
    if (size > largestGif) throw new Error('GIF 图片不支持压缩，大小不能超过 5MB')
    return dataURL
  }

  const picture = new Image()
  picture.src = dataURL
  await picture.decode().catch(() => {
    throw new Error('图片解析失败')
  })
  const { naturalWidth: width, naturalHeight: height } = picture
  const edge = Math.max(width, height)
  if (size <= largestFile && edge <= longestEdge) return dataURL

  const scale = Math.min(1, longestEdge / edge)
  const canvas = document.createElement('canvas')
  canvas.width = Math.round(width * scale)
  canvas.height = Math.round(height * scale)
  const context = canvas.getContext('2d')
  if (!context) throw new Error('图片解析失败')
  if (type !== 'image/png') {
    // A JPEG has no transparency, and an untouched canvas would turn it black.
    context.fillStyle = '#fff'
    context.fillRect(0, 0, canvas.width, canvas.height)
  }
  context.drawImage(picture, 0, 0, canvas.width, canvas.height)
  return canvas.toDataURL(type === 'image/png' ? 'image/png' : 'image/jpeg', quality)
}

export const deleteStoredImage = async (path: string | null | undefined) =>
  path ? window.mensaro.image.delete(path) : { success: false as const, error: '路径不能为空' }

/** Called after the write that dropped the pictures; a failure only leaves a file behind. */
export async function removeUnusedImages(images: (string | null | undefined)[]): Promise<void> {
  const logFailure = (reason: unknown) => void console.warn('清理菜品图片失败:', reason)
  for (const path of (await unusedImages(dbQuery, images).catch(logFailure)) ?? []) {
    clearImageDataURLCache(path)
    const reply = await deleteStoredImage(path).catch(logFailure)
    if (reply?.success === false) logFailure(reply.error)
  }
}

/** Null stands for a file that the host could not read. */
const loaded = new Map<string, string | null>()

/** In characters; a whole menu of photographs would fill the memory of a small till. */
const mostKept = 64 * 1024 * 1024

function keep(path: string, dataURL: string | null) {
  loaded.set(path, dataURL)
  let size = 0
  for (const [known, kept] of [...loaded].reverse())
    if ((size += kept?.length ?? 0) > mostKept) loaded.delete(known)
}

export async function loadImageDataURL(path: string | null | undefined): Promise<string | null> {
  if (!path) return null
  if (isInlineImage(path)) return path
  const known = loaded.get(path)
  if (known !== undefined) return known
  try {
    const reply = await window.mensaro.image.readAsDataURL(path)
    const dataURL = reply.success ? reply.dataURL : null
    keep(path, dataURL)
    return dataURL
  } catch (error) {
    console.error('读取图片失败:', error)
    return null
  }
}

const lanes: Promise<unknown>[] = [Promise.resolve(), Promise.resolve(), Promise.resolve()]

/**
 * Loads a few pictures at a time, because a sale waits behind every request that was sent before
 * it. Undefined for a picture that was no longer wanted when its turn came.
 */
export function loadImageInTurn(
  path: string,
  stillWanted: () => boolean,
): Promise<string | null | undefined> {
  if (loaded.has(path)) return loadImageDataURL(path)
  const turn = lanes.shift()!.then(() => (stillWanted() ? loadImageDataURL(path) : undefined))
  lanes.push(turn.then(() => {}))
  return turn
}

export async function loadImageDataURLs(
  paths: (string | null | undefined)[],
): Promise<Map<string, string>> {
  const wanted = [...new Set(paths.filter((path) => !!path))] as string[]
  const entries = await Promise.all(
    wanted.map(async (path) => [path, await loadImageDataURL(path)] as const),
  )
  return new Map(entries.filter((entry): entry is [string, string] => entry[1] !== null))
}

/** Pictures that were missing may have come since. */
export function forgetMissingImages(): void {
  for (const [path, dataURL] of loaded) if (dataURL === null) loaded.delete(path)
}

export function clearImageDataURLCache(path?: string): void {
  if (path === undefined) loaded.clear()
  else loaded.delete(path)
}
