import type { CustomerType } from '@/common/customerNo'
import type { GuardedStatement, SqlParams } from '@/common/sql'
import { get, query, run, transaction } from '@/host/db'
import { nextCustomerNo } from '@/host/db/customerNo'
import { databaseInfo } from '@/host/db/info'
import { createAt } from '@/host/services/backup/backups'
import { answerData, answerDone } from './answer'

interface QueryRequest {
  sql: string
  params?: SqlParams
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
  'db:backup': (path: string) => answerDone('数据库备份失败', () => createAt(path)),
  'db:getInfo': () => answerData('获取数据库信息失败', databaseInfo),
  'db:generateCustomerNo': (type?: CustomerType) =>
    answerData('生成顾客编号失败', () => nextCustomerNo(type)),
}
