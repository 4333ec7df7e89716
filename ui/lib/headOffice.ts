import type { Id } from '@/common/id'

export const isHeadOfficeRow = (row: { server_id?: Id | null }): boolean =>
  row.server_id != null && row.server_id !== ''

/** Of what `row` names by an id: rows of head office's name it by the one it has up there. */
export const namedSql = (column: string, table: string, row: string, id: string): string =>
  `(SELECT t.${column} FROM ${table} t
    WHERE t.id = ${id} OR (${row}.server_id IS NOT NULL AND t.server_id = ${id})
    ORDER BY t.id = ${id} LIMIT 1)`

export const headOfficeOnly = '该记录由总部下发，门店仅可停用；编辑/删除请由总部操作'
