import { messageOf } from '@/common/error'
import type { Id } from '@/common/id'
import type { GuardedStatement, SqlParams } from '@/common/sql'
import type { Reply } from '@/host/bridge/reply'
import { plainReason } from '@/ui/lib/plainReason'
import { createLogger } from './log'

const log = createLogger('DB')

/** A call that never reached the host answers like one that failed there, so no page has to catch. */
async function answer<Data>(
  failure: string,
  call: () => Promise<Reply<Data>>,
): Promise<Reply<Data>> {
  try {
    const reply = await call()
    return reply.success ? reply : { ...reply, error: plainReason(reply.error) }
  } catch (error) {
    log.error(failure, error)
    return { success: false, error: messageOf(error) }
  }
}

type Row = Record<string, unknown>

export const dbQuery = <T = Row>(sql: string, params: SqlParams = []): Promise<Reply<T[]>> =>
  answer('数据库查询失败:', () => window.mensaro.db.query(sql, params) as Promise<Reply<T[]>>)

/** Without a row it still succeeds, and `data` is absent. */
export const dbGet = <T = Row>(
  sql: string,
  params: SqlParams = [],
): Promise<Reply<T | undefined>> =>
  answer(
    '数据库查询失败:',
    () => window.mensaro.db.get(sql, params) as Promise<Reply<T | undefined>>,
  )

export const dbRun = (
  sql: string,
  params: SqlParams = [],
): Promise<Reply<{ changes: number; lastInsertRowid: Id }>> =>
  answer('数据库执行失败:', () => window.mensaro.db.run(sql, params))

export const dbTransaction = (statements: GuardedStatement[]): Promise<Reply> =>
  answer('事务执行失败:', () => window.mensaro.db.transaction(statements))

/** A guard says no, and nothing was written; after any other failure only the answer may be lost. */
export const isRefusal = (error: string, statements: GuardedStatement[]): boolean =>
  statements.some(({ errorMessage }) => errorMessage === error)
