import { existsSync, rmSync, statSync } from 'node:fs'
import { basename } from 'node:path'
import { defaultAutoBackup as defaults, type AutoBackupConfig } from '@/common/autoBackupConfig'
import { messageOf } from '@/common/error'
import { formatLocalDateTime, formatSlashDateTime, weekdayNames } from '@/common/time'
import type { Reply } from './bridge/reply'
import { backup, getDb, getDbPath } from './db'
import { isSound } from './db/snapshot'
import {
  getSystemInfo,
  listBackups,
  megabytes,
  newBackupPath,
  type BackupFile,
} from './services/backup/files'
import { createLogger } from './utils/log'

const BACKUP_TYPES = {
  DAILY: 'daily',
  WEEKLY: 'weekly',
  MANUAL: 'manual',
  AUTO: 'auto',
} as const

const DAY = 86_400_000

const log = createLogger('AutoBackup')

const settingKeys: Record<keyof AutoBackupConfig, string> = {
  enabled: 'auto_backup_enabled',
  dailyEnabled: 'auto_backup_daily_enabled',
  dailyTime: 'auto_backup_daily_time',
  weeklyEnabled: 'auto_backup_weekly_enabled',
  weeklyDay: 'auto_backup_weekly_day',
  weeklyTime: 'auto_backup_weekly_time',
  retentionDays: 'auto_backup_retention_days',
  maxBackups: 'auto_backup_max_count',
}
const settings = Object.entries(settingKeys) as [keyof AutoBackupConfig, string][]

let currentConfig = defaults

export const getConfig = (): AutoBackupConfig => ({ ...currentConfig })

function parse(text: string, like: boolean | number | string | null) {
  if (typeof like === 'boolean') return text === 'true'
  if (typeof like === 'string') return text
  const number = Number.parseInt(text, 10)
  return Number.isNaN(number) ? null : number
}

function loadConfigFromDb(): void {
  try {
    const stored = getDb().prepare('SELECT value FROM settings WHERE key = ?')
    const config = settings.map(([field, key]) => {
      const value = stored.get<{ value: string | null }>(key)?.value
      return [field, value == null ? defaults[field] : parse(value, defaults[field])]
    })
    currentConfig = Object.fromEntries(config) as AutoBackupConfig
    log.debug('加载自动备份配置:', currentConfig)
  } catch (error) {
    log.error('加载配置失败:', error)
  }
}

function saveConfigToDb(config: AutoBackupConfig): boolean {
  try {
    const db = getDb()
    db.transaction(() => {
      const save = db.prepare(`INSERT INTO settings (key, value, updated_at) VALUES (?, ?, ?)
        ON CONFLICT (key) DO UPDATE SET value = excluded.value, updated_at = excluded.updated_at`)
      const now = formatLocalDateTime(new Date())
      for (const [field, key] of settings) save.run(key, String(config[field]), now)
    })
    currentConfig = { ...config }
    log.info('自动备份配置已保存')
    return true
  } catch (error) {
    log.error('保存配置失败:', error)
    return false
  }
}

async function performBackup(
  type: string,
): Promise<
  Reply<{ fileName: string; filePath: string; size: string; type: string; time: string }>
> {
  try {
    if (!existsSync(getDbPath())) {
      log.error('数据库文件不存在')
      return { success: false, error: 'DB_NOT_FOUND' }
    }
    const filePath = newBackupPath(getSystemInfo(), '.db', type)
    await backup(filePath)
    const stats = statSync(filePath, { throwIfNoEntry: false })
    if (!stats) {
      log.error('备份文件创建失败')
      return { success: false, error: 'BACKUP_FAILED' }
    }
    const fileName = basename(filePath)
    const size = megabytes(stats.size)
    log.info(`${type}备份完成: ${fileName} (${size}MB)`)
    return {
      success: true,
      data: { fileName, filePath, size, type, time: new Date().toISOString() },
    }
  } catch (error) {
    log.error(`${type}备份失败:`, error)
    return { success: false, error: messageOf(error) }
  }
}

function kindOf({ fileName }: BackupFile): string {
  const { DAILY, WEEKLY, AUTO, MANUAL } = BACKUP_TYPES
  return [DAILY, WEEKLY, AUTO].find((kind) => fileName.includes(`_${kind}_`)) ?? MANUAL
}

const automaticBackups = () => listBackups().filter((file) => kindOf(file) !== BACKUP_TYPES.MANUAL)

const isLimit = (value: number | null): value is number => typeof value === 'number' && value >= 0

/** The automatic backups beyond the limits; one that is no sensible number limits nothing. */
function surplusBackups(retentionDays: number | null, maxBackups: number | null) {
  const oldest = isLimit(retentionDays) ? Date.now() - retentionDays * DAY : -Infinity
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

export function cleanupOldBackups(retentionDays: number | null, maxBackups: number | null) {
  try {
    const deleted = deleteBackups(surplusBackups(retentionDays, maxBackups))
    return { success: true as const, ...deleted }
  } catch (error) {
    log.error('清理备份失败:', error)
    return { success: false as const, error: messageOf(error) }
  }
}

async function newestSoundBackup(): Promise<string | undefined> {
  for (const { filePath, size } of automaticBackups()) {
    // SQLite takes an empty file for a database in order.
    if (size > 0 && (await isSound(filePath))) return filePath
  }
}

/** Cleans up without being asked, and so leaves the last copy that could be restored. */
async function cleanUpByItself(): Promise<void> {
  try {
    const surplus = surplusBackups(currentConfig.retentionDays, currentConfig.maxBackups)
    if (surplus.length === 0) return
    const sound = await newestSoundBackup()
    deleteBackups(surplus.filter(({ filePath }) => filePath !== sound))
  } catch (error) {
    log.error('清理备份失败:', error)
  }
}

export async function triggerBackup(type: string = BACKUP_TYPES.MANUAL) {
  const reply = await performBackup(type)
  if (reply.success) await cleanUpByItself()
  return reply
}

export function getBackupStats() {
  try {
    const files = listBackups()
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

const weekdayOf = (day: number | null): number => (day !== null && day in weekdayNames ? day : 0)

/** Milliseconds until the next run, daily or on a weekday; a time that is none counts as 02:00. */
export function calculateNextRun(time: string, weekday?: number): number {
  const [hour, minute] = String(time).split(':').map(Number)
  const isTime = hour >= 0 && hour < 24 && minute >= 0 && minute < 60
  const now = new Date()
  const next = new Date(now)
  next.setHours(isTime ? hour : 2, isTime ? minute : 0, 0, 0)
  const passed = now >= next
  if (weekday === undefined) {
    if (passed) next.setDate(next.getDate() + 1)
  } else {
    const days = weekday - now.getDay()
    next.setDate(next.getDate() + (days < 0 || (days === 0 && passed) ? days + 7 : days))
  }
  return Math.max(next.getTime() - now.getTime(), 60_000)
}

const timeAfter = (delay: number) => formatSlashDateTime(new Date(Date.now() + delay))

let dailyTimer: NodeJS.Timeout | undefined
let weeklyTimer: NodeJS.Timeout | undefined
let cleanupTimer: NodeJS.Timeout | undefined

async function runSchedule(type: string): Promise<void> {
  await performBackup(type)
  await cleanUpByItself()
}

function startDailyBackup(): void {
  clearTimeout(dailyTimer)
  const { enabled, dailyEnabled, dailyTime } = currentConfig
  if (!enabled || !dailyEnabled) return log.debug('每日备份未启用')
  const delay = calculateNextRun(dailyTime)
  log.info(`每日备份已调度: ${timeAfter(delay)}`)
  dailyTimer = setTimeout(() => {
    log.info('执行每日备份...')
    void runSchedule(BACKUP_TYPES.DAILY).then(startDailyBackup)
  }, delay)
}

function startWeeklyBackup(): void {
  clearTimeout(weeklyTimer)
  const { enabled, weeklyEnabled, weeklyTime, weeklyDay } = currentConfig
  if (!enabled || !weeklyEnabled) return log.debug('每周备份未启用')
  const day = weekdayOf(weeklyDay)
  const delay = calculateNextRun(weeklyTime, day)
  log.info(`每周备份已调度: ${weekdayNames[day]} ${timeAfter(delay)}`)
  weeklyTimer = setTimeout(() => {
    log.info('执行每周全量备份...')
    void runSchedule(BACKUP_TYPES.WEEKLY).then(startWeeklyBackup)
  }, delay)
}

function startCleanupTimer(): void {
  clearInterval(cleanupTimer)
  cleanupTimer = setInterval(() => {
    log.debug('执行定期清理检查...')
    void cleanUpByItself()
  }, DAY)
}

function startTimers(): void {
  startDailyBackup()
  startWeeklyBackup()
  startCleanupTimer()
}

export function initAutoBackup(): { success: true; message: string } {
  log.info('初始化自动备份系统...')
  loadConfigFromDb()
  if (!currentConfig.enabled) {
    log.info('自动备份未启用')
    return { success: true, message: '自动备份未启用' }
  }
  startTimers()
  void cleanUpByItself()
  log.info('自动备份系统初始化完成')
  return { success: true, message: '自动备份已启动' }
}

export function stopAutoBackup(): void {
  clearTimeout(dailyTimer)
  clearTimeout(weeklyTimer)
  clearInterval(cleanupTimer)
  log.info('自动备份已停止')
}

type Time = 'dailyTime' | 'weeklyTime'

/** A time that was cleared comes as null, and is the default again. */
export function updateConfig(changed: Omit<AutoBackupConfig, Time> & Record<Time, string | null>) {
  log.info('更新自动备份配置...')
  const config = {
    ...changed,
    dailyTime: changed.dailyTime ?? defaults.dailyTime,
    weeklyTime: changed.weeklyTime ?? defaults.weeklyTime,
  }
  if (!saveConfigToDb(config)) return { success: false as const, error: '保存配置失败' }
  stopAutoBackup()
  if (currentConfig.enabled) startTimers()
  return { success: true as const, config: getConfig() }
}
