import { ElMessage } from 'element-plus'
import { sameId } from '@/common/id'
import { formatLocalDateTime } from '@/common/time'
import { dbGet, dbRun, dbTransaction } from '@/ui/core/database'
import { confirmAction } from '@/ui/core/dialogs'
import { addLog } from '@/ui/core/staff/operationLog'
import { checkPermission } from '@/ui/core/staff/permissionGuard'
import { hasPermission } from '@/ui/core/staff/permissions'
import { getCurrentUserId, getCurrentUserRole } from '@/ui/core/staff/user'
import type { SqlRow } from '@/ui/lib/sql'
import {
  addEmployee,
  changeEmployee,
  countOtherActiveOwners,
  deleteUnsharedEmployee,
  type Employee,
} from '@/ui/lib/staff/employees'
import { hashPassword } from '@/ui/lib/staff/password'
import {
  permissionSummary,
  roleDefaultBuckets,
  type PermissionBuckets,
} from '@/ui/lib/staff/permissionBuckets'
import { OWNER } from '@/ui/lib/staff/permissions'

export interface EmployeeFields {
  name: string
  username: string
  password: string
  role: string
  status: number
}

export const isSelf = (employee: Employee) => sameId(employee.id, getCurrentUserId())
export const isOwner = () => getCurrentUserRole() === OWNER
export const canManage = () => hasPermission('manage_employees')

const now = () => formatLocalDateTime(new Date())

/** Only an owner may touch an owner's account. */
const isOutOfReach = (employee: Employee) => employee.role === OWNER && !isOwner()

export function canActOn(
  employee: Employee,
  action: 'edit' | 'permission' | 'status' | 'delete',
): boolean {
  if (!canManage() || isOutOfReach(employee)) return false
  return action === 'edit' || action === 'permission' || !isSelf(employee)
}

function refuse(reason: string): false {
  ElMessage.warning(reason)
  return false
}

function fail(what: string, reason: string): false {
  ElMessage.error(`${what}失败：${reason || '未知错误'}`)
  return false
}

async function mayReach(employee: Employee, refusal: string): Promise<boolean> {
  if (!(await checkPermission('manage_employees'))) return false
  if (!isOutOfReach(employee)) return true
  ElMessage.error(refusal)
  return false
}

export const mayEdit = (employee: Employee) => mayReach(employee, '老板账号仅老板本人可编辑')
export const mayConfigure = (employee: Employee) =>
  mayReach(employee, '老板账号的权限仅老板本人可配置')

function succeed(message: string, action: string, content: string): true {
  ElMessage.success(message)
  void addLog({ module: '员工管理', action, content })
  return true
}

/** Without an active owner nobody could manage the staff any more; the answer is the refusal. */
async function lastActiveBossGuard(employee: Employee, verb: string): Promise<string | null> {
  if (employee.role !== OWNER) return null
  const { sql, params } = countOtherActiveOwners(employee.id)
  const others = await dbGet<{ count: number }>(sql, params)
  if (others.data?.count) return null
  return `「${employee.name}」是唯一启用中的老板账号，${verb}后将无人能管理员工，操作已被拦截`
}

async function change(
  employee: Employee,
  row: SqlRow,
  { what, changedElsewhere }: { what: string; changedElsewhere: string },
): Promise<boolean> {
  const statement = changeEmployee(employee, row, now())
  const reply = await dbTransaction([{ ...statement, errorMessage: changedElsewhere }])
  return reply.success || fail(what, reply.error)
}

const permissionsOf = (role: string) => JSON.stringify(roleDefaultBuckets(role))

// The actions answer whether the list has to be read again.

export async function createEmployee(fields: EmployeeFields): Promise<boolean> {
  if (!(await checkPermission('manage_employees'))) return false
  const { name, username, password, role, status } = fields
  if (role === OWNER && !isOwner()) return refuse('仅老板可创建老板账号')

  const row = { username, name, role, status, permissions: permissionsOf(role) }
  const { sql, params } = addEmployee({ ...row, password: await hashPassword(password) }, now())
  const reply = await dbRun(sql, params)
  if (reply.success) {
    return succeed('员工添加成功', '新增员工', `新增员工：${name}（${role}），用户名：${username}`)
  }
  if (!reply.error.includes('UNIQUE')) return fail('员工添加', reply.error)
  ElMessage.error('用户名已存在')
  return false
}

export async function updateEmployee(employee: Employee, fields: EmployeeFields): Promise<boolean> {
  if (!(await mayEdit(employee))) return false
  const { name, password, role, status } = fields
  const roleChanged = role !== employee.role
  if (isSelf(employee)) {
    if (roleChanged) return refuse('不能修改自己的角色')
    if (status !== 1) return refuse('不能禁用当前登录的账号')
  }
  if (roleChanged || status !== 1) {
    const refusal = await lastActiveBossGuard(employee, '降级/禁用')
    if (refusal) return refuse(refusal)
  }

  const row: SqlRow = { name, role, status }
  const question = `角色已从「${employee.role}」变更为「${role}」，是否套用新角色的默认权限？（选"取消"则保留原权限配置）`
  const answers = {
    title: '角色权限',
    confirm: '套用默认权限',
    cancel: '保留原权限',
    type: 'info' as const,
  }
  if (roleChanged && (await confirmAction(question, answers))) row.permissions = permissionsOf(role)
  if (password) {
    Object.assign(row, {
      password: await hashPassword(password),
      must_change_password: 0,
      failed_attempts: 0,
      locked_until: null,
    })
  }
  const changed = await change(employee, row, {
    what: '员工信息更新',
    changedElsewhere: '该员工信息已在其他窗口被修改，请刷新后重试',
  })
  const reset = password ? '，已重置密码' : ''
  return (
    changed && succeed('员工信息更新成功', '编辑员工', `编辑员工信息：${name}（${role}）${reset}`)
  )
}

export async function switchEmployee(employee: Employee, status: number): Promise<boolean> {
  if (!(await mayReach(employee, '老板账号仅老板本人可操作'))) return false
  if (isSelf(employee)) return refuse('不能禁用/启用当前登录的账号')
  if (status !== 1) {
    const refusal = await lastActiveBossGuard(employee, '禁用')
    if (refusal) return refuse(refusal)
    const confirmed = await confirmAction(
      `确定要禁用员工「${employee.name}」吗？禁用后该员工将无法登录（已登录会话将在下次启动时失效）。`,
      { title: '禁用确认', confirm: '确定禁用' },
    )
    if (!confirmed) return false
  }
  const changed = await change(
    employee,
    { status },
    { what: '状态更新', changedElsewhere: '该员工状态已在其他窗口被变更，请刷新后重试' },
  )
  const state = status === 1 ? '启用' : '禁用'
  return changed && succeed('状态更新成功', '更新状态', `${state}员工：${employee.name}`)
}

export async function deleteEmployee(employee: Employee): Promise<boolean> {
  const { id, name, role, username } = employee
  if (!(await mayReach(employee, '老板账号仅老板本人可删除'))) return false
  if (isSelf(employee)) return refuse('不能删除当前登录的账号')
  const refusal = await lastActiveBossGuard(employee, '删除')
  if (refusal) return refuse(refusal)
  const shared = `「${name}」已同步云端（多终端共享），不可物理删除。如需停用请使用禁用，全店终端将同步生效。`
  if (employee.server_id !== null) return refuse(shared)
  const question = `确定要删除员工"${name}"吗？此操作不可恢复！`
  if (!(await confirmAction(question, { title: '警告' }))) return false

  const { sql, params } = deleteUnsharedEmployee(id)
  const reply = await dbRun(sql, params)
  if (!reply.success) {
    if (!reply.error.includes('FOREIGN KEY')) return fail('删除', reply.error)
    return refuse(
      `「${name}」存在关联业务数据（订单/交班等），无法删除。如需停用账号，请使用禁用。`,
    )
  }
  if (reply.data.changes === 0) {
    const left = await dbGet('SELECT 1 FROM employees WHERE id = ?', [id])
    if (left.data) ElMessage.warning(shared)
    return true
  }
  return succeed('删除成功', '删除员工', `删除员工：${name}（${role}），用户名：${username}`)
}

const permissionsChangedElsewhere = '该员工权限已在其他窗口被修改，请刷新后重试'

export async function resetPermissions(employee: Employee): Promise<boolean> {
  const { name, role } = employee
  if (!(await mayReach(employee, '老板账号的权限仅老板本人可初始化'))) return false
  const question = `确定要为"${name}"（${role}）初始化默认权限吗？`
  if (!(await confirmAction(question, { type: 'info' }))) return false
  const changed = await change(
    employee,
    { permissions: permissionsOf(role) },
    { what: '权限初始化', changedElsewhere: permissionsChangedElsewhere },
  )
  return (
    changed && succeed('权限初始化成功', '初始化权限', `为员工"${name}"（${role}）初始化默认权限`)
  )
}

export async function savePermissions(
  employee: Employee,
  buckets: PermissionBuckets,
): Promise<boolean> {
  if (!(await mayConfigure(employee))) return false
  const permissions = JSON.stringify(buckets)
  const changed = await change(
    employee,
    { permissions },
    { what: '权限保存', changedElsewhere: permissionsChangedElsewhere },
  )
  const count = permissionSummary(permissions).length
  return (
    changed &&
    succeed(
      '权限配置已保存（该员工下次启动应用时生效）',
      '配置权限',
      `为员工 ${employee.name} 配置了 ${count} 项权限`,
    )
  )
}
