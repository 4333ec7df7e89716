/*
 * Brings a database up to date by walking an ordered list of name and function pairs. Names
 * already in the migrations table are skipped; the others run in list order and are returned
 * beside the list's size. A failure is logged and rethrown, so later entries are not tried.
 */
import type { Connection } from './connection'
import { migrations, type Migration } from './migrations/all'

/** Applies the migrations that the database has not recorded yet, each in one transaction. */
export function runMigrationsOn(
  db: Connection,
  set: readonly Migration[] = migrations,
): { total: number; executed: string[] } {
  const executed: string[] = []
  try {
    db.exec(`CREATE TABLE IF NOT EXISTS migrations (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name VARCHAR(255) NOT NULL UNIQUE,
      executed_at DATETIME DEFAULT CURRENT_TIMESTAMP
    )`)
    const recorded = db.prepare('SELECT 1 FROM migrations WHERE name = ?')
    for (const [name, up] of set) {
      if (recorded.get(name)) continue
      console.log(`[DB-Migration] 执行迁移: ${name}`)
      try {
        db.transaction(() => {
          up(db)
          // Writing the name in the same transaction as up ties the two together: a failing step
          // leaves no record, and the next run tries it again.
          db.prepare('INSERT INTO migrations (name) VALUES (?)').run(name)
        })
      } catch (error) {
        console.error(`[DB-Migration] 迁移失败: ${name}`, error)
        throw error
      }
      executed.push(name)
    }
  } catch (error) {
    console.error('[DB-Migration] Migration process failed:')
    console.error('[DB-Migration] Error:', error)
    console.error('[DB-Migration] Stack:', error instanceof Error ? error.stack : undefined)
    throw error
  }
  const names = executed.length ? `：${executed.join('、')}` : ''
  console.log(
    `[DB-Migration] 迁移就绪：共 ${set.length} 个，本次新执行 ${executed.length} 个${names}`,
  )
  return { total: set.length, executed }
}
