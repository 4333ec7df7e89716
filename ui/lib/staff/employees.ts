import type { Id } from '@/common/id'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { readRows } from '@/ui/lib/read'
import { insertInto, updateRows, type SqlRow } from '@/ui/lib/sql'
import { OWNER } from './permissions'

export interface Employee {
  id: Id
  username: string
  name: string
  role: string
  permissions: string | null
  status: number
  created_at: string | null
  updated_at: string | null
  server_id: Id | null
  /** Head office may refuse the name, which another till of the store has given too. */
  renamable: 0 | 1
}

export const employeesSql = `
  SELECT id, username, name, role, permissions, status, created_at, updated_at, server_id,
    server_id IS NULL
      AND EXISTS (SELECT 1 FROM sync_config WHERE key = 'storeId' AND value <> '') AS renamable
  FROM employees ORDER BY created_at DESC, id DESC`

export const readActiveEmployees = (query: QueryRows) =>
  readRows<Pick<Employee, 'id' | 'name'>>(
    query,
    'SELECT id, name FROM employees WHERE status = 1 ORDER BY id',
  )

export const countOtherActiveOwners = (id: Id) => ({
  sql: 'SELECT COUNT(*) AS count FROM employees WHERE role = ? AND status = 1 AND id <> ?',
  params: [OWNER, id],
})

export const addEmployee = (row: SqlRow, now: string) =>
  insertInto('employees', { ...row, created_at: now })

/** Changes nothing when the account was changed elsewhere since it was read. */
export const changeEmployee = (
  { id, updated_at: readAt }: Employee,
  row: SqlRow,
  now: string,
): GuardedStatement => ({
  ...updateRows(
    'employees',
    { ...row, updated_at: now },
    readAt
      ? { sql: 'id = ? AND updated_at = ?', params: [id, readAt] }
      : { sql: 'id = ?', params: [id] },
  ),
  minChanges: 1,
})

/**
 * An account that head office knows would stay usable at the other tills, also when it became known
 * after the list was read.
 */
export const deleteUnsharedEmployee = (id: Id) => ({
  sql: 'DELETE FROM employees WHERE id = ? AND server_id IS NULL AND local_modified NOT IN (0, 2)',
  params: [id],
})
