/*
 * Shifts the backfilled payment rows by eight hours; the changed extra_data keeps a second run
 * from matching them again.
 */
import type { Connection } from '@/host/db/connection'
import { change, logOf } from './helpers'

const log = logOf('059')

export function up(db: Connection): void {
  // A row of 20:00 becomes 04:00 of the next day.
  const moved = change(
    db,
    `UPDATE payment_transactions
      SET created_at = datetime(created_at, '+8 hours'),
        extra_data = '{"source":"legacy_backfill","legacy_localtime_fixed":1}'
      WHERE transaction_no LIKE 'LEGACY-%' AND extra_data = '{"source":"legacy_backfill"}'`,
  )
  if (moved > 0) log(`✓ ${moved} 条补写流水的时间改为本地时间`)
}
