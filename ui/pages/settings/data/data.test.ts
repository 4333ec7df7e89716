/*
 * Runs the clearing, the restoring and the log clean-up against a real SQLite store that
 * openPageBridge sets up anew for each test. Dialogs and notices are replaced, and what they would
 * have said is collected in told. Backup calls are bare mocks, so each test gives the replies it
 * needs. Before each test one member, a second owner and a cached cart are put in place, and the
 * tests then look at what is left of them.
 */
import { createHash } from 'node:crypto'
import { beforeEach, expect, test, vi } from 'vitest'
import { formatLocalDateTime } from '@/common/time'
import type { Connection } from '@/host/db/connection'
import { told } from '@/testing/messages'
import { openPageBridge } from '@/testing/pageBridge'
import { useUserStore } from '@/ui/core/staff/user'
import { clearBusinessData, restoreBackup } from './dataActions'
import { useLogRetention } from './useLogRetention'

// The factory is hoisted above the imports, so it has to import its helpers itself. The prompt
// answers with the password whose SHA-256 digest is stored for employee 901, so the owner check
// passes unless a test changes the employees.
vi.mock('element-plus', async () => {
  const { ElMessage, ElMessageBox } = await import('@/testing/messages')
  return {
    ElMessage,
    ElMessageBox: { ...ElMessageBox, prompt: async () => ({ value: 'second owner' }) },
    ElLoading: { service: () => ({ close() {} }) },
  }
})

let db: Connection
const count = (table: string) => db.prepare(`SELECT COUNT(*) AS n FROM ${table}`).get()!.n
const backup = {
  create: vi.fn(),
  import: vi.fn(),
  delete: vi.fn(),
  restore: vi.fn(),
  restoreSql: vi.fn(),
}
const refused = (message: string, error = 'FAILED') => ({ success: false, message, error })

beforeEach(() => {
  // The backup mocks are shared by the whole module; a reply set in one test would otherwise reach
  // the next.
  vi.resetAllMocks()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  db = openPageBridge()
  // blockingPage sets inert on the element it looks up, and a plain object is enough for that.
  vi.stubGlobal('document', { getElementById: () => ({}) })
  // The status carries no enabled, so clearing neither pushes first nor pulls afterwards.
  const sync = { getStatus: async () => ({ storeId: '' }), saveConfig: async () => {} }
  Object.assign(window.mensaro, { backup, sync })
  db.exec(`INSERT INTO members (phone) VALUES ('13800000000')`)
  db.prepare(
    `INSERT INTO employees (id, username, name, role, password) VALUES (901, 'b', '乙', '老板', ?)`,
  ).run(createHash('sha256').update('second owner').digest('hex'))
  useUserStore().userInfo = { id: 1, username: 'a', name: '甲', role: '老板', permissions: [] }
  localStorage.setItem('cashier_cache', '{}')
})

test.each([
  ['no owner is active', 'UPDATE employees SET status = 0', '未找到在职老板账号，无法验证'],
  [
    'the password is a manager’s',
    `UPDATE employees SET role = '店长' WHERE id = 901`,
    '老板密码错误',
  ],
  ['the backup fails', '', '自动备份失败，已取消清空操作：磁盘已满'],
])('nothing is cleared when %s', async (_name, change, reason) => {
  db.exec(change)
  // The backup is refused in all three cases, yet the first two must end on the password's
  // message, so the password has to be settled before a backup is tried.
  backup.create.mockResolvedValue(refused('磁盘已满'))
  expect(await clearBusinessData()).toBe(false)
  expect(told.at(-1)).toBe(reason)
  expect(count('members')).toBe(1)
  expect(localStorage.getItem('cashier_cache')).toBe('{}')
})

test('cleared data leave the file too, or the owner is told', async () => {
  backup.create.mockResolvedValue({ success: true })
  Object.assign(window.mensaro, { table: { notifyChanged() {} } })
  expect(await clearBusinessData()).toBe(true)
  expect(told.at(-1)).toBe('数据已清空，已自动创建备份')
  // Deleted rows can stay in the file's free pages, where no query finds them, so the raw bytes
  // are searched for the phone number.
  expect(db.serialize().includes('13800000000')).toBe(false)

  // The rows are gone before the file is compacted, so a failure there still answers true and
  // changes just the message.
  vi.spyOn(window.mensaro.db, 'run').mockRejectedValue(new Error('磁盘已满'))
  expect(await clearBusinessData()).toBe(true)
  expect(told.at(-1)).toBe('数据已清空，但数据库文件未能压缩，旧数据仍留在文件中：磁盘已满')
})

test('nothing is cleared that head office has yet to hear of', async () => {
  // The push is refused before the backup is reached, so backup.create needs no reply here.
  const sync = { getStatus: async () => ({ enabled: true }), push: async () => refused('断网') }
  Object.assign(window.mensaro, { sync })
  expect(await clearBusinessData()).toBe(false)
  expect(told.at(-1)).toContain('断网')
  expect(count('members')).toBe(1)
})

test.each([
  [refused('已取消', 'CANCELLED'), []],
  [refused('文件为空，无法导入'), ['文件为空，无法导入']],
])('of a failed import only the cancelled one is silent', async (reply, said) => {
  backup.import.mockResolvedValue(reply)
  await restoreBackup()
  expect(told).toEqual(said)
})

test('a failed restore that leaves the store closed says that too', async () => {
  backup.import.mockResolvedValue({ success: true, data: { filePath: 'a.sql', format: 'sql' } })
  backup.restoreSql.mockImplementation(async () => {
    // Closing the store inside the restore makes the SELECT 1 that follows fail, and that gives
    // the second message.
    db.close()
    return refused('已自动回滚')
  })
  await restoreBackup()
  expect(told).toEqual(['已自动回滚', expect.stringContaining('not open')])
  expect(backup.delete).toHaveBeenCalledWith('a.sql')
  // The cart is forgotten after a successful restore, so here it has to be left.
  expect(localStorage.getItem('cashier_cache')).toBe('{}')
})

test('old log rows go by the retention on screen, and the question names how many', async () => {
  const add = db.prepare('INSERT INTO operation_logs (created_at) VALUES (?)')
  const hoursAgo = (hours: number) => formatLocalDateTime(new Date(Date.now() - hours * 3_600_000))
  // These rows are two hours past 30 days. With the one of 100 days that makes 1201 to delete, and
  // the one two hours short of 30 days has to stay. Under the setting loaded first, just the
  // 100-day row is expired.
  for (let row = 0; row < 1200; row++) add.run(hoursAgo(30 * 24 + 2))
  for (const hours of [100 * 24, 30 * 24 - 2]) add.run(hoursAgo(hours))
  const { form, stats, cleaning } = useLogRetention()
  await vi.waitFor(() => expect(stats.value).toMatchObject({ total: 1202, expired: 1 }))

  // The form is changed without being saved, which shows that the clean-up goes by the screen.
  // Keeping forever is refused before any question.
  form.log_retention_days = -1
  await cleaning.run()
  form.log_retention_days = 30
  await cleaning.run()
  expect(told).toEqual([
    '当前设置为永久保存，无需清理',
    '确认清理 1201 条过期日志吗？此操作不可恢复！',
    '成功清理 1201 条过期日志',
  ])
  expect(stats.value).toMatchObject({ total: 1, expired: 0 })
})
