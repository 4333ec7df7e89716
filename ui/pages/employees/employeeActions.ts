import { ElMessage } from 'element-plus'
import { sameId } from '@/common/id'
import { localNow } from '@/common/time'
import { act, fail, refuse, succeed } from '@/ui/core/actions'
import { dbGet, dbRun } from '@/ui/core/database'
import { confirmAction } from '@/ui/core/dialogs'
import { entriesOf } from '@/ui/core/staff/operationLog'
import { checkPermission } from '@/ui/core/staff/permissionGuard'
import { hasPermission } from '@/ui/core/staff/permissions'
import { getCurrentUserId, getCurrentUserRole } from '@/ui/core/staff/user'
import { brokenKey } from '@/ui/lib/plainReason'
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
import { rememberedUser, rememberUser } from '@/ui/pages/login/rememberedUser'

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

/** Only an owner may touch an owner's account. */
const isOutOfReach = (employee: Employee) => employee.role === OWNER && !isOwner()

export function canActOn(
  employee: Employee,
  action: 'edit' | 'permission' | 'status' | 'delete',
): boolean {
  if (!canManage() || isOutOfReach(employee)) return false
  return action === 'edit' || action === 'permission' || !isSelf(employee)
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

const logged = entriesOf('员工管理')

/** Without an active owner nobody could manage the staff any more; the answer is the refusal. */
async function lastActiveBossGuard(employee: Employee, verb: string): Promise<string | null> {
  if (employee.role !== OWNER) return null
  const { sql, params } = countOtherActiveOwners(employee.id)
  const others = await dbGet<{ count: number }>(sql, params)
  if (others.data?.count) return null
  return `「${employee.name}」是唯一启用中的老板账号，${verb}后将无人能管理员工，操作已被拦截`
}

const change = (employee: Employee, row: SqlRow, changedElsewhere: string) => ({
  ...changeEmployee(employee, row, localNow()),
  errorMessage: changedElsewhere,
})

const permissionsOf = (role: string) => JSON.stringify(roleDefaultBuckets(role))

/** The other till's account of a name that was taken here was passed over, and comes only from the start. */
const fetchPassedOver = () => window.mensaro.sync.saveConfig({ lastSyncTime: '' })

export async function createEmployee(fields: EmployeeFields): Promise<boolean> {
  if (!(await checkPermission('manage_employees'))) return false
  const { name, username, password, role, status } = fields
  if (role === OWNER && !isOwner()) return refuse('仅老板可创建老板账号')

  const row = { username, name, role, status, permissions: permissionsOf(role) }
  return act({
    write: addEmployee({ ...row, password: await hashPassword(password) }, localNow()),
    failure: '员工添加失败：',
    ifTaken: '用户名已存在',
    success: '员工添加成功',
    log: logged('新增员工', `新增员工：${name}（${role}），用户名：${username}`),
  })
}

export async function updateEmployee(employee: Employee, fields: EmployeeFields): Promise<boolean> {
  if (!(await mayEdit(employee))) return false
  const { name, username, password, role, status } = fields
  const roleChanged = role !== employee.role
  const renamed = username !== employee.username
  if (isSelf(employee)) {
    if (roleChanged) return refuse('不能修改自己的角色')
    if (status !== 1) return refuse('不能禁用当前登录的账号')
  }
  if (roleChanged || status !== 1) {
    const refusal = await lastActiveBossGuard(employee, '降级/禁用')
    if (refusal) return refuse(refusal)
  }

  const row: SqlRow = { name, username, role, status }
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
  const changes = [renamed && `，用户名改为 ${username}`, password && '，已重置密码']
  const saved = await act({
    write: change(employee, row, '该员工信息已在其他窗口被修改，请刷新后重试'),
    failure: '员工信息更新失败：',
    ifTaken: '用户名已存在',
    success: '员工信息更新成功',
    log: logged('编辑员工', `编辑员工信息：${name}（${role}）${changes.filter(Boolean).join('')}`),
  })
  if (saved && renamed) {
    if (rememberedUser() === employee.username) rememberUser(username)
    await fetchPassedOver()
  }
  return saved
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
  return act({
    write: change(employee, { status }, '该员工状态已在其他窗口被变更，请刷新后重试'),
    failure: '状态更新失败：',
    success: '状态更新成功',
    log: logged('更新状态', `${status === 1 ? '启用' : '禁用'}员工：${employee.name}`),
  })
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
    if (brokenKey(reply.error) !== 'foreign') return fail('删除失败：', reply.error)
    return refuse(
      `「${name}」存在关联业务数据（订单/交班等），无法删除。如需停用账号，请使用禁用。`,
    )
  }
  if (reply.data.changes === 0) {
    const left = await dbGet('SELECT 1 FROM employees WHERE id = ?', [id])
    if (left.data) ElMessage.warning(shared)
    return true
  }
  succeed('删除成功', logged('删除员工', `删除员工：${name}（${role}），用户名：${username}`))
  await fetchPassedOver()
  return true
}

const permissionsChangedElsewhere = '该员工权限已在其他窗口被修改，请刷新后重试'

export async function resetPermissions(employee: Employee): Promise<boolean> {
  const { name, role } = employee
  if (!(await mayReach(employee, '老板账号的权限仅老板本人可初始化'))) return false
  return act({
    question: { text: `确定要为"${name}"（${role}）初始化默认权限吗？`, type: 'info' },
    write: change(employee, { permissions: permissionsOf(role) }, permissionsChangedElsewhere),
    failure: '权限初始化失败：',
    success: '权限初始化成功',
    log: logged('初始化权限', `为员工"${name}"（${role}）初始化默认权限`),
  })
}

export async function savePermissions(
  employee: Employee,
  buckets: PermissionBuckets,
): Promise<boolean> {
  if (!(await mayConfigure(employee))) return false
  const permissions = JSON.stringify(buckets)
  const count = permissionSummary(permissions).length
  return act({
    write: change(employee, { permissions }, permissionsChangedElsewhere),
    failure: '权限保存失败：',
    success: '权限配置已保存（该员工下次启动应用时生效）',
    log: logged('配置权限', `为员工 ${employee.name} 配置了 ${count} 项权限`),
  })
}
