import type { Id } from '../../common/id'
import type { GuardedStatement } from '../../common/sql'
import type { OperationType } from './operationType'
import { insertInto } from './sql'

export interface OperationLogRow {
  employeeId: Id | null
  type: OperationType
  module: string
  action: string
  details: string | null
}

/** A row of the operation log, for those that must stand or fall with what they tell of. */
export const insertLogRow = (
  { employeeId, type, module, action, details }: OperationLogRow,
  now: string,
): GuardedStatement =>
  insertInto('operation_logs', {
    employee_id: employeeId,
    type,
    module,
    action,
    details,
    ip_address: '127.0.0.1',
    created_at: now,
  })

export const describeOperation = (content: string, operator: string | null): string | null =>
  content + (operator ? ` (操作员: ${operator})` : '') || null
