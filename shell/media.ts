import { randomBytes } from 'node:crypto'
import { basename } from 'node:path'

export const MEDIA_PATH = '/media/'

const files = new Map<string, string>()
const addresses = new Map<string, string>()

/**
 * The address under which pages can show a picture or video from disk. Only files named here are
 * served, and an address holds until the application ends.
 */
export function mediaAddress(path: string): string {
  const known = addresses.get(path)
  if (known) return known
  const key = randomBytes(16).toString('base64url')
  const address = `http://mensaro.localhost${MEDIA_PATH}${key}/${encodeURIComponent(basename(path))}`
  files.set(key, path)
  addresses.set(path, address)
  return address
}

export const mediaFile = (path: string): string | undefined =>
  files.get(path.slice(MEDIA_PATH.length).split('/')[0])
