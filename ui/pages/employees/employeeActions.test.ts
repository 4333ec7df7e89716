import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Connection } from '@/host/db/connection'
import { openPageBridge } from '@/testing/pageBridge'
import { useUserStore } from '@/ui/core/staff/user'
import { employeesSql, type Employee } from '@/ui/lib/staff/employees'
import { editableBuckets } from '@/ui/lib/staff/permissionBuckets'
import { rememberedUser, rememberUser } from '@/ui/pages/login/rememberedUser'
import {
  canActOn,
  createEmployee,
  deleteEmployee,
  resetPermissions,
  savePermissions,
  switchEmployee,
  updateEmployee,
} from './employeeActions'

const told = vi.hoisted(() => [] as string[])
const confirm = vi.hoisted(() => ({ answer: async () => {} }))
vi.mock('element-plus', () => {
  const tell = (text: string) => void told.push(text)
  return {
    ElMessage: { success: tell, warning: tell, error: tell },
    ElMessageBox: { confirm: () => confirm.answer() },
  }
})

const saveConfig = vi.fn()
let db: Connection
const rows = () => db.prepare(employeesSql).all<Employee>()
const read = (name: string) => rows().find((row) => row.name === name)!
const stored = (name: string) => db.prepare('SELECT * FROM employees WHERE name = ?').get(name)!
const fieldsOf = ({ name, username, role, status }: Employee) => ({
  name,
  username,
  role,
  status,
  password: '',
})

function signInAs(name: string) {
  const { id, username, role, permissions } = read(name)
  useUserStore().setUser({ id, username, name, role, permissions: JSON.parse(permissions!) })
}

beforeEach(() => {
  db = openPageBridge()
  db.exec(`
    DELETE FROM employees;
    INSERT INTO employees (username, password, name, role, permissions) VALUES
      ('zhang', 'x', '张老板', '老板', '["all"]'),
      ('liu', 'x', '刘老板', '老板', '["all"]'),
      ('chen', 'x', '陈店长', '店长', '["menu_employees","manage_employees"]'),
      ('wang', 'x', '王芳', '服务员', '["menu_tables"]')`)
  signInAs('张老板')
  Object.assign(window.mensaro, { sync: { saveConfig } })
  saveConfig.mockClear()
  confirm.answer = async () => {}
  told.length = 0
})
afterEach(() => vi.unstubAllGlobals())

test('a manager reaches no owner, nobody their own account, and a waiter nothing', () => {
  const open = (name: string) =>
    (['edit', 'permission', 'status', 'delete'] as const).filter((a) => canActOn(read(name), a))
  signInAs('陈店长')
  expect(open('张老板')).toEqual([])
  expect(open('陈店长')).toEqual(['edit', 'permission'])
  expect(open('王芳')).toEqual(['edit', 'permission', 'status', 'delete'])
  signInAs('王芳')
  expect(open('王芳')).toEqual([])
})

test('a manager is refused what belongs to an owner', async () => {
  signInAs('陈店长')
  const owner = read('刘老板')
  const before = rows()
  await updateEmployee(owner, fieldsOf(owner))
  await switchEmployee(owner, 0)
  await deleteEmployee(owner)
  await resetPermissions(owner)
  await savePermissions(owner, editableBuckets('[]'))
  await createEmployee({ ...fieldsOf(owner), username: 'new', password: 'secret' })
  expect(told).toEqual([
    '老板账号仅老板本人可编辑',
    '老板账号仅老板本人可操作',
    '老板账号仅老板本人可删除',
    '老板账号的权限仅老板本人可初始化',
    '老板账号的权限仅老板本人可配置',
    '仅老板可创建老板账号',
  ])
  expect(rows()).toEqual(before)
})

test('the last active owner stays one', async () => {
  const other = read('刘老板')
  db.exec("UPDATE employees SET status = 0 WHERE name = '张老板'")
  expect(await switchEmployee(other, 0)).toBe(false)
  expect(await deleteEmployee(other)).toBe(false)
  expect(await updateEmployee(other, { ...fieldsOf(other), role: '店长' })).toBe(false)
  expect(told.map((text) => /，(.+)后将/.exec(text)?.[1])).toEqual(['禁用', '删除', '降级/禁用'])

  db.exec("UPDATE employees SET status = 1 WHERE name = '张老板'")
  expect(await switchEmployee(read('刘老板'), 0)).toBe(true)
  expect(stored('刘老板').status).toBe(0)
})

test('your own account cannot be disabled, deleted or given another role', async () => {
  const self = read('张老板')
  await switchEmployee(self, 0)
  await deleteEmployee(self)
  await updateEmployee(self, { ...fieldsOf(self), role: '店长' })
  await updateEmployee(self, { ...fieldsOf(self), status: 0 })
  expect(told).toEqual([
    '不能禁用/启用当前登录的账号',
    '不能删除当前登录的账号',
    '不能修改自己的角色',
    '不能禁用当前登录的账号',
  ])
})

test('a new role brings its usual rights only when asked to', async () => {
  const wang = read('王芳')
  confirm.answer = () => Promise.reject('close')
  await updateEmployee(wang, { ...fieldsOf(wang), role: '收银员' })
  expect(stored('王芳')).toMatchObject({ role: '收银员', permissions: '["menu_tables"]' })

  confirm.answer = async () => {}
  await updateEmployee(read('王芳'), { ...fieldsOf(wang), role: '店长' })
  expect(JSON.parse(read('王芳').permissions!).system).toContain('manage_employees')
})

test('a new password opens a locked account at once', async () => {
  db.exec(`UPDATE employees SET locked_until = '2999-01-01 00:00:00', must_change_password = 1
           WHERE name = '王芳'`)
  const wang = read('王芳')
  await updateEmployee(wang, { ...fieldsOf(wang), password: 'new one' })
  expect(await useUserStore().login('wang', 'new one')).toMatchObject({
    success: true,
    mustChangePassword: false,
  })
})

test('a change made elsewhere meanwhile is kept', async () => {
  const listed = read('王芳')
  db.exec(`UPDATE employees SET name = '王小芳', updated_at = '2020-01-01 00:00:00',
             local_modified = 3 WHERE name = '王芳'`)
  expect(await updateEmployee(listed, fieldsOf(listed))).toBe(false)
  expect(told).toEqual(['员工信息更新失败：该员工信息已在其他窗口被修改，请刷新后重试'])
  expect(read('王小芳')).toBeDefined()
})

test('a user name is given once', async () => {
  const fields = { name: '王明', username: 'wang', password: 'secret', role: '服务员', status: 1 }
  expect(await createEmployee(fields)).toBe(false)
  expect(told).toEqual(['用户名已存在'])
  expect(await createEmployee({ ...fields, username: 'ming' })).toBe(true)
  expect(await useUserStore().login('ming', 'secret')).toMatchObject({ success: true })
})

test('an account that a connected store has yet to share gets another name, also at its next sign-in', async () => {
  expect(rows().map(({ renamable }) => renamable)).toEqual([0, 0, 0, 0])
  db.exec(`INSERT INTO sync_config (key, value) VALUES ('storeId', '42');
    UPDATE employees SET server_id = 7 WHERE name = '陈店长'`)
  expect(rows().map(({ name, renamable }) => renamable && name)).toEqual([
    '王芳',
    0,
    '刘老板',
    '张老板',
  ])

  rememberUser('wang')
  const wang = read('王芳')
  expect(await updateEmployee(wang, { ...fieldsOf(wang), username: 'liu' })).toBe(false)
  expect(told).toEqual(['用户名已存在'])
  expect(rememberedUser()).toBe('wang')
  expect(await updateEmployee(wang, { ...fieldsOf(wang), username: 'wang2' })).toBe(true)
  expect([stored('王芳').username, rememberedUser()]).toEqual(['wang2', 'wang2'])
  expect(saveConfig).toHaveBeenCalledExactlyOnceWith({ lastSyncTime: '' })
})

test.each([
  ['of no use any more goes', '', true, '删除成功'],
  ['that head office knows stays', 'server_id = 7', false, '「王芳」已同步云端'],
  [
    'that head office learnt of meanwhile stays',
    "local_modified = -1, sync_status = 'synced'",
    true,
    '「王芳」已同步云端',
  ],
])('an account %s', async (_what, change, reload, message) => {
  const listed = read('王芳')
  if (change) db.exec(`UPDATE employees SET ${change} WHERE name = '王芳'`)
  const now = change.startsWith('server_id') ? read('王芳') : listed
  expect(await deleteEmployee(now)).toBe(reload)
  expect(told[0]).toContain(message)
  const isGone = message === '删除成功'
  expect(rows().some((row) => row.name === '王芳')).toBe(!isGone)
  // The other till's account of that name has yet to come.
  expect(saveConfig.mock.calls).toEqual(isGone ? [[{ lastSyncTime: '' }]] : [])
})

test('an account with business data stays, and its owner is told why', async () => {
  const wang = read('王芳')
  db.prepare('INSERT INTO operation_logs (employee_id, type) VALUES (?, ?)').run(wang.id, 'login')
  expect(await deleteEmployee(wang)).toBe(false)
  expect(told[0]).toContain('存在关联业务数据')
})
