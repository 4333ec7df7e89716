import { stat } from 'node:fs/promises'
import { openExternal, openFolder } from '@/shell/open'

const SCHEMES = ['http:', 'https:', 'mailto:']

/** Only web and mail addresses: the system would start a program for others. */
export async function openLink(address: string): Promise<void> {
  const { protocol, href } = new URL(address)
  if (!SCHEMES.includes(protocol)) throw new Error(`不允许的链接协议: ${protocol}`)
  await openExternal(href)
}

/** Only a folder: the system would run a file. Anything else fails in the words of `missing`. */
export async function showFolder(path: string, missing: string): Promise<void> {
  const found = await stat(path).catch(() => undefined)
  if (!found?.isDirectory()) throw new Error(missing)
  await openFolder(path)
}
