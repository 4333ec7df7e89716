import type { Connection } from '@/host/db/connection'
import { hasTable } from './helpers'

/** The first digits of a configuration value; a store id may be above 2^53. */
function wholeNumber(db: Connection, key: string): string {
  if (!hasTable(db, 'sync_config')) return '0'
  const row = db
    .prepare('SELECT CAST(value AS TEXT) AS value FROM sync_config WHERE key = ?')
    .get<{ value: string | null }>(key)
  return String(BigInt(/^\s*(\d+)/.exec(row?.value ?? '')?.[1] ?? 0))
}

/** What a coupon number begins with; the coupon's id in eight digits follows. */
export const couponNoPrefix = (db: Connection): string =>
  `CP${wholeNumber(db, 'storeId').padStart(5, '0')}${wholeNumber(db, 'deviceNo').padStart(2, '0')}`
