/*
 * Writes entries to the operation log. `addLog` takes plain text and fills in who is signed in,
 * while `logOperation` takes structured details and the employee it is given. Both end in
 * `insert`, which adds the local time and runs the statement. The helpers for logins, logouts and
 * changes are `logOperation` with the type already chosen.
 */
import type { Id } from '../../common/id'
import { formatLocalDateTime } from '../../common/time'
import { describeOperation, insertLogRow, type OperationLogRow } from '../lib/operationLogRow'
import { operationTypeOf, type OperationType } from '../lib/operationType'
import { dbRun } from './database'
import { getCurrentOperatorId, getCurrentOperatorName } from './user'

/** A log entry that cannot be written never troubles the action that it tells of. */
async function insert(row: OperationLogRow): Promise<void> {
  const { sql, params } = insertLogRow(row, formatLocalDateTime(new Date()))
  // The reply is not looked at, so a refused write goes unnoticed by the caller.
  await dbRun(sql, params)
}

/** Records what somebody did; operator and employee default to who is signed in. */
export function addLog(entry: {
  module: string
  action: string
  content?: string
  operator?: string | null
  employeeId?: Id | null
  type?: OperationType
}): Promise<void> {
  // Null and undefined fall back on the signed-in operator, but an empty operator name is kept.
  // Without a type, it is worked out from the action.
  return insert({
    employeeId: entry.employeeId ?? getCurrentOperatorId(),
    type: entry.type || operationTypeOf(entry.action),
    module: entry.module,
    action: entry.action,
    details: describeOperation(entry.content ?? '', entry.operator ?? getCurrentOperatorName()),
  })
}

/** Records structured details, which are kept as JSON. */
export function logOperation(operation: {
  type: OperationType
  module: string
  action: string
  employeeId: Id | null
  details?: unknown
}): Promise<void> {
  // A missing employee stays null here and is not replaced by who is signed in. Missing details
  // are stored as null, not as the text "null", while 0 or false are still written as JSON.
  return insert({
    ...operation,
    employeeId: operation.employeeId || null,
    details: operation.details == null ? null : JSON.stringify(operation.details),
  })
}

export const logLogin = (employeeId: Id, name: string) =>
  logOperation({ type: 'login', module: '系统', action: `${name} 登录系统`, employeeId })

export const logLogout = (employeeId: Id, name: string) =>
  logOperation({ type: 'logout', module: '系统', action: `${name} 退出系统`, employeeId })

/**
 * Fixes the type first, so that the three functions below share one signature.
 */
const logAs =
  (type: 'create' | 'update' | 'delete') =>
  (module: string, action: string, employeeId: Id | null, details: unknown = null) =>
    logOperation({ type, module, action, employeeId, details })

export const logCreate = logAs('create')
export const logUpdate = logAs('update')
export const logDelete = logAs('delete')
