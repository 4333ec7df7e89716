/*
 * Makes backups daily and weekly by timers, makes up for missed runs, and deletes old backups.
 * `initAutoBackup` loads the settings, which the timers and `makeUpOverdueRuns` then read, so it
 * has to come first. A timer that fires runs a backup, notes a failure, cleans up, and only then
 * computes its next time from the settings of that moment. The `timers` record is shared by
 * everything that starts or stops a timer.
 */
import { existsSync, statSync } from 'node:fs'
import { basename } from 'node:path'
import { defaultAutoBackup as defaults, type AutoBackupConfig } from '@/common/autoBackupConfig'
import { messageOf } from '@/common/error'
import { megabytes } from '@/common/fileSize'
import { DAY_MS, formatSlashDateTime, weekdayNames } from '@/common/time'
import type { Reply } from './bridge/reply'
import { backup, getDb, getDbPath } from './db'
import type { Connection } from './db/connection'
import { getConfig, loadConfigFromDb, log, saveConfigToDb } from './services/backup/autoConfig'
import { endFailure, noteFailure } from './services/backup/failure'
import { getSystemInfo, newBackupPath } from './services/backup/files'
import { BACKUP_TYPES, cleanUpByItself, newestBackupOf } from './services/backup/retention'

// All that others need of backups that run by themselves.
export { getConfig } from './services/backup/autoConfig'
export { BACKUP_TYPES, cleanupOldBackups, getBackupStats } from './services/backup/retention'

/**
 * Answers a failure as a reply instead of throwing, since a run started by a timer has no caller
 * to catch an error.
 */
export async function performBackup(
  db: Connection | null,
  type: string = BACKUP_TYPES.AUTO,
): Promise<
  Reply<{ fileName: string; filePath: string; size: string; type: string; time: string }>
> {
  try {
    if (!existsSync(getDbPath())) {
      log.error('数据库文件不存在')
      return { success: false, error: 'DB_NOT_FOUND' }
    }
    const filePath = newBackupPath(getSystemInfo(db), '.db', type)
    await backup(filePath)
    // Without `throwIfNoEntry: false` a missing file would throw here and be told as a file system
    // error instead of `BACKUP_FAILED`.
    const stats = statSync(filePath, { throwIfNoEntry: false })
    if (!stats) {
      log.error('备份文件创建失败')
      return { success: false, error: 'BACKUP_FAILED' }
    }
    // A backup of whatever type ends the failure that was noted, but only once its file is known
    // to exist.
    endFailure()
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

/**
 * Leaves a failure to the caller, who gets the reply, and deletes old backups only after a new one
 * has succeeded.
 */
export async function triggerBackup(db: Connection | null, type: string = BACKUP_TYPES.MANUAL) {
  const reply = await performBackup(db, type)
  if (reply.success) await cleanUpByItself()
  return reply
}

/**
 * Null, or a number that is no index of `weekdayNames`, such as 9, becomes 0, which is Sunday.
 */
const weekdayOf = (day: number | null): number => (day !== null && day in weekdayNames ? day : 0)

/** The next run, daily or on a weekday; a time that is none counts as 02:00. */
function nextRun(time: string, weekday?: number): Date {
  // `7` has no minute, which gives `undefined`, fails the comparisons below and so counts as no
  // time.
  const [hour, minute] = String(time).split(':').map(Number)
  const isTime = hour >= 0 && hour < 24 && minute >= 0 && minute < 60
  const now = new Date()
  const next = new Date(now)
  next.setHours(isTime ? hour : 2, isTime ? minute : 0, 0, 0)
  // A run due at this very moment counts as passed; otherwise a timer firing on time would
  // schedule the same run again.
  const passed = now >= next
  if (weekday === undefined) {
    // Moving the date and not adding 24 hours keeps the hour when the clocks change.
    if (passed) next.setDate(next.getDate() + 1)
  } else {
    // From Friday (5) to Tuesday (2) is -3, so 4 days. The same weekday is today, or in 7 days if
    // its time has passed.
    const days = weekday - now.getDay()
    next.setDate(next.getDate() + (days < 0 || (days === 0 && passed) ? days + 7 : days))
  }
  return next
}

export const calculateNextRun = (time: string, weekday?: number): number =>
  Math.max(nextRun(time, weekday).getTime() - Date.now(), 60_000)

/**
 * Nobody waits for this reply, so a failure is noted for later. The clean-up follows a failed run
 * too.
 */
async function runByItself(type: 'daily' | 'weekly'): Promise<void> {
  const reply = await performBackup(getDb(), type)
  if (!reply.success) noteFailure(reply.error)
  await cleanUpByItself()
}

const timeAfter = (delay: number) => formatSlashDateTime(new Date(Date.now() + delay))

const timers: Partial<Record<'daily' | 'weekly' | 'cleanup', NodeJS.Timeout>> = {}

/**
 * Clearing the old timer first keeps one timer per type, however often this is called. `next`
 * waits for the end of the run, so runs set by the same timer do not overlap.
 */
function schedule(type: 'daily' | 'weekly', delay: number, logLine: string, next: () => void) {
  clearTimeout(timers[type])
  timers[type] = setTimeout(() => {
    log.info(logLine)
    void runByItself(type).then(next)
  }, delay)
}

/**
 * Runs again after each daily backup. If the setting was switched off during the run, it returns
 * here and no further timer is set.
 */
function startDailyBackup(): void {
  const { enabled, dailyEnabled, dailyTime } = getConfig()
  if (!enabled || !dailyEnabled) return log.debug('每日备份未启用')
  const delay = calculateNextRun(dailyTime)
  log.info(`每日备份已调度: ${timeAfter(delay)}`)
  schedule(BACKUP_TYPES.DAILY, delay, '执行每日备份...', startDailyBackup)
}

function startWeeklyBackup(): void {
  const { enabled, weeklyEnabled, weeklyTime, weeklyDay } = getConfig()
  if (!enabled || !weeklyEnabled) return log.debug('每周备份未启用')
  const day = weekdayOf(weeklyDay)
  const delay = calculateNextRun(weeklyTime, day)
  log.info(`每周备份已调度: ${weekdayNames[day]} ${timeAfter(delay)}`)
  schedule(BACKUP_TYPES.WEEKLY, delay, '执行每周全量备份...', startWeeklyBackup)
}

function startCleanupTimer(): void {
  clearInterval(timers.cleanup)
  timers.cleanup = setInterval(() => {
    log.debug('执行定期清理检查...')
    void cleanUpByItself()
  }, DAY_MS)
}

/**
 * The clean-up timer does not look at `enabled`, so callers check that first.
 */
function startTimers(): void {
  startDailyBackup()
  startWeeklyBackup()
  startCleanupTimer()
}

/** Whether the last run that was due has made no backup, as on a PC that is off at night. */
function isOverdue(type: 'daily' | 'weekly', time: string, weekday?: number): boolean {
  const due = nextRun(time, weekday)
  // At 10:00 on the 8th, the next run for 02:00 is on the 9th, so the last one was due on the 8th
  // at 02:00.
  due.setDate(due.getDate() - (weekday === undefined ? 1 : 7))
  const newest = newestBackupOf(type)
  return !newest || newest.modified < due
}

export async function makeUpOverdueRuns(): Promise<void> {
  const { enabled, dailyEnabled, dailyTime, weeklyEnabled, weeklyTime, weeklyDay } = getConfig()
  if (!enabled) return
  // `performBackup` answers its own errors; this catches what the steps around it throw, such as
  // looking for the newest backup.
  try {
    // The daily run is awaited, so the weekly one does not copy the database at the same time.
    if (dailyEnabled && isOverdue('daily', dailyTime)) await runByItself('daily')
    if (weeklyEnabled && isOverdue('weekly', weeklyTime, weekdayOf(weeklyDay)))
      await runByItself('weekly')
  } catch (error) {
    log.error('补做备份失败:', error)
    noteFailure(messageOf(error))
  }
}

export function initAutoBackup(db: Connection | null): { success: true; message: string } {
  log.info('初始化自动备份系统...')
  loadConfigFromDb(db)
  if (!getConfig().enabled) {
    log.info('自动备份未启用')
    return { success: true, message: '自动备份未启用' }
  }
  startTimers()
  void cleanUpByItself()
  log.info('自动备份系统初始化完成')
  return { success: true, message: '自动备份已启动' }
}

export function stopAutoBackup(): void {
  // `clearTimeout` also clears the interval of the clean-up. A run already under way goes on.
  for (const timer of Object.values(timers)) clearTimeout(timer)
  log.info('自动备份已停止')
}

type Time = 'dailyTime' | 'weeklyTime'

/** A time that was cleared comes as null, and is the default again. */
export function updateConfig(
  db: Connection | null,
  changed: Omit<AutoBackupConfig, Time> & Record<Time, string | null>,
) {
  log.info('更新自动备份配置...')
  const config = {
    ...changed,
    dailyTime: changed.dailyTime ?? defaults.dailyTime,
    weeklyTime: changed.weeklyTime ?? defaults.weeklyTime,
  }
  // Saving comes first, so if it fails the running timers stay as they are.
  if (!saveConfigToDb(db, config)) return { success: false as const, error: '保存配置失败' }
  // Starting a type that is switched off does not clear its old timer, so all are stopped
  // beforehand.
  stopAutoBackup()
  if (config.enabled) startTimers()
  return { success: true as const, config: getConfig() }
}
