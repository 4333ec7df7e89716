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
