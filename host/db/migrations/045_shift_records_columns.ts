/*
 * Adds status, cash and time columns to shift_records and completes the rows that were there
 * before them.
 */
import type { Connection } from '@/host/db/connection'
import { addColumns, change, hasTable, logOf } from './helpers'

const log = logOf('045')

/** Must never run twice: open shifts have no start time, and would all be closed. */
export function up(db: Connection): void {
  if (!hasTable(db, 'shift_records')) {
    log('shift_records 表不存在，跳过')
    return
  }
  addColumns(db, log, 'shift_records', {
    status: "VARCHAR(20) DEFAULT 'closed'",
    reserve_amount: 'DECIMAL(10,2) DEFAULT 0',
    expected_cash: 'DECIMAL(10,2)',
    actual_cash: 'DECIMAL(10,2)',
    difference_amount: 'DECIMAL(10,2)',
    end_employee_id: 'INTEGER',
    start_time: 'DATETIME',
    end_time: 'DATETIME',
    updated_at: 'DATETIME',
  })
  // On new columns old rows read status closed but have NULL start_time and updated_at, so the
  // condition picks them up. Times already present are kept; a missing updated_at takes end_time,
  // or created_at if that is NULL too.
  const closed = change(
    db,
    `UPDATE shift_records
      SET status = 'closed',
        reserve_amount = COALESCE(reserve_amount, 0),
        start_time = COALESCE(start_time, created_at),
        updated_at = COALESCE(updated_at, end_time, created_at)
      WHERE status IS NULL OR updated_at IS NULL OR start_time IS NULL`,
  )
  log(`✓ 存量班次已补齐 ${closed} 条`)
}
