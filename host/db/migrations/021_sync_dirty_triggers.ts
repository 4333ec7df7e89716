/*
 * Creates the dirty and clean triggers on the tables of firstSyncedTables.
 */
import type { Connection } from '@/host/db/connection'
import { attempt, columnsOf, hasTable, logOf } from './helpers'
import { createCleanTriggers, createDirtyTriggers, firstSyncedTables } from './sync'

const log = logOf('021')

export function up(db: Connection): void {
  for (const table of firstSyncedTables) {
    // Migration 019 goes on when a column fails, so a table can exist here without local_modified.
    if (!hasTable(db, table) || !columnsOf(db, table).includes('local_modified')) {
      log(`表 ${table} 不存在或缺少同步字段，跳过`)
      continue
    }
    attempt(db, log, `✗ ${table} 触发器创建失败:`, () => {
      createDirtyTriggers(db, table, { stamped: false })
      createCleanTriggers(db, table)
    })
  }
}
