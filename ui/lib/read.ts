import type { Id } from '@/common/id'
import type { QueryRows, SqlParams } from '@/common/sql'

/** How every rule reads: a failed read throws its reason, so it is never taken for "none". */
export async function readRows<Row>(
  query: QueryRows,
  sql: string,
  params: SqlParams = [],
): Promise<Row[]> {
  const reply = await query<Row>(sql, params)
  if (!reply.success) throw new Error(reply.error || '读取数据失败')
  return reply.data ?? []
}

export const readRow = async <Row>(
  query: QueryRows,
  sql: string,
  params: SqlParams = [],
): Promise<Row | undefined> => (await readRows<Row>(query, sql, params))[0]

/** Asked before a row is inserted: what it returns tells later whether that one stands. */
export async function watchForRow(
  query: QueryRows,
  table: string,
  where: { sql: string; params: SqlParams },
) {
  const last = await readRow<{ id: Id | null }>(query, `SELECT MAX(id) AS id FROM ${table}`)
  const sql = `SELECT 1 FROM ${table} WHERE id > ? AND ${where.sql}`
  return async () => !!(await readRow(query, sql, [last?.id ?? 0, ...where.params]))
}
