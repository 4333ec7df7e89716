import { statSync } from 'node:fs'
import { get, getDb, getDbPath } from '.'

const countedTables = ['dishes', 'orders', 'members', 'tables', 'employees', 'dish_categories']

function countRows(table: string): number {
  try {
    return getDb().prepare(`SELECT COUNT(*) AS n FROM ${table}`).get<{ n: number }>()!.n
  } catch {
    return 0
  }
}

export function databaseInfo() {
  const path = getDbPath()
  const { tableCount } = get<{ tableCount: number }>(
    `SELECT COUNT(*) AS tableCount FROM sqlite_master
      WHERE type = 'table' AND name NOT GLOB 'sqlite_*'`,
  )!
  return {
    size: statSync(path, { throwIfNoEntry: false })?.size ?? 0,
    tableCount,
    totalRecords: countedTables.reduce((sum, table) => sum + countRows(table), 0),
    path,
  }
}
