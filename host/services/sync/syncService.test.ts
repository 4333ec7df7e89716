import { afterEach, expect, test, vi } from 'vitest'
import { pauses, tillAndOffice } from '@/testing/till'
import { fakeTimersOnly, until } from '@/testing/timers'
import { getDirtyCounts } from './push/dirtyCounts'
import { SyncService } from './syncService'

afterEach(() => void vi.useRealTimers())

test('a cycle signs in once, pushes and then pulls', async () => {
  const { office, sync, events, row } = await tillAndOffice()
  office.add('dish', { name: '宫保鸡丁', price: 32.5 })
  await sync.syncCycle()

  expect(office.requests.map(({ name }) => name)).toEqual(['challenge', 'auth', 'push', 'pull'])
  expect(events('sync:progress').map(({ message }) => message)).toEqual([
    '正在认证...',
    '正在收集本地变更...',
    '正在推送 1 条本地变更...',
    '推送完成，成功 1 条',
    '正在拉取第 1 批数据...',
    '应用 dish 变更（1 条）',
    '应用 employee 变更（1 条）',
    '拉取完成，共应用 2 条',
  ])
  expect(row('SELECT name FROM dishes')).toEqual({ name: '宫保鸡丁' })
  expect(sync.getStatus()).toMatchObject({ deviceNo: 1, lastSyncTime: office.now() })
  expect(sync.journal.readSyncLog()).toMatchObject([
    { direction: 'pull', status: 'success', count: 2, detail: '[]' },
    { direction: 'push', status: 'success', count: 1 },
  ])
})

test('cycles come every five minutes, never overlap, and end with the switch', async () => {
  const { db, sync } = await tillAndOffice()
  fakeTimersOnly()
  const restarted = new SyncService(() => db)
  let finish = () => {}
  const push = vi.spyOn(restarted, 'push').mockImplementation(async () => {
    await new Promise<void>((resolve) => (finish = resolve))
    return { success: true }
  })
  vi.spyOn(restarted, 'pull').mockResolvedValue({ success: false, message: '' })
  restarted.init()
  expect(restarted.getStatus()).toMatchObject({ isRunning: true, deviceId: sync.config.deviceId })

  await vi.advanceTimersByTimeAsync(300_000)
  expect(push).toHaveBeenCalledTimes(1)
  finish()
  await vi.advanceTimersByTimeAsync(300_000)
  expect(push).toHaveBeenCalledTimes(2)
  finish()
  restarted.disable()
  await vi.advanceTimersByTimeAsync(900_000)
  expect(push).toHaveBeenCalledTimes(2)
  expect(restarted.getStatus()).toMatchObject({ enabled: false, isRunning: false })
})

test('a burst of table changes is one push, which comes again if another was running', async () => {
  const { sync } = await tillAndOffice()
  fakeTimersOnly()
  const push = vi
    .spyOn(sync, 'push')
    .mockResolvedValueOnce({ success: false, message: '', skipped: true })
    .mockResolvedValue({ success: true })
  sync.schedulePush(['table'])
  await vi.advanceTimersByTimeAsync(29_000)
  sync.schedulePush(['dish'])
  await vi.advanceTimersByTimeAsync(1000)
  expect(push.mock.calls).toEqual([[['table']]])
  await vi.advanceTimersByTimeAsync(120_000)
  expect(push.mock.calls).toEqual([[['table']], [['table']]])
})

test('a push that is under way refuses a second one, and outlives the switch', async () => {
  const { office, sync, marks } = await tillAndOffice()
  const release = office.hold('push')
  const cycle = sync.syncCycle()
  await until(() => office.received('push').length)
  expect(await sync.push()).toEqual({
    success: false,
    message: '推送进行中，本次跳过',
    skipped: true,
  })
  sync.disable()
  release()
  await cycle

  expect(marks('employees')).toEqual([0])
  expect(office.received('pull')).toEqual([])
  expect(await sync.push()).toEqual({ success: false, message: '同步未启用' })
})

test('an outage queues each type once, and the first good push empties the queue', async () => {
  const { db, office, sync, marks } = await tillAndOffice()
  office.rules.trouble = ({ name }) => (name === 'push' ? { drop: true } : undefined)
  expect(await sync.push()).toMatchObject({ success: false, queued: true })
  expect(pauses).toEqual([2000, 4000, 8000])
  await sync.syncCycle()
  db.exec('INSERT INTO tables (number) VALUES (1)')
  await sync.push(['table'])
  expect(sync.getFailures()).toHaveLength(1)
  expect(sync.getStatus().pendingCount).toBe(18)
  expect(marks('employees')).toEqual([1])

  office.rules.trouble = undefined
  await sync.push()
  expect(sync.getStatus().pendingCount).toBe(0)

  db.exec("INSERT INTO sync_pending_queue (data_type, operation) VALUES ('of old', 'push')")
  await sync.syncCycle()
  expect(sync.getStatus().pendingCount).toBe(0)
})

test.each([
  ['pull', { status: 400 }],
  ['push', { status: 400, carriedOut: true }],
])('a recharge is not taken back after a %s that met %o', async (name, trouble) => {
  const { office, db, sync, row } = await tillAndOffice()
  db.exec("INSERT INTO members (phone, balance) VALUES ('138', 0)")
  await sync.syncCycle()
  for (const balance of [100, 400, 900]) {
    db.exec(`UPDATE members SET balance = ${balance}`)
    office.advance(60)
    office.plan(name, trouble)
    await sync.syncCycle()
  }
  await sync.syncCycle()
  await sync.syncCycle()
  expect(row('SELECT balance, local_modified FROM members')).toEqual({
    balance: 900,
    local_modified: 0,
  })
  expect(office.rows('member')[0].data.balance).toBe(900)
})

test('a till that closes sends what waits, after the push under way, and no longer than 5 s', async () => {
  const { office, db, sync } = await tillAndOffice()
  const release = office.hold('push')
  const push = sync.push()
  await until(() => office.received('push').length)
  db.exec("INSERT INTO members (phone, balance) VALUES ('138', 300)")
  const end = sync.pushBeforeEnd()
  release()
  await end
  expect(await push).toMatchObject({ success: true })
  expect(office.rows('member')).toHaveLength(1)

  const { length } = office.requests
  await sync.pushBeforeEnd()
  expect(office.requests).toHaveLength(length)

  db.exec("INSERT INTO members (phone) VALUES ('139')")
  fakeTimersOnly()
  const letGo = office.hold('push')
  const late = expect(sync.pushBeforeEnd()).rejects.toThrow('超时')
  await until(() => office.received('push').length === 3)
  vi.advanceTimersByTime(5000)
  await late
  letGo()
})

test('enabling without a secret fails at every cycle, in words, and sends nothing', async () => {
  const { office, sync, events } = await tillAndOffice()
  sync.enable({ ...office.account, secretKey: undefined })
  await until(() => events('sync:failed').length === 2)
  expect(events('sync:failed')).toEqual([
    { direction: 'push', message: '同步配置不完整' },
    { direction: 'pull', message: '同步配置不完整' },
  ])
  expect(office.requests).toEqual([])
})

test('a wrong key stands in the log once for each that it stops', async () => {
  const { sync } = await tillAndOffice()
  sync.saveConfig({ secretKey: 'wrong' })
  for (let cycle = 0; cycle < 3; cycle++) await sync.syncCycle()
  expect(sync.journal.readSyncLog().map(({ direction }) => direction)).toEqual([
    'pull',
    'push',
    'auth',
  ])
})

test.each(['auth', 'push', 'pull'])(
  'a reply to %s that comes after the database has closed ends nothing',
  async (name) => {
    const { office, db, sync } = await tillAndOffice()
    office.add('dish', { name: '米饭', price: 2, image: '/uploads/rice.png' })
    const release = office.hold(name)
    const cycle = sync.syncCycle()
    await until(() => office.received(name).length)
    db.close()
    release()
    await cycle

    const { length } = office.requests
    await sync.syncCycle()
    expect(office.requests).toHaveLength(length)
    expect(sync.getStatus()).toMatchObject({ pendingCount: 0, lastSyncTime: '' })
    expect(sync.journal.readSyncLog()).toEqual([])
  },
)

test('dirty counts take an order once, for itself or for its lines', async () => {
  const { db } = await tillAndOffice()
  db.exec(`
    INSERT INTO orders (id, order_no, local_modified) VALUES (1, 'A', 0), (2, 'B', -1), (3, 'C', -1);
    INSERT INTO order_items (order_id, order_no, price, quantity, local_modified)
      VALUES (1, 'A', 1, 1, 0), (2, 'B', 1, 1, 0), (2, 'B', 1, 1, 2), (3, 'C', 1, 1, -1);
    INSERT INTO members (phone, local_modified) VALUES ('1', 2), ('2', -2), ('3', -1);
    DROP TABLE order_item_additions`)
  const counts = await getDirtyCounts(db)
  expect(Object.entries(counts).filter(([, count]) => count !== 0)).toEqual([
    ['order', 2],
    ['order_item_addition', -1],
    ['member', 1],
    ['employee', 1],
  ])
  expect(Object.keys(counts)).toHaveLength(19)
})
