import type { Id } from '@/common/id'

export const isHeadOfficeRow = (row: { server_id?: Id | null }): boolean =>
  row.server_id != null && row.server_id !== ''

export const headOfficeOnly = '该记录由总部下发，门店仅可停用；编辑/删除请由总部操作'
