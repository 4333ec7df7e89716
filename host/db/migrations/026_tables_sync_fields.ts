/*
 * Adds updated_at to six tables and fills it from a time the rows already have. The table named
 * tables then gets the full set of sync columns, a filled time and stamping triggers.
 */
import type { Connection } from '@/host/db/connection'
import { addColumns, columnsOf, hasTable, logOf, reported } from './helpers'
import { createStampingTriggers, fillUpdatedAt, syncColumnsWithTime } from './sync'

const log = logOf('026')

const timedTables = [
  'orders',
  'member_gifts',
  'points_exchange_records',
  'order_item_refunds',
  'order_item_additions',
  'order_additional_fees',
]

export function up(db: Connection): void {
  reported(log, '✗ updated_at 添加失败:', () => {
    for (const table of timedTables) {
      if (!hasTable(db, table)) {
        log(`表 ${table} 不存在，跳过`)
        continue
      }
      const present = columnsOf(db, table)
      // A column that was already there is not filled again, so its times stay.
      if (addColumns(db, log, table, { updated_at: 'DATETIME' }).length === 0) continue
      // The first name in this order that the table has wins: created_at goes before refund_time,
      // and NULL is passed when none is present.
      const source = ['created_at', 'refund_time', 'add_time'].find((name) =>
        present.includes(name),
      )
      // Marks every row for upload on purpose: head office has none of this history.
      fillUpdatedAt(db, table, source ?? 'NULL')
    }
  })

  if (!hasTable(db, 'tables')) {
    log('表 tables 不存在，跳过')
    return
  }
  addColumns(db, log, 'tables', syncColumnsWithTime)
  fillUpdatedAt(db, 'tables')
  createStampingTriggers(db, 'tables')
}
