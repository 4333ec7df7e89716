import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { Connection } from '@/host/db/connection'
import { getAbsolutePath } from '@/host/services/images/imageManager'
import { mapGet } from './imageMap'

/* What a row may name as its picture: a file of the image store, or an address of the cloud. */

const isAbsolute = (reference: string) => /^https?:\/\//i.test(reference)

export const isCloudImageRef = (value: unknown): value is string =>
  typeof value === 'string' && (isAbsolute(value) || value.startsWith('/uploads/'))

export const resolveUrl = (reference: string, origin: string): string =>
  isAbsolute(reference) ? reference : origin + reference

export function isStored(localPath: unknown): boolean {
  const path = typeof localPath === 'string' && getAbsolutePath(localPath)
  return !!path && existsSync(path)
}

/** Whole or not at all: a file that is there is never fetched again. */
export async function storePicture(localPath: string, picture: Buffer): Promise<void> {
  const path = getAbsolutePath(localPath)
  if (!path) throw new Error('无效的文件路径')
  const part = `${path}.${randomUUID()}`
  await mkdir(dirname(path), { recursive: true })
  try {
    await writeFile(part, picture, { flush: true })
    await rename(part, path)
  } catch (error) {
    await rm(part, { force: true })
    throw error
  }
}

const isMissing = (reference: unknown) =>
  typeof reference === 'string' && !/^$|^data:/.test(reference) && !isStored(reference)

/**
 * Pulled pictures as the pages can show them. One that was fetched before is there at once, and a
 * path of another till, which names no file here, takes no picture off the menu.
 */
export function picturesToShow(db: Connection, origin: string, sent: unknown[], held: unknown[]) {
  const localPathOf = (reference: string) => {
    const path = mapGet(db, resolveUrl(reference, origin))?.local_path
    return isStored(path) ? path : reference
  }
  const known = sent.map((each) => (isCloudImageRef(each) ? localPathOf(each) : each))
  const isLost = held.some((each) => isStored(each) && !known.includes(each))
  return isLost && known.some((each) => !isCloudImageRef(each) && isMissing(each)) ? held : known
}
