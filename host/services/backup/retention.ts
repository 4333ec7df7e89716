import { rmSync } from 'node:fs'
import { defaultAutoBackup } from '@/common/autoBackupConfig'
import { messageOf } from '@/common/error'
import { megabytes } from '@/common/fileSize'
import { DAY_MS } from '@/common/time'
import { isSound } from '@/host/db/snapshot'
import { getConfig, log } from './autoConfig'
import { listBackups, type BackupFile } from './files'

export const BACKUP_TYPES = {
  DAILY: 'daily',
  WEEKLY: 'weekly',
  MANUAL: 'manual',
  AUTO: 'auto',
} as const

function kindOf({ fileName }: BackupFile): string {
  const { DAILY, WEEKLY, AUTO, MANUAL } = BACKUP_TYPES
  return [DAILY, WEEKLY, AUTO].find((kind) => fileName.includes(`_${kind}_`)) ?? MANUAL
}

const isPast = ({ modified }: BackupFile) => modified.getTime() <= Date.now()

/** Newest first; last come those of a time at which the clock was ahead. */
const backupsByAge = () => listBackups().sort((a, b) => Number(isPast(b)) - Number(isPast(a)))

export const newestBackupOf = (kind: string): BackupFile | undefined =>
  backupsByAge().find((file) => kindOf(file) === kind && isPast(file))

/** The one to restore. The copy that a restore puts aside holds the store that was to be replaced. */
export function lastBackup(): BackupFile | undefined {
  const files = backupsByAge().filter(({ size }) => size > 0)
  return files.find(({ fileName }) => !fileName.includes('_恢复前备份_')) ?? files[0]
}

const automaticBackups = () => backupsByAge().filter((file) => kindOf(file) !== BACKUP_TYPES.MANUAL)

const isLimit = (value: number | null): value is number => typeof value === 'number' && value >= 0

/** The automatic backups beyond the limits; one that is no sensible number limits nothing. */
function surplusBackups(retentionDays: number | null, maxBackups: number | null) {
  const oldest = isLimit(retentionDays) ? Date.now() - retentionDays * DAY_MS : -Infinity
  const most = isLimit(maxBackups) ? maxBackups : Infinity
  return automaticBackups().flatMap((file, index) => {
    const reason = file.modified.getTime() < oldest ? '过期' : index >= most ? '超量' : undefined
    return reason ? [{ ...file, reason }] : []
  })
}

function deleteBackups(files: ReturnType<typeof surplusBackups>) {
  let deletedCount = 0
  let bytes = 0
  for (const { fileName, filePath, size, reason } of files) {
    try {
      rmSync(filePath)
      deletedCount++
      bytes += size
      log.debug(`删除${reason}备份: ${fileName}`)
    } catch (error) {
      log.warn(`删除备份失败: ${fileName}`, messageOf(error))
    }
  }
  const deletedSize = megabytes(bytes)
  if (deletedCount > 0) log.info(`清理完成: 删除 ${deletedCount} 个备份, 释放 ${deletedSize}MB`)
  return { deletedCount, deletedSize }
}

/** Whatever the limits and the clock say, so many copies that can be restored are left. */
const LEAST_LEFT = 7

async function lastSoundBackups(count: number): Promise<string[]> {
  const sound: string[] = []
  for (const { filePath, size } of automaticBackups()) {
    if (sound.length === count) break
    // SQLite takes an empty file for a database in order.
    if (size > 0 && (await isSound(filePath))) sound.push(filePath)
  }
  return sound
}

export async function cleanupOldBackups(
  retentionDays: number | null = defaultAutoBackup.retentionDays,
  maxBackups: number | null = defaultAutoBackup.maxBackups,
) {
  try {
    const count = automaticBackups().length
    // Reading seven large files, only to find that they have to stay, would take a minute.
    const surplus = count > LEAST_LEFT ? surplusBackups(retentionDays, maxBackups) : []
    const left = count - surplus.length
    // All were sound when they were written, and reading seven large ones keeps the disk busy.
    const sound = surplus.length ? await lastSoundBackups(left < LEAST_LEFT ? LEAST_LEFT : 1) : []
    const deleted = deleteBackups(surplus.filter(({ filePath }) => !sound.includes(filePath)))
    return { success: true as const, ...deleted }
  } catch (error) {
    log.error('清理备份失败:', error)
    return { success: false as const, error: messageOf(error) }
  }
}

export async function cleanUpByItself(): Promise<void> {
  const { retentionDays, maxBackups } = getConfig()
  await cleanupOldBackups(retentionDays, maxBackups)
}

export function getBackupStats() {
  try {
    const files = backupsByAge()
    const count = (kind: string) => files.filter((file) => kindOf(file) === kind).length
    const [latest] = files
    return {
      success: true as const,
      data: {
        totalCount: files.length,
        totalSize: megabytes(files.reduce((sum, { size }) => sum + size, 0)),
        dailyCount: count(BACKUP_TYPES.DAILY),
        weeklyCount: count(BACKUP_TYPES.WEEKLY),
        manualCount: count(BACKUP_TYPES.MANUAL),
        latestBackup: latest
          ? {
              fileName: latest.fileName,
              time: latest.modified.toISOString(),
              size: megabytes(latest.size),
            }
          : null,
        config: getConfig(),
      },
    }
  } catch (error) {
    log.error('获取备份统计失败:', error)
    return { success: false as const, error: messageOf(error) }
  }
}
