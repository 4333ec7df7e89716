import { mkdirSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { formatLocalDateTime } from '@/common/time'
import { getDb } from '@/host/db'
import type { Connection } from '@/host/db/connection'
import { readSetting } from '@/host/db/readSetting'
import { removeDraft } from '@/host/db/restore'
import { removeUnfinished } from '@/host/utils/writeWhole'
import { appVersion } from '@/shell/build'
import { userDataDir } from '@/shell/paths'

export function getBackupDir(): string {
  const folder = join(userDataDir(), 'backups')
  mkdirSync(folder, { recursive: true })
  return folder
}

/** What a backup or restore left that was cut off is as large as the store, and holds its data. */
export async function removeLeftovers(): Promise<void> {
  await removeDraft()
  await removeUnfinished(getBackupDir())
}

// Line breaks too: they would also end the comment that names the store in a dump.
const inFileName = (text: string) => text.replace(/[<>:"/\\|?*\p{Cc}]/gu, '_')

/** The store's name, fit for file names, and the application's version. */
export function getSystemInfo(db: Connection | null = getDb()): {
  storeName: string
  version: string
} {
  let name: string | null | undefined
  try {
    name = db && readSetting(db, 'store_name')
  } catch (error) {
    console.error('获取系统信息失败:', error)
  }
  return { storeName: inFileName(name || 'Lumeno餐饮管理系统'), version: appVersion }
}

const formatDateTime = (date: Date) =>
  formatLocalDateTime(date).replace(/[-:]/g, '').replace(' ', '_')

/** A path for a new backup; the clean-up and the statistics go by the kind in its name. */
export function newBackupPath(
  { storeName, version }: ReturnType<typeof getSystemInfo>,
  ending: string,
  kind?: string,
): string {
  const now = new Date()
  // A file's name has 255 bytes at most, and a character up to four.
  const name = [...storeName].slice(0, 40).join('')
  const parts = [name, `v${version}`, kind && inFileName(kind), formatDateTime(now)]
  return join(getBackupDir(), `${parts.filter(Boolean).join('_')}_${now.getTime()}${ending}`)
}

export interface BackupFile {
  fileName: string
  filePath: string
  size: number
  modified: Date
}

/** The files that count as backups, newest first. */
export function listBackups(): BackupFile[] {
  const folder = getBackupDir()
  const files: BackupFile[] = []
  for (const fileName of readdirSync(folder)) {
    if (!/\.(db|sql)$/.test(fileName)) continue
    const filePath = join(folder, fileName)
    const stats = statSync(filePath, { throwIfNoEntry: false })
    if (stats) files.push({ fileName, filePath, size: stats.size, modified: stats.mtime })
  }
  return files.sort((a, b) => b.modified.getTime() - a.modified.getTime())
}
