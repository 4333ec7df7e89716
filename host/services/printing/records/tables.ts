import type { Id } from '@/common/id'
import { getDb, runMigrationsOn } from '@/host/db'
import type { Connection } from '@/host/db/connection'
import { up as createRecords } from '@/host/db/migrations/005_add_print_history'
import { ensureSpeedIndexes } from '@/host/db/speedIndexes'
import { cleanHistory } from './history'

const RECORDS_MIGRATION = '005_add_print_history'

function createTables(db: Connection): void {
  // Of no migrations, only their own table is made.
  runMigrationsOn(db, [])
  createRecords(db)
  ensureSpeedIndexes(db)
  db.prepare('INSERT OR IGNORE INTO migrations (name) VALUES (?)').run(RECORDS_MIGRATION)
}

export function forceCreateTables(db: Connection) {
  console.log('[打印管理] 强制创建表...')
  db.transaction(() => createTables(db))
  console.log('[打印管理] ✓ 所有表创建成功')
  return { message: '表创建成功' }
}

export function diagnoseDatabase(db: Connection) {
  const tables = db
    .prepare("SELECT name FROM sqlite_master WHERE type = 'table' ORDER BY name")
    .all<{ name: string }>()
    .map(({ name }) => name)
  const migrations = tables.includes('migrations')
    ? db
        .prepare('SELECT * FROM migrations ORDER BY id')
        .all<{ id: Id; name: string; executed_at: string }>()
    : ['migrations 表不存在']
  return { tables, migrations, dbPath: db.name }
}

/** Notes at the start whether the records are there, for whoever looks into a store's log. */
export function checkPrintRecords(): void {
  try {
    const db = getDb()
    const { tables } = diagnoseDatabase(db)
    console.log('[打印管理] 数据库表检查:')
    for (const table of ['print_history', 'printer_status', 'print_queue']) {
      console.log(`[打印管理]   ${table}: ${tables.includes(table) ? '✓ 存在' : '✗ 不存在'}`)
    }
    const recorded = db
      .prepare('SELECT executed_at FROM migrations WHERE name = ?')
      .get<{ executed_at: string }>(RECORDS_MIGRATION)
    console.log(`[打印管理]   ${RECORDS_MIGRATION}: ${recorded?.executed_at ?? '✗ 未记录'}`)
  } catch (error) {
    console.error('[打印管理] 表检查失败:', error)
  }
}

export async function rebuildDatabase(db: Connection) {
  // Dropping years of rows in one statement would hold up the till.
  await cleanHistory(db, { daysToKeep: 0 }).catch((error: unknown) =>
    console.warn('[打印管理]   ! 删除旧表时出错（可能不存在）:', error),
  )
  db.transaction(() => {
    db.exec(`DROP TABLE IF EXISTS print_queue;
      DROP TABLE IF EXISTS printer_status;
      DROP TABLE IF EXISTS print_history;`)
    createTables(db)
    db.prepare('UPDATE migrations SET executed_at = CURRENT_TIMESTAMP WHERE name = ?').run(
      RECORDS_MIGRATION,
    )
  })
  console.log('[打印管理] ✓ 数据库重建完成')
  return { message: '数据库重建完成' }
}
