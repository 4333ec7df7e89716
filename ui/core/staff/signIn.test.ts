/*
 * Runs sign-in, lockout, owner verification and password replacement against a real database with
 * the clock held at noon on 1 March 2026. The account 'li' is created anew for each test, and
 * `change` edits its row directly, as if something other than the sign-in code had done so.
 * Results are read from three places: the replies, the row in `employees` and the log. The block
 * on deleted accounts adds a fake head office and a till that syncs with it.
 */
import { createHash } from 'node:crypto'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import type { Connection } from '@/host/db/connection'
import { runStatements } from '@/testing/database'
import { startFakeHeadOffice } from '@/testing/fakes/headOffice'
import { openPageBridge } from '@/testing/pageBridge'
import { openTill, type Till } from '@/testing/till'
import { dbQuery } from '@/ui/core/database'
import { readRows } from '@/ui/lib/read'
import type { SqlRow } from '@/ui/lib/sql'
import { changeEmployee, employeesSql, type Employee } from '@/ui/lib/staff/employees'
import { hashPassword } from '@/ui/lib/staff/password'
import { replaceInitialPassword, verifyOwnerPassword } from './signIn'
import { useUserStore } from './user'

const login = (username: string, password: string) => useUserStore().login(username, password)

/**
 * The form of a password stored without salt, which sign-in still accepts and then replaces.
 */
const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')

let db: Connection
const account = () => db.prepare("SELECT * FROM employees WHERE username = 'li'").get()!
const change = (columns: string) => db.exec(`UPDATE employees SET ${columns} WHERE username = 'li'`)
/**
 * Each entry becomes 'type|action|details'. `join` renders null as nothing, so an entry without
 * details ends in a bar.
 */
const logged = () =>
  db
    .prepare('SELECT type, action, details FROM operation_logs ORDER BY id')
    .all()
    .map((row) => Object.values(row).join('|'))

beforeEach(async () => {
  // Only `Date` is faked; real timers keep running, so asynchronous work still completes. Month 2
  // is March.
  vi.useFakeTimers({ now: new Date(2026, 2, 1, 12, 0, 0), toFake: ['Date'] })
  db = openPageBridge()
  db.prepare(
    `INSERT INTO employees (username, password, name, role, permissions)
     VALUES ('li', ?, '李明', '收银员', '["add_dish"]')`,
  ).run(await hashPassword('correct'))
  // As after a sync: the cloud knows the account as it is here.
  change("local_modified = -1, sync_status = 'synced'")
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('the fifth wrong password locks the account for ten minutes, then all starts anew', async () => {
  const messages = []
  // The attempts run one after another because each reads the count that the one before has
  // written.
  for (let attempt = 1; attempt <= 5; attempt++)
    messages.push((await login('li', 'wrong!')).message)
  expect(messages).toEqual([
    '用户名或密码错误（还可尝试 4 次）',
    '用户名或密码错误（还可尝试 3 次）',
    '用户名或密码错误（还可尝试 2 次）',
    '用户名或密码错误（还可尝试 1 次）',
    '连续失败 5 次，账号已锁定 10 分钟',
  ])
  // The lock is looked at before the password, so even the right one is refused.
  expect((await login('li', 'correct')).message).toBe('账号已锁定，请 10 分钟后再试')
  // Thirty seconds are left, rounded up to one minute.
  vi.setSystemTime(new Date(2026, 2, 1, 12, 9, 30))
  expect((await login('li', 'correct')).message).toBe('账号已锁定，请 1 分钟后再试')
  // The count went back to 0 when the lock was set, not when it ends.
  expect(account()).toMatchObject({ failed_attempts: 0, locked_until: '2026-03-01 12:10:00' })

  // At the very end of the lock the account is open again, as the end must be later than now. The
  // count starts from 0, so one wrong password leaves 4 tries.
  vi.setSystemTime(new Date(2026, 2, 1, 12, 10, 0))
  expect((await login('li', 'wrong!')).message).toBe('用户名或密码错误（还可尝试 4 次）')
  expect(await login('li', 'correct')).toMatchObject({ success: true, mustChangePassword: false })
  expect(account()).toMatchObject({ failed_attempts: 0, locked_until: null })
  expect(logged().at(-1)).toBe('login|李明 登录系统|')
})

test('a lock from a time when the clock was ahead does not count', async () => {
  // Three days ahead is further than any lock of ten minutes could reach, so it is ignored.
  change("locked_until = '2026-03-04 12:00:00'")
  expect(await login('li', 'correct')).toMatchObject({ success: true })
})

test('counting failures queues nothing for the cloud, and keeps what was queued', async () => {
  await login('li', 'wrong!')
  // The counters were written, yet the row isn't marked as edited.
  expect(account()).toMatchObject({ failed_attempts: 1, local_modified: 0 })
  // A real edit sets the mark to 1, and counting the next failure must leave it there.
  change("name = '李明明'")
  await login('li', 'wrong!')
  expect(account()).toMatchObject({ failed_attempts: 2, local_modified: 1 })
})

test('a wrong owner password counts for every owner, and that of a locked one does not pass', async () => {
  // This makes two owners, li and admin. The wrong sign-in counts for li alone, and the four
  // guesses below count for both: li reaches 5 and is locked, admin stands at 4.
  change("role = '老板'")
  await login('li', 'wrong!')
  for (let attempt = 1; attempt <= 4; attempt++)
    expect(await verifyOwnerPassword('guess')).toEqual({ success: false, message: '老板密码错误' })
  expect(account().locked_until).toBe('2026-03-01 12:10:00')
  // Li is locked and left out, so the password is tried on admin only. That is admin's fifth
  // failure, and the next call finds every owner locked.
  expect((await verifyOwnerPassword('correct')).message).toBe('老板密码错误')
  expect((await verifyOwnerPassword('correct')).message).toBe('账号已锁定，请 10 分钟后再试')
  // Four counted failures, the lock itself and the refusal while locked make six.
  expect(logged().filter((entry) => entry.includes('账号 admin'))).toHaveLength(6)
  // What was typed must not appear in the log, whether right or wrong.
  expect(logged().join()).not.toMatch(/guess|correct/)

  vi.setSystemTime(new Date(2026, 2, 1, 12, 10, 0))
  // Both locks have run out. Li's password passes, and that clears li's old end of the lock.
  expect((await verifyOwnerPassword('correct')).success).toBe(true)
  expect(account().locked_until).toBeNull()
})

test.each([
  ['an unknown name', () => {}, 'nobody', '用户名或密码错误'],
  ['a disabled account', () => change('status = 0'), 'li', '账号已停用，请联系管理员'],
  [
    'a database that fails',
    () => db.exec('ALTER TABLE employees RENAME TO lost'),
    'li',
    'no such table: employees',
  ],
])('%s is refused with its reason', async (_what, prepare, name, message) => {
  // Run here rather than in the table, because `db` is opened only in `beforeEach`.
  prepare()
  expect(await login(name, 'correct')).toEqual({ success: false, message })
  expect(useUserStore().isLoggedIn).toBe(false)
})

describe('an account that head office has deleted, and that its history keeps here', () => {
  let till: Till
  beforeEach(async () => {
    const office = await startFakeHeadOffice()
    onTestFinished(async () => void (await office.close()))
    till = openTill(office, db)
    // 70 is the id by which `dismiss` reports the employee as deleted.
    change('server_id = 70, local_modified = -1')
    await login('li', 'correct')
  })
  const dismiss = () => till.pullRows({}, { employee: [70] })

  test('is refused until somebody enables it', async () => {
    await dismiss()
    // Reads the employee afresh for each edit, since `changeEmployee` works from the row as it
    // stands. It also asserts that the account is still disabled, so the first edit, of
    // permissions, hasn't enabled it.
    const edit = async (row: SqlRow) => {
      const employees = await readRows<Employee>(dbQuery, employeesSql)
      const li = employees.find(({ username }) => username === 'li')!
      expect(li.status).toBe(0)
      runStatements(db, [changeEmployee(li, row, 'later')])
      return login('li', 'correct')
    }
    const refusal = { success: false, message: '账号已停用，请联系管理员' }
    expect(await login('li', 'correct')).toEqual(refusal)
    expect(await useUserStore().checkLogin()).toBe(false)
    // `toMatchObject` compares the length of arrays, so exactly one employee is pushed.
    expect(await till.pushed(['employee'])).toMatchObject({ employee: [{ data: { id: 1 } }] })
    expect(await edit({ permissions: '["all"]' })).toEqual(refusal)
    expect(await edit({ status: 1 })).toMatchObject({ success: true })
    // The same deletion arrives once more and must not undo the enabling.
    await dismiss()
    expect(await login('li', 'correct')).toMatchObject({ success: true })
  })

  test('is not in force again when the last owner is disabled', async () => {
    // With admin active, li isn't the last owner, so the deletion takes effect. Disabling admin
    // afterwards must not bring li back.
    change("role = '老板', local_modified = -1")
    await dismiss()
    db.exec("UPDATE employees SET status = 0 WHERE username = 'admin'")
    expect((await login('li', 'correct')).success).toBe(false)
  })

  test("stays in force as the last owner's until another comes, and deleted through wrong passwords", async () => {
    change("role = '老板', local_modified = -1")
    // Head office may send an owner without a password.
    db.exec("UPDATE employees SET password = '' WHERE username = 'admin'")
    await dismiss()
    // Kept for the comparison below: neither wrong passwords nor a successful sign-in may change
    // what the sync reports.
    const told = till.sync.getFailures()
    expect(told).toMatchObject([{ note: 'parked:employee:70' }])
    for (let attempt = 1; attempt <= 5; attempt++) await login('li', 'wrong!')
    expect((await login('li', 'correct')).message).toBe('账号已锁定，请 10 分钟后再试')
    vi.setSystemTime(new Date(2026, 2, 1, 12, 10, 0))
    expect((await verifyOwnerPassword('correct')).success).toBe(true)
    expect((await login('li', 'correct')).success).toBe(true)
    // The mark -2 has survived all the counter updates, which pass through -3 and back within one
    // transaction.
    expect([account().local_modified, till.sync.getFailures()]).toEqual([-2, told])

    // Admin has a password again, so the next pull, though it brings nothing new, puts the waiting
    // deletion into force.
    db.exec("UPDATE employees SET password = 'x' WHERE username = 'admin'")
    await till.pullRows({})
    expect((await verifyOwnerPassword('correct')).success).toBe(false)
    expect((await login('li', 'correct')).success).toBe(false)
  })
})

test('an unsalted password is salted when it signs in', async () => {
  change(`password = '${sha256('correct')}'`)
  expect((await login('li', 'correct')).success).toBe(true)
  expect(account().password).toMatch(/^s2\$/)
  // The second sign-in proves that the newly salted hash fits the same password.
  expect((await login('li', 'correct')).success).toBe(true)
})

test('an initial password is replaced by none that an account still starts with', async () => {
  change('must_change_password = 1')
  // Another account that hasn't changed its initial password; li may not take over that one
  // either.
  db.prepare(
    `INSERT INTO employees (username, password, name, role, must_change_password)
     VALUES ('wang', ?, '王', '服务员', 1)`,
  ).run(sha256('starter'))
  expect(await login('li', 'correct')).toMatchObject({ success: true, mustChangePassword: true })
  expect(useUserStore().mustChangePassword).toBe(true)

  for (const initial of ['correct', 'starter']) {
    expect(await replaceInitialPassword(initial)).toEqual({
      success: false,
      error: '请勿继续使用初始密码',
    })
  }
  expect(await replaceInitialPassword('my own')).toEqual({ success: true })
  expect(useUserStore().mustChangePassword).toBe(false)
  expect(account().must_change_password).toBe(0)
  // The part in brackets at the end is added by the log from who is signed in.
  expect(logged().at(-1)).toBe('update|修改密码|用户 李明（li）首次登录修改初始密码 (操作员: 李明)')
  expect((await login('li', 'my own')).success).toBe(true)
})

test('who was signed in last comes back with the rights of now, or not at all', async () => {
  expect(await useUserStore().checkLogin()).toBe(false)
  await login('li', 'correct')
  // Changes the row behind the store's back; `checkLogin` has to read it again instead of trusting
  // what it remembered.
  change(`permissions = '["wipe_zero"]'`)
  expect(await useUserStore().checkLogin()).toBe(true)
  expect(useUserStore().permissions).toEqual(['wipe_zero'])
  change('status = 0')
  expect(await useUserStore().checkLogin()).toBe(false)
  expect(useUserStore().userInfo).toBeNull()
  expect(localStorage.getItem('currentUser')).toBeNull()
})

test('signing out is recorded and forgets the user', async () => {
  await login('li', 'correct')
  await useUserStore().logout()
  // The entry still names the user, so it has to be written before the store forgets them.
  expect(logged().at(-1)).toBe('logout|李明 退出系统|')
  expect(useUserStore().userInfo).toBeNull()
})
