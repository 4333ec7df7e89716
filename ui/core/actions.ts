import { ElMessage } from 'element-plus'
import type { VNode } from 'vue'
import { messageOf } from '@/common/error'
import type { GuardedStatement } from '@/common/sql'
import { brokenKey } from '@/ui/lib/plainReason'
import { mustChangeRow } from '@/ui/lib/sql'
import type { PermissionCode } from '@/ui/lib/staff/permissions'
import { dbTransaction } from './database'
import { confirmAction, type QuestionOptions } from './dialogs'
import { addLog, type LogEntry } from './staff/operationLog'
import { checkPermission } from './staff/permissionGuard'

export { leaveToStaff } from './leftToStaff'

/** A rule says no. */
export function refuse(reason: string): false {
  ElMessage.warning(reason)
  return false
}

/** `failure` is what stands before the reason, its colon included. */
export function fail(failure: string, reason: string | undefined): false {
  ElMessage.error(failure + (reason || '未知错误'))
  return false
}

/** Tells what was thrown, and leaves its trace in the log. */
export function failWithError(failure: string, error: unknown): false {
  console.error(failure, error)
  return fail(failure, messageOf(error))
}

export function succeed(message: string | undefined, log?: LogEntry): true {
  if (message) ElMessage.success(message)
  if (log) void addLog(log)
  return true
}

/** A single statement has to change a row; a list brings its own guards. */
type Write = GuardedStatement | GuardedStatement[]

interface Action {
  right?: PermissionCode
  question?: QuestionOptions & { text: string | VNode }
  /** A function may read first: it fails by throwing, and ends the action with `refuse`. */
  write: Write | (() => Write | false | Promise<Write | false>)
  failure: string
  /** Said in place of the failure when a unique value is taken. */
  ifTaken?: string
  /** Said in place of the failure when other rows still refer to this one. */
  ifInUse?: string
  success?: string
  log?: LogEntry
  /** Also follows a failed write, which often means that the rows on screen are old. */
  reload?: () => unknown
}

function tellFailure({ failure, ifTaken, ifInUse }: Action, reason: string): false {
  const broken = brokenKey(reason)
  if (ifTaken && broken === 'unique') return fail('', ifTaken)
  if (ifInUse && broken === 'foreign') return refuse(ifInUse)
  return fail(failure, reason)
}

/** Asks for the right, then the user, writes in one transaction and tells how it went. */
export async function act(action: Action): Promise<boolean> {
  const { right, question, write } = action
  if (right && !(await checkPermission(right))) return false
  if (question && !(await confirmAction(question.text, question))) return false

  let statements: Write | false
  try {
    statements = typeof write === 'function' ? await write() : write
  } catch (error) {
    return failWithError(action.failure, error)
  }
  if (!statements) return false

  const reply = await dbTransaction(
    Array.isArray(statements) ? statements : [mustChangeRow(statements)],
  )
  const done = reply.success
    ? succeed(action.success, action.log)
    : tellFailure(action, reply.error)
  await action.reload?.()
  return done
}
