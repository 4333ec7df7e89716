import type { Id } from '@/common/id'
import type { GuardedStatement, SqlParams, SqlValue } from '@/common/sql'

/** A value that the database works out; its parameters stand in the order of its marks. */
export interface SqlExpression {
  sql: string
  params?: SqlParams
}

/** Column names beside their values, so that no list of marks has to be counted. */
export type SqlRow = Record<string, SqlValue | SqlExpression>

const isExpression = (value: SqlValue | SqlExpression): value is SqlExpression =>
  typeof value === 'object' && value !== null

const textOf = (value: SqlValue | SqlExpression) => (isExpression(value) ? value.sql : '?')

const paramsOf = (row: SqlRow | (SqlValue | SqlExpression)[]): SqlParams =>
  Object.values(row).flatMap((value) => (isExpression(value) ? (value.params ?? []) : [value]))

/** SQL with its values where they belong; other SQL comes as an expression. */
export const sql = (texts: TemplateStringsArray, ...parts: (SqlValue | SqlExpression)[]) => ({
  sql: texts.reduce((all, text, index) => all + textOf(parts[index - 1]) + text),
  params: paramsOf(parts),
})

/** With a source ("FROM members WHERE id = ?") one row is written for each that is found there. */
export const insertInto = (table: string, row: SqlRow, source?: SqlExpression) => ({
  sql: `INSERT INTO ${table} (${Object.keys(row).join(', ')})
        SELECT ${Object.values(row).map(textOf).join(', ')} ${source?.sql ?? ''}`,
  params: [...paramsOf(row), ...(source?.params ?? [])],
})

export const updateRows = (table: string, row: SqlRow, where: SqlExpression) => ({
  sql: `UPDATE ${table}
        SET ${Object.entries(row)
          .map(([column, value]) => `${column} = ${textOf(value)}`)
          .join(', ')}
        WHERE ${where.sql}`,
  params: [...paramsOf(row), ...(where.params ?? [])],
})

export const updateById = (table: string, id: Id, row: SqlRow) =>
  updateRows(table, row, { sql: 'id = ?', params: [id] })

export const deleteById = (table: string, id: Id) => ({
  sql: `DELETE FROM ${table} WHERE id = ?`,
  params: [id],
})

/** What an edit has to write: a value written back unchanged would undo what came meanwhile. */
export const changedColumns = (before: Record<string, SqlValue>, after: Record<string, SqlValue>) =>
  Object.fromEntries(Object.entries(after).filter(([column, value]) => value !== before[column]))

/** The row that this transaction has just inserted, also after its children were. */
export const newestIdOf = (table: string): SqlExpression => ({
  sql: `(SELECT MAX(id) FROM ${table})`,
})

/** The marks of an `IN (…)` list. */
export const marksFor = (values: unknown[]): string => values.map(() => '?').join(', ')

export const noSuchRow = '记录不存在或已删除'

/** A write that finds no row is a failure, in its own words if it has them. */
export const mustChangeRow = (
  statement: GuardedStatement,
  errorMessage = statement.errorMessage ?? noSuchRow,
): GuardedStatement => ({ minChanges: 1, ...statement, errorMessage })

const rounded =
  (places: number) =>
  (column: string, change = '') =>
    `ROUND(COALESCE(${column}, 0) ${change}, ${places})`

/** A stored balance with its change ("- ?"); unrounded, ¥73.40 would not pay for ¥73.40. */
export const moneySql = rounded(2)

/** Stock and weighed quantities. */
export const quantitySql = rounded(3)

/** The value of `local_modified` for a change that head office need not hear of. */
export const passThroughSql = 'CASE local_modified WHEN 0 THEN -1 ELSE local_modified END'

export const orderIdOf = (orderNo: string): SqlExpression => ({
  sql: '(SELECT id FROM orders WHERE order_no = ?)',
  params: [orderNo],
})

/** A member deleted meanwhile leaves the order without one, not with a broken reference. */
export const presentMemberId = (id: Id | null | undefined): SqlExpression => ({
  sql: '(SELECT id FROM members WHERE id = ?)',
  params: [id ?? null],
})

/** The condition on `orders` for those from the online inbox: `isOnlineOrder`. */
export const isOnlineSql = `remark LIKE '[在线%'`

/** Those that are neither paid nor cancelled. */
export const isOpenSql = `status IN ('pending', 'confirmed')`

/** Those that were paid and not wholly refunded. */
export const isSoldSql = `status IN ('completed', 'partial_refunded')`

/** The condition on `order_items` for lines that were not returned. */
export const isLiveLineSql = 'COALESCE(status, 0) <> 2'

/** The same, also without those that carry only the mark of a return. */
export const isUnreturnedSql = `${isLiveLineSql} AND COALESCE(is_returned, 0) <> 1`

/** Makes a typed text a pattern in which `%` and `_` stand for themselves (with ESCAPE '\'). */
export const likePattern = (text: string): string => `%${text.replace(/[\\%_]/g, '\\$&')}%`
