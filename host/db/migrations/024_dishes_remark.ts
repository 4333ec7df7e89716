/*
 * Adds a nullable remark to dishes; existing dishes start with NULL.
 */
import type { Connection } from '@/host/db/connection'
import { addColumns, logOf } from './helpers'

const log = logOf('024')

export function up(db: Connection): void {
  log('dishes 增加 remark...')
  addColumns(db, log, 'dishes', { remark: 'TEXT' })
}
