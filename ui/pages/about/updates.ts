/*
 * Asks the updater of the host for new versions and for the current one, and prepares download
 * addresses for display. Both requests catch their failures, so callers get a value instead of an
 * exception.
 */
import { messageOf } from '@/common/error'
import { createLogger } from '@/ui/core/log'

const log = createLogger('Updater')

type Link = string | { url?: string; download_url?: string }

export interface Update {
  has_update?: boolean
  version: string
  changelog?: string
  file_url?: string
  download_urls?: Link[]
  file_size?: number
  file_hash?: string
}

/** `null` where the host has no update check. */
export async function requestUpdateCheck() {
  const { updater } = window.mensaro
  if (!updater) {
    console.warn('更新功能不可用')
    return null
  }
  try {
    const reply = await updater.checkForUpdates()
    log.debug(reply)
    return reply
  } catch (error) {
    console.error('检查更新失败:', error)
    // Shaped like a failed reply, so a caller can tell it from the `null` of a host without
    // updater.
    return { success: false as const, error: messageOf(error) || '检查更新失败' }
  }
}

const builtInVersion = { version: '1.4.0' }

export async function loadAppVersionInfo(): Promise<
  { version: string; website?: string } | undefined
> {
  const { updater } = window.mensaro
  if (!updater) {
    console.warn('更新功能不可用，使用默认版本信息')
    return builtInVersion
  }
  try {
    // A reply without `data` gives `undefined`; the built-in version steps in only without an
    // updater or after an exception.
    return (await updater.getAppVersion()).data
  } catch (error) {
    console.error('获取版本信息失败:', error)
    return builtInVersion
  }
}

/**
 * `??` passes over a missing `url` but not an empty one. A link with neither field becomes an
 * empty address.
 */
const addressOf = (link: Link | undefined): string =>
  typeof link === 'string' ? link : (link?.url ?? link?.download_url ?? '')

/** Where an update can be fetched, the main address first. */
export const downloadLinks = (update: Update) => [
  { name: '主链接', address: addressOf(update.file_url) },
  ...(update.download_urls ?? []).map((link, index) => ({
    name: `备用${index + 1}`,
    address: addressOf(link),
  })),
]

export const withScheme = (address: string): string =>
  address.startsWith('http') ? address : `https://${address}`

export const shorten = (address: string): string =>
  address.length > 50 ? `${address.slice(0, 47)}...` : address
