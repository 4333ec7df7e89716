/*
 * Checks the log writers against a database opened by `openPageBridge`: each test writes an entry
 * and reads the newest row of `operation_logs` back. Covered are the kind derived from the action,
 * the defaults taken from who is signed in, and input or failures that must not reach the caller.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Connection } from '@/host/db/connection'
import { openPageBridge } from '@/testing/pageBridge'
import { addLog, logOperation } from './operationLog'
import { useUserStore } from './user'

let db: Connection
beforeEach(() => void (db = openPageBridge()))
afterEach(() => vi.unstubAllGlobals())

const last = () => db.prepare('SELECT * FROM operation_logs ORDER BY id DESC').get()

// No type is passed, so it comes from the words of the action. The first case holds both 新增 and 删除
// and counts as 'create'; an action without a known word falls back to 'query'.
test.each([
  ['新增并删除菜品', 'create'],
  ['修改密码', 'update'],
  ['删除菜品', 'delete'],
  ['登录失败', 'login'],
  ['会员充值', 'fund'],
  ['账号锁定', 'query'],
])('the action %s is of the kind %s', async (action, type) => {
  await addLog({ module: '菜品管理', action })
  expect(last()).toMatchObject({
    module: '菜品管理',
    action,
    type,
    details: null,
    employee_id: null,
  })
})

test('an entry carries who is signed in', async () => {
  const { id } = db.prepare('SELECT id FROM employees').get<{ id: number }>()!
  useUserStore().setUser({ id, username: 'li', name: '李明', role: '店长', permissions: [] })
  // The given type wins over the 删除 in the action, which alone would make it 'delete'.
  await addLog({ module: '营销管理', action: '删除优惠券', content: '满减券', type: 'fund' })
  expect(last()).toMatchObject({
    type: 'fund',
    details: '满减券 (操作员: 李明)',
    employee_id: id,
    ip_address: '127.0.0.1',
  })
})

test('structured details are kept as JSON', async () => {
  // `logOperation` turns the employee id 0 into null.
  const entry = { type: 'update' as const, module: '系统', action: '修改', employeeId: 0 }
  await logOperation({ ...entry, details: { from: 1, to: 2 } })
  expect(last()).toMatchObject({ employee_id: null, details: '{"from":1,"to":2}' })
})

test('an entry without words is named as unknown, and what is no entry is not written', async () => {
  const writers = [addLog, logOperation] as ((entry: unknown) => Promise<void>)[]
  for (const write of writers) {
    // Emptied for each writer, so that a row left by the one before can't pass for its own.
    db.exec('DELETE FROM operation_logs')
    await write('删除菜品')
    await write(undefined)
    expect(last()).toBeUndefined()
    await write({})
    expect(last()).toMatchObject({ module: '未知', action: '未知操作', type: 'query' })
  }
})

test('a log that cannot be written does not trouble the caller', async () => {
  db.exec('DROP TABLE operation_logs')
  await expect(addLog({ module: '系统', action: '修改' })).resolves.toBeUndefined()
})
