/*
 * Adds an is_optional column to combo items, with existing rows reading 0.
 */
import type { Connection } from '@/host/db/connection'
import { addColumns, logOf } from './helpers'

const log = logOf('061')

export function up(db: Connection): void {
  addColumns(db, log, 'combo_package_items', { is_optional: 'INTEGER DEFAULT 0' })
}
