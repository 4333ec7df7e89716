/*
 * Adds category, discount rate and full-gift activity to order_items; existing lines read a
 * discount_rate of 10.
 */
import type { Connection } from '@/host/db/connection'
import { addColumns, logOf } from './helpers'

const log = logOf('022')

export function up(db: Connection): void {
  log('order_items 补充营销上下文字段...')
  addColumns(db, log, 'order_items', {
    category_id: 'INTEGER',
    discount_rate: 'REAL DEFAULT 10',
    full_gift_activity_id: 'INTEGER',
  })
}
