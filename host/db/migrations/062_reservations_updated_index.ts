/*
 * Indexes reservations by updated_at, so that queries for a span of time need not scan the table.
 */
import type { Connection } from '@/host/db/connection'
import { logOf } from './helpers'

const log = logOf('062')

export function up(db: Connection): void {
  db.exec('CREATE INDEX IF NOT EXISTS idx_reservations_updated ON table_reservations (updated_at)')
  log('✓ 索引 idx_reservations_updated 已就绪')
}
