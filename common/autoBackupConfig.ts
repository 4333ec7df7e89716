export interface AutoBackupConfig {
  enabled: boolean
  dailyEnabled: boolean
  /** "HH:mm", as the weekly time. */
  dailyTime: string
  weeklyEnabled: boolean
  /** From 0, Sunday, to 6. A number is null when what was saved is none. */
  weeklyDay: number | null
  weeklyTime: string
  retentionDays: number | null
  maxBackups: number | null
}

export const defaultAutoBackup: AutoBackupConfig = {
  enabled: false,
  dailyEnabled: true,
  dailyTime: '02:00',
  weeklyEnabled: true,
  weeklyDay: 0,
  weeklyTime: '03:00',
  retentionDays: 30,
  maxBackups: 100,
}
