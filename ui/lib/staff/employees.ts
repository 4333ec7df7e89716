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

/** Deleted at head office, kept here by its history alone, and edited by nobody since. */
const dismissed = (account: string) =>
  `(${account}.local_modified IS -2 AND EXISTS (
    SELECT 1 FROM sync_config WHERE key = 'parked:employee:' || ${account}.server_id))`

/** The condition on `employees` for those in force. The store keeps its last owner. */
export const isActiveSql = `(employees.status = 1 AND (NOT ${dismissed('employees')}
  OR (employees.role = '${OWNER}' AND NOT EXISTS (
    SELECT 1 FROM employees o WHERE o.role = '${OWNER}' AND o.status = 1 AND NOT ${dismissed('o')}))))`

export const employeesSql = `
  SELECT id, username, name, role, permissions, ${isActiveSql} AS status, created_at, updated_at, server_id,
    server_id IS NULL
      AND EXISTS (SELECT 1 FROM sync_config WHERE key = 'storeId' AND value <> '') AS renamable
  FROM employees ORDER BY created_at DESC, id DESC`

export const readActiveEmployees = (query: QueryRows) =>
  readRows<Pick<Employee, 'id' | 'name'>>(
    query,
    'SELECT id, name FROM employees WHERE status = 1 ORDER BY id',
  )

export const countOtherActiveOwners = (id: Id) => ({
  sql: `SELECT COUNT(*) AS count FROM employees WHERE role = ? AND ${isActiveSql} AND id <> ?`,
  params: [OWNER, id],
})

export const addEmployee = (row: SqlRow, now: string) =>
  insertInto('employees', { ...row, created_at: now })

/**
 * Changes nothing when the account was changed elsewhere since it was read. One that
 * head office has deleted is in force again only by its status.
 */
export const changeEmployee = (
  { id, updated_at: readAt }: Employee,
  row: SqlRow,
  now: string,
): GuardedStatement => ({
  ...updateRows(
    'employees',
    { status: { sql: isActiveSql }, ...row, updated_at: now },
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
