/*
 * Adds a nullable refund_no to orders; existing orders start with NULL.
 */
import type { Connection } from '@/host/db/connection'
import { addColumns, logOf } from './helpers'

const log = logOf('023')

export function up(db: Connection): void {
  log('orders 增加 refund_no...')
  addColumns(db, log, 'orders', { refund_no: 'VARCHAR(64)' })
}
