import { formatSlashDateTime } from '@/common/time'

/** The newest file tells it, timed backups included; what was noted counts once no file is left. */
export const lastBackupTime = (newest: string | undefined, noted: string): string =>
  newest ? formatSlashDateTime(new Date(newest)) : noted
