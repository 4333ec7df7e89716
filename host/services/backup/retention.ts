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

/** Those beyond the limits; one that is no sensible number limits nothing. */
function surplusOf(files: BackupFile[], retentionDays: number | null, maxBackups: number | null) {
  const oldest = isLimit(retentionDays) ? Date.now() - retentionDays * DAY_MS : -Infinity
  const most = isLimit(maxBackups) ? maxBackups : Infinity
  return files.flatMap((file, index) => {
    const reason = file.modified.getTime() < oldest ? '过期' : index >= most ? '超量' : undefined
    return reason ? [{ ...file, reason }] : []
  })
}

function deleteBackups(files: ReturnType<typeof surplusOf>) {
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
  return { success: true as const, deletedCount, deletedSize }
}

function failCleanUp(error: unknown) {
  log.error('清理备份失败:', error)
  return { success: false as const, error: messageOf(error) }
}

/** Goes by the limits alone, and may leave none. */
export function cleanupOldBackups(
  retentionDays: number | null = defaultAutoBackup.retentionDays,
  maxBackups: number | null = defaultAutoBackup.maxBackups,
) {
  try {
    return deleteBackups(surplusOf(automaticBackups(), retentionDays, maxBackups))
  } catch (error) {
    return failCleanUp(error)
  }
}

/** Whatever the limits and the clock say, so many copies that can be restored are left. */
const LEAST_LEFT = 7

async function lastSoundOf(files: BackupFile[], count: number): Promise<string[]> {
  const sound: string[] = []
  for (const { filePath, size } of files) {
    if (sound.length === count) break
    // SQLite takes an empty file for a database in order.
    if (size > 0 && (await isSound(filePath))) sound.push(filePath)
  }
  return sound
}

export async function cleanUpByItself() {
  const { retentionDays, maxBackups } = getConfig()
  try {
    const files = automaticBackups()
    // Reading seven large files, only to find that they have to stay, would take a minute.
    const surplus = files.length > LEAST_LEFT ? surplusOf(files, retentionDays, maxBackups) : []
    const left = files.length - surplus.length
    // All were sound when they were written, and reading seven large ones keeps the disk busy.
    const sound = surplus.length ? await lastSoundOf(files, left < LEAST_LEFT ? LEAST_LEFT : 1) : []
    return deleteBackups(surplus.filter(({ filePath }) => !sound.includes(filePath)))
  } catch (error) {
    return failCleanUp(error)
  }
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
