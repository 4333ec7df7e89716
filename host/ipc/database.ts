import { statSync } from 'node:fs'
import type { GuardedStatement, SqlParams } from '@/common/sql'
import { getTodayLocalDate } from '@/common/time'
import { backup, get, getDb, getDbPath, query, run, transaction } from '@/host/db'
import { getBackupDir, isPathSafe } from '@/host/utils/backupFiles'
import { answerData, answerDone } from './answer'

interface QueryRequest {
  sql: string
  params?: SqlParams
}

export type CustomerType = 'walk_in' | 'member' | 'reservation'

function setting(key: string): string {
  const row = get<{ value: string | null }>('SELECT value FROM settings WHERE key = ?', [key])
  return row?.value ?? ''
}

const saveSetting = (key: string, value: string) =>
  run('UPDATE settings SET value = ?, updated_at = CURRENT_TIMESTAMP WHERE key = ?', [value, key])

/** Draws the next pickup number; the sequences of all types restart with each local day. */
function nextCustomerNo(requested?: CustomerType) {
  const date = getTodayLocalDate()
  const type = requested === 'member' || requested === 'reservation' ? requested : 'walk_in'
  const prefix = setting(`customer_no_prefix_${type}`) || 'A'
  if (setting('customer_no_last_date') !== date) {
    run(`UPDATE settings SET value = '0', updated_at = CURRENT_TIMESTAMP
      WHERE key GLOB 'customer_no_sequence_*'`)
    saveSetting('customer_no_last_date', date)
  }
  const sequenceKey = `customer_no_sequence_${type}`
  const sequence = (Number.parseInt(setting(sequenceKey), 10) || 0) + 1
  const customerNo = prefix + String(sequence).padStart(4, '0')
  saveSetting(sequenceKey, String(sequence))
  console.log(
    `[CustomerNo] 生成顾客编号: ${customerNo} (类型: ${type}, 日期: ${date}, 序列: ${sequence})`,
  )
  return { customerNo, sequence, date, type, prefix }
}

const countedTables = ['dishes', 'orders', 'members', 'tables', 'employees', 'dish_categories']

function countRows(table: string): number {
  try {
    return getDb().prepare(`SELECT COUNT(*) AS n FROM ${table}`).get<{ n: number }>()!.n
  } catch {
    return 0
  }
}

function databaseInfo() {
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

async function copyDatabase(path: string): Promise<void> {
  if (!isPathSafe(path, getBackupDir())) throw new Error('无效的备份文件路径')
  await backup(path)
}

export const databaseHandlers = {
  'db:query': (request: QueryRequest) =>
    answerData('数据库查询失败', () => query(request.sql, request.params)),
  'db:get': (request: QueryRequest) =>
    answerData('数据库查询失败', () => get(request.sql, request.params)),
  'db:run': (request: QueryRequest) =>
    answerData('数据库执行失败', () => run(request.sql, request.params)),
  'db:transaction': (statements: GuardedStatement[]) =>
    answerDone('事务执行失败', () => transaction(statements)),
  'db:backup': (path: string) => answerDone('数据库备份失败', () => copyDatabase(path)),
  'db:getInfo': () => answerData('获取数据库信息失败', databaseInfo),
  'db:generateCustomerNo': (type?: CustomerType) =>
    answerData('生成顾客编号失败', () => nextCustomerNo(type)),
}
