import { defaultAutoBackup as defaults, type AutoBackupConfig } from '@/common/autoBackupConfig'
import { formatLocalDateTime } from '@/common/time'
import type { Connection } from '@/host/db/connection'
import { readSetting } from '@/host/db/readSetting'
import { createLogger } from '@/host/utils/log'

export const log = createLogger('AutoBackup')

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

export function loadConfigFromDb(db: Connection | null): void {
  if (!db) return
  try {
    const config = settings.map(([field, key]) => {
      const value = readSetting(db, key)
      return [field, value == null ? defaults[field] : parse(value, defaults[field])]
    })
    currentConfig = Object.fromEntries(config) as AutoBackupConfig
    log.debug('加载自动备份配置:', currentConfig)
  } catch (error) {
    log.error('加载配置失败:', error)
  }
}

export function saveConfigToDb(db: Connection | null, config: AutoBackupConfig): boolean {
  try {
    if (!db) throw new Error('数据库未连接')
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
