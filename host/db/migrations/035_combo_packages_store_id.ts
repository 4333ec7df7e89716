/*
 * Adds a nullable store_id to combo_packages; existing packages start with NULL.
 */
import type { Connection } from '@/host/db/connection'
import { addColumns, logOf } from './helpers'

const log = logOf('035')

export function up(db: Connection): void {
  addColumns(db, log, 'combo_packages', { store_id: 'INTEGER' })
}
