import type { Id } from '@/common/id'
import { isRecord } from '@/common/json'
import type { GuardedStatement } from '@/common/sql'
import { localNow } from '@/common/time'
import { dbQuery, dbRun, dbTransaction, isRefusal } from '@/ui/core/database'
import { readRow } from '@/ui/lib/read'
import { insertLogEntry, insertLogRow, type OperationType } from '@/ui/lib/staff/operationLogRow'
import { getCurrentOperatorId, getCurrentOperatorName } from './signedIn'

/** A log entry that cannot be written never troubles the action that it tells of. */
const writer =
  <Entry>(name: string, failure: string, statementOf: (entry: Entry) => GuardedStatement) =>
  async (entry: Entry): Promise<void> => {
    if (!isRecord(entry)) return console.error(`${name}: 参数必须是对象`)
    try {
      const { sql, params } = statementOf(entry)
      await dbRun(sql, params)
    } catch (error) {
      console.error(failure, error)
    }
  }

export interface LogEntry {
  module: string
  action: string
  content?: string
  operator?: string | null
  employeeId?: Id | null
  type?: OperationType
}

export const entriesOf = (module: string) => (action: string, content: string) => ({
  module,
  action,
  content,
})

/** For an action whose transaction must not stand without its entry. */
export function logStatement(entry: LogEntry, at = localNow()): GuardedStatement {
  const operator = entry.operator ?? getCurrentOperatorName()
  const employeeId = entry.employeeId ?? getCurrentOperatorId()
  return insertLogEntry({ ...entry, operator, employeeId }, at)
}

/** Records what somebody did; operator and employee default to who is signed in. */
export const addLog = writer('addLog', '记录日志失败:', (entry: LogEntry) => logStatement(entry))

/** An entry for its action's own transaction: when the answer is lost, it tells whether that stands. */
export async function prepareReceipt(entry: LogEntry & { content: string }) {
  const at = localNow()
  const last = await readRow<{ id: Id | null }>(dbQuery, 'SELECT MAX(id) AS id FROM operation_logs')
  const find = () =>
    readRow(
      dbQuery,
      'SELECT 1 FROM operation_logs WHERE id > ? AND +created_at = ? AND instr(details, ?) = 1',
      [last?.id ?? 0, at, entry.content],
    )
  return { statement: logStatement(entry, at), isWritten: async () => !!(await find()) }
}

type Receipt = Awaited<ReturnType<typeof prepareReceipt>>

/** Throws why nothing was written. Where only the answer was lost, what follows still has to follow. */
export async function runWithReceipt(
  statements: GuardedStatement[],
  { statement, isWritten }: Receipt,
): Promise<void> {
  const reply = await dbTransaction([...statements, statement])
  if (reply.success) return
  const isLost = !isRefusal(reply.error, statements)
  if (!isLost || !(await isWritten().catch(() => false))) throw new Error(reply.error)
}

interface Operation {
  type: OperationType
  module: string
  action: string
  employeeId: Id | null
  details?: unknown
}

/** Records structured details, which are kept as JSON. */
export const logOperation = writer('logOperation', '记录操作日志失败:', (operation: Operation) => {
  const details = operation.details == null ? null : JSON.stringify(operation.details)
  const employeeId = operation.employeeId || null
  return insertLogRow({ ...operation, employeeId, details }, localNow())
})

export const logLogin = (employeeId: Id, name: string) =>
  logOperation({ type: 'login', module: '系统', action: `${name} 登录系统`, employeeId })

export const logLogout = (employeeId: Id, name: string) =>
  logOperation({ type: 'logout', module: '系统', action: `${name} 退出系统`, employeeId })

const logAs =
  (type: 'create' | 'update' | 'delete') =>
  (module: string, action: string, employeeId: Id | null, details: unknown = null) =>
    logOperation({ type, module, action, employeeId, details })

export const logCreate = logAs('create')
export const logUpdate = logAs('update')
export const logDelete = logAs('delete')
