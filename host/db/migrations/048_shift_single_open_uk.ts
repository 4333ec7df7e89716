/*
 * Allows at most one open shift, first closing surplus ones and then building a unique index.
 */
import type { Connection } from '@/host/db/connection'
import { change, hasTable, logOf } from './helpers'

const log = logOf('048')

export function up(db: Connection): void {
  if (!hasTable(db, 'shift_records')) {
    log('shift_records 表不存在，跳过')
    return
  }
  const { open } = db
    .prepare("SELECT COUNT(*) AS open FROM shift_records WHERE status = 'open'")
    .get<{ open: number }>()!
  if (open > 1) {
    console.warn(`[Migration 048] ⚠ 存量 ${open} 条 open 班次，保留最新一条，其余近似闭合`)
    // With open shifts 3, 7 and 9, shift 9 stays open.
    change(
      db,
      `UPDATE shift_records
        SET status = 'closed',
          end_time = COALESCE(end_time, datetime('now', 'localtime')),
          updated_at = datetime('now', 'localtime')
        WHERE status = 'open'
          AND id <> (SELECT MAX(id) FROM shift_records WHERE status = 'open')`,
    )
  }
  // The index covers just the open rows, which share one key, so a second open shift is refused.
  // Building it before the closing would fail on surplus rows.
  db.exec(`CREATE UNIQUE INDEX IF NOT EXISTS uk_shift_records_open
    ON shift_records (status) WHERE status = 'open'`)
  log('✓ 唯一索引 uk_shift_records_open 已就绪')
}
