import type { Id } from '@/common/id'
import type { QueryRows, SqlParams } from '@/common/sql'
import type { SqlExpression } from './sql'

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

const NEWEST_FIRST = 'ORDER BY created_at DESC, id DESC'
const ROWS_AT_ONCE = 10_000

interface NewestRows {
  table: string
  columns?: string
  /** Times, of which the latter does not belong to it. */
  bounds: SqlParams | null
  where: SqlExpression
  most: number
}

/** For tables that every sale adds to: a rare match is sought in pieces. */
export async function readNewestRows<Row>(
  query: QueryRows,
  { table, columns = '*', bounds, where, most }: NewestRows,
): Promise<Row[]> {
  const [from, until] = bounds ?? ['', '9999-12-31']
  const between = '(created_at, id) >= (?, ?) AND (created_at, id) < (?, ?)'
  const start: SqlParams = [from, 0]
  const found: Row[] = []
  for (let end: SqlParams = [until, 0]; end !== start && found.length < most;) {
    const last = await readRow<{ created_at: string; id: Id }>(
      query,
      `SELECT created_at, id FROM ${table} WHERE ${between} ${NEWEST_FIRST} LIMIT 1 OFFSET ?`,
      [...start, ...end, ROWS_AT_ONCE],
    )
    const cut: SqlParams = last ? [last.created_at, last.id] : start
    const rows = await readRows<Row>(
      query,
      `SELECT ${columns} FROM ${table} WHERE ${between} AND (${where.sql}) ${NEWEST_FIRST} LIMIT ?`,
      [...cut, ...end, ...(where.params ?? []), most - found.length],
    )
    found.push(...rows)
    end = cut
  }
  return found
}
