import type { Id } from '@/common/id'
import type { GuardedStatement } from '@/common/sql'
import { insertInto } from '@/ui/lib/sql'

export type OperationType = 'create' | 'update' | 'delete' | 'login' | 'logout' | 'fund' | 'query'

/** The kind of an operation by the wording of its action; the first match decides. */
const wording: [OperationType, RegExp][] = [
  ['create', /新增|创建|添加|注册/],
  ['update', /修改|更新|编辑/],
  ['delete', /删除|移除/],
  ['login', /登录/],
  ['logout', /登出|退出/],
  ['fund', /充值|退款|退菜|结账|收款|交班|抹零|免单|拒单|押金/],
]

interface Operation {
  employeeId: Id | null
  module: string
  action: string
}

export const insertLogRow = (
  row: Operation & { type: OperationType; details: string | null },
  now: string,
): GuardedStatement =>
  insertInto('operation_logs', {
    employee_id: row.employeeId,
    type: row.type || 'query',
    module: row.module || '未知',
    action: row.action || '未知操作',
    details: row.details,
    ip_address: '127.0.0.1',
    created_at: now,
  })

/** What somebody did, in words; also part of transactions that must not stand without their entry. */
export const insertLogEntry = (
  entry: Operation & { content?: string; operator: string | null; type?: OperationType },
  now: string,
): GuardedStatement => {
  const { content = '', operator, action } = entry
  const type = entry.type || wording.find(([, words]) => words.test(action))?.[0] || 'query'
  const details = content + (operator ? ` (操作员: ${operator})` : '') || null
  return insertLogRow({ ...entry, type, details }, now)
}
