import { expect, test } from 'vitest'
import { tillAndOffice } from '@/testing/till'

test("another till's account arrives under a local id, and keeps this till's lock-out", async () => {
  const { db, pullRows, row } = await tillAndOffice()
  const account = { id: 70, username: 'li', name: '小李', role: '收银员', deviceNo: 2 }
  await pullRows({ employee: [{ ...account, passwordHash: 'hash', permissions: ['all'] }] })
  db.exec('UPDATE employees SET failed_attempts = 4, local_modified = -1 WHERE server_id = 70')
  await pullRows({ employee: [{ ...account, role: null, status: 0, failedAttempts: 0 }] })
  expect(row('SELECT * FROM employees WHERE server_id = 70')).toMatchObject({
    id: 2,
    password: 'hash',
    permissions: '["all"]',
    role: null,
    status: 0,
    failed_attempts: 4,
    local_modified: 0,
  })
})

test("an account's time, by which editors know it, changes only with the account", async () => {
  const { db, pullRows, row } = await tillAndOffice()
  const account = { id: 70, username: 'li', name: '小李', role: '收银员', deviceNo: 1 }
  const time = () => row('SELECT updated_at FROM employees WHERE server_id = 70')?.updated_at
  db.exec(`INSERT INTO employees (username, password, name, role, permissions, updated_at, local_modified)
    VALUES ('li', 'own', '小李', '收银员', '["all"]', '2026-01-01 09:00:00', -1)`)
  const echo = { ...account, permissions: ['all'] }
  for (const state of ['bound', 'dirty', 'clean']) {
    if (state === 'clean') db.exec('UPDATE employees SET local_modified = -1')
    await pullRows({ employee: [echo] })
    expect(time(), state).toBe('2026-01-01 09:00:00')
  }
  await pullRows({ employee: [{ ...account, name: '李明' }] })
  expect(time()).not.toBe('2026-01-01 09:00:00')

  db.exec(`INSERT INTO operation_logs (employee_id, action) VALUES (2, '登录');
    UPDATE employees SET updated_at = '2026-01-01 09:00:00', local_modified = -1`)
  await pullRows({}, { employee: [70] })
  expect(time()).not.toBe('2026-01-01 09:00:00')
})

test.each([
  ['its own echo', null, { id: 70, deviceNo: 1 }, 70, undefined],
  ["another till's", null, { id: 70, deviceNo: 2 }, null, '与本机自建未同步账号同名（id=1）'],
  ['a second one', 60, { id: 70, deviceNo: 1 }, 60, '与本机已同步账号同名（id=1）'],
  ['a renamed one', 60, { id: 61 }, 60, '改名撞本机同名账号（id=1）'],
])('the name "admin" comes as %s', async (_, before, fields, after, reason) => {
  const { db, pullRows, rows, reasons, isUpToDate } = await tillAndOffice()
  db.exec(`UPDATE employees SET server_id = ${before}, password = 'own', local_modified = -1;
    INSERT INTO employees (username, password, server_id, local_modified) VALUES ('li', 'own', 61, -1)`)
  await pullRows({ employee: [{ username: 'admin', passwordHash: 'other', ...fields }] })
  expect(rows('SELECT username, password, server_id FROM employees ORDER BY id')).toEqual([
    { username: 'admin', password: 'own', server_id: after },
    { username: 'li', password: 'own', server_id: 61 },
  ])
  expect(reasons()).toEqual(reason ? [expect.stringContaining(reason)] : [])
  expect(isUpToDate()).toBe(true)
})

test.each(['later', 'after an edit of that one', 'with the same pull'])(
  'whoever is employed %s under the name of one dismissed gets it, and the history stays with that one',
  async (when) => {
    const { db, pullRows, rows, reasons, isUpToDate } = await tillAndOffice()
    const li = { username: 'li', name: '李四', role: '收银员' }
    await pullRows({ employee: [{ ...li, id: 70, name: '张三' }] })
    db.exec("INSERT INTO operation_logs (employee_id, action) VALUES (2, '登录')")
    const again = { employee: [{ ...li, id: 71, passwordHash: 'new' }] }
    if (when !== 'with the same pull') await pullRows({}, { employee: [70] })
    if (when === 'after an edit of that one')
      for (const status of [1, 0]) db.exec(`UPDATE employees SET status = ${status} WHERE id = 2`)
    if (when === 'with the same pull') {
      await pullRows(again, { employee: [70] })
      expect(isUpToDate()).toBe(false)
    }
    await pullRows(again, { employee: [70] })
    expect(rows('SELECT * FROM employees WHERE id > 1')).toMatchObject([
      { id: 2, server_id: null, username: 'li#2', name: '张三', status: 0, local_modified: 0 },
      { id: 3, server_id: 71, ...li, password: 'new', status: 1, local_modified: 0 },
    ])
    expect([reasons(), isUpToDate()]).toEqual([[], true])
  },
)

test('a dismissed account that somebody edits stays here, and switched on goes up as a new one', async () => {
  const { office, db, sync, pullRows, pushed, marks } = await tillAndOffice()
  await pullRows({ employee: [{ id: 70, username: 'li' }] })
  db.exec("INSERT INTO operation_logs (employee_id, action) VALUES (2, '登录')")
  await pullRows({}, { employee: [70] })
  for (const [status, mark] of [
    [0, -2],
    [1, 0],
  ]) {
    db.exec(`UPDATE employees SET name = '李四', status = ${status} WHERE id = 2`)
    await pushed()
    expect([sync.journal.failuresOf('push'), marks('employees')]).toEqual([[], [0, mark]])
  }
  expect(office.rows('employee').map(({ data }) => data.username)).toEqual(['admin', 'li'])
})

test('a name that is given up is told from one that the other till has given', async () => {
  const { db, pullRows, rows, isUpToDate } = await tillAndOffice()
  await pullRows({ employee: [{ id: 70, username: 'li' }] })
  await pullRows({ employee: [{ id: 71, username: 'li#2' }] })
  db.exec("INSERT INTO operation_logs (employee_id, action) VALUES (2, '登录')")
  await pullRows({}, { employee: [70] })
  await pullRows({ employee: [{ id: 72, username: 'li' }] })
  expect(rows('SELECT username FROM employees WHERE id > 1').flatMap(Object.values)).toEqual([
    'li#2#',
    'li#2',
    'li',
  ])
  expect(isUpToDate()).toBe(true)
})

test("only this till's shifts are bound, and none is written", async () => {
  const { db, pullRows, rows } = await tillAndOffice()
  db.exec(
    'INSERT INTO shift_records (id, employee_id, cash_amount, local_modified) VALUES (1, 1, 50, 2), (2, 1, 60, -1)',
  )
  await pullRows({
    shift_record: [
      { id: 70, deviceNo: 1, localShiftId: 1, cashAmount: 0 },
      { id: 71, deviceNo: 2, localShiftId: 2, cashAmount: 0 },
    ],
  })
  expect(
    rows('SELECT server_id, cash_amount, local_modified FROM shift_records ORDER BY id'),
  ).toEqual([
    { server_id: 70, cash_amount: 50, local_modified: 0 },
    { server_id: null, cash_amount: 60, local_modified: 0 },
  ])
})
