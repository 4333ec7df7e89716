import { readFileSync, statSync } from 'node:fs'
import { extname } from 'node:path'
import { MEGABYTE } from '@/common/fileSize'

export const MAX_IMAGE_SIZE = 10 * MEGABYTE
const MAX_DATA_URL_IMAGE_SIZE = 5 * MEGABYTE

const types = new Map([
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.png', 'image/png'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
  ['.bmp', 'image/bmp'],
])

export const ALLOWED_EXTS = [...types.keys()]

export const imageTypeOf = (path: string): string =>
  types.get(extname(path).toLowerCase()) ?? 'image/jpeg'

/** Whether the bytes begin like a JPEG, PNG, GIF, BMP or WebP file. */
export const sniffImageMagic = (bytes: Buffer): boolean =>
  /^(\xff\xd8\xff|\x89PNG|GIF|BM|RIFF.{4}WEBP)/s.test(bytes.toString('latin1', 0, 12))

export interface Picture {
  bytes: Buffer
  extension: string
}

/** Throws what is wrong with the file, in words for the user. */
export function pictureFromFile(path: string): Picture {
  const extension = extname(path)
  const kind = extension.toLowerCase()
  if (!types.has(kind))
    throw new Error(`不支持的图片格式：${kind || '(无扩展名)'}，仅支持 jpg/png/gif/webp/bmp`)
  const { size } = statSync(path)
  if (size === 0) throw new Error('所选文件为空')
  if (size > MAX_IMAGE_SIZE)
    throw new Error(`图片过大（${(size / MEGABYTE).toFixed(1)}MB），最大允许 10MB`)
  const bytes = readFileSync(path)
  if (!sniffImageMagic(bytes)) throw new Error('文件内容不是有效图片（扩展名与内容不符）')
  return { bytes, extension }
}

/** Throws what is wrong with the value, in words for the user. */
export function pictureFromDataURL(dataURL: unknown): Picture {
  if (typeof dataURL !== 'string' || !dataURL.startsWith('data:')) throw new Error('无效的图片数据')
  const [, declared, base64] = /^data:(image\/[a-zA-Z]+);base64,(.+)$/.exec(dataURL) ?? []
  if (!declared) throw new Error('无效的图片数据格式')
  const type = declared.toLowerCase()
  const extension = ALLOWED_EXTS.find((known) => types.get(known) === type)
  if (!extension) throw new Error(`不支持的图片类型: ${type}`)
  // Decoding never gives more than this, so an oversized value is not decoded at all.
  if ((base64.length * 3) / 4 > MAX_DATA_URL_IMAGE_SIZE) throw new Error('图片大小不能超过 5MB')
  const bytes = Buffer.from(base64, 'base64')
  if (!bytes.length) throw new Error('图片数据为空')
  if (!sniffImageMagic(bytes)) throw new Error('图片内容与声明类型不符（非有效图片）')
  return { bytes, extension }
}
