import { expect, test } from 'vitest'
import { tillAndOffice } from '@/testing/till'
import { until } from '@/testing/timers'

const OWNERSHIP = '门店无权通过同步修改全局菜品'

/** Two of each are due: members, orders with a line each, and deletions of dishes 71 and 72. */
async function busyTill() {
  const till = await tillAndOffice()
  till.db.exec(`
    INSERT INTO members (id, phone, updated_at) VALUES (1, '1', '2030-01-01 09:00:00'), (2, '2', NULL);
    INSERT INTO orders (id, order_no) VALUES (1, 'A'), (2, 'B');
    INSERT INTO order_items (order_id, order_no, price, quantity) VALUES (1, 'A', 1, 1), (2, 'B', 1, 1);
    INSERT INTO sync_tombstones (data_type, server_id, local_id) VALUES ('dish', '71', 1), ('dish', '72', 2)`)
  const state = () => ({
    members: till.marks('members'),
    orders: till.marks('orders'),
    lines: till.marks('order_items'),
    tombstones: till
      .rows('SELECT sync_status FROM sync_tombstones ORDER BY id')
      .map((row) => row.sync_status),
  })
  return { ...till, state }
}

const delivered = { members: [0, 0], orders: [0, 0], lines: [0, 0], tombstones: [] }
const due = { members: [1, 1], orders: [1, 1], lines: [1, 1], tombstones: ['pending', 'pending'] }
const refusal = (dataType: string, id: unknown, reason = '处理失败') => ({ dataType, id, reason })

test.each([
  ['all taken', {}, delivered],
  ['no data', null, due],
  ['a failure that no entry names', { failCount: 1 }, due],
  ['a refusal without an id', { failCount: 1, conflicts: [refusal('order', null)] }, due],
  ['a refusal without a type', { failCount: 1, conflicts: [{ id: 1 }] }, due],
  [
    'a refused order',
    { failCount: 1, conflicts: { order: [{ id: 2 }], member: 'none' } },
    { ...delivered, orders: [0, 1] },
  ],
  [
    "refusals for ownership, and a deletion that wasn't done",
    {
      failCount: 3,
      conflicts: [
        refusal('member', 1, OWNERSHIP),
        refusal('dish', 71, OWNERSHIP),
        refusal('dish', '72'),
      ],
    },
    { ...delivered, members: [-2, 0], tombstones: ['conflict', 'pending'] },
  ],
  [
    'more failures than entries',
    {
      failCount: 4,
      conflicts: [
        { ...refusal('order', 1), serverData: {} },
        refusal('member', 2, OWNERSHIP),
        refusal('dish', '72', OWNERSHIP),
      ],
    },
    { members: [1, -2], orders: [0, 1], lines: [0, 1], tombstones: ['pending', 'conflict'] },
  ],
])('the reply: %s', async (_, outcome, expected) => {
  const { office, sync, state } = await busyTill()
  office.answer('push', outcome)
  expect(await sync.push()).toMatchObject({ success: outcome !== null })
  expect(state()).toEqual(expected)
})

test.each([
  ['counted', { code: 200, data: { successCount: 499, failCount: 1 } }],
  ['refused with all the others', { code: 500, message: '处理失败' }],
])('a row that is %s, and never named, holds up nothing else', async (_, body) => {
  const { office, db, sync, rows } = await tillAndOffice()
  db.exec(`WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 620)
    INSERT INTO orders (id, order_no) SELECT i, 'N' || i FROM n`)
  office.rules.trouble = ({ text }) => (text.includes('"N77"') ? { body } : undefined)
  for (let cycle = 0; cycle < 4; cycle++) {
    await sync.push()
    // The tables go alone after each change at them.
    db.exec(`INSERT INTO tables (number) VALUES (${cycle})`)
    await sync.push(['table'])
    expect(sync.getStatus().hasFailures).toBe(true)
    expect(sync.journal.lastFailures).toEqual([])
  }
  expect(rows('SELECT id FROM orders WHERE local_modified <> 0')).toEqual([{ id: 77 }])

  office.rules.trouble = undefined
  await sync.push()
  expect(office.rows('order')).toHaveLength(620)
})

test('what is edited while the request is out goes again', async () => {
  const { office, db, sync, state, pushed } = await busyTill()
  const release = office.hold('push')
  const push = sync.push()
  await until(() => office.received('push').length)
  db.exec(
    'UPDATE members SET balance = 50 WHERE id = 2; UPDATE order_items SET price = 2 WHERE id = 1',
  )
  release()
  await push

  expect(state()).toEqual({ ...delivered, members: [0, 1], lines: [1, 0] })
  expect(await pushed()).toMatchObject({ member: [{ data: { balance: 50 } }], order: [{ id: 1 }] })
})

test('a parked dish is found by its cloud id, reported, and goes again only after an edit', async () => {
  const { office, db, sync, pushed } = await tillAndOffice()
  const id = '1900000000000000001'
  db.exec(`INSERT INTO dishes (id, name, price, server_id) VALUES (7, '米饭', 1, ${id})`)
  office.answer('push', {
    failCount: 1,
    syncToken: 'next',
    conflicts: [refusal('dish', id, OWNERSHIP)],
  })
  await sync.push(['dish'])
  expect(sync.journal.lastFailures).toMatchObject([
    { reason: '服务端处理失败' },
    { reason: '数据冲突', cause: OWNERSHIP },
    { reason: '归属类拒绝（全局/他店数据），已标记冲突不再重推，人工修改后自动重推' },
  ])
  expect(sync.journal.readSyncLog(1)).toMatchObject([
    { status: 'partial', message: '1 条推送失败' },
  ])

  office.tokens.clear()
  office.tokens.add('next')
  expect(await pushed(['dish'])).toEqual({})
  db.exec('UPDATE dishes SET price = 2')
  expect((await pushed(['dish'])).dish).toHaveLength(1)
})

test.each([
  ['SERVER_WINS', '2030-01-01 08:00:00', 0, 1],
  ['CLIENT_WINS', '2030-01-01 10:00:00', 1, 1],
  ['TIMESTAMP_WINS', '2030-01-01T09:00:00', 1, 1],
  ['TIMESTAMP_WINS', '2030-01-01 09:00:01', 0, 1],
  ['TIMESTAMP_WINS', 'soon', 0, 1],
  ['toString', '2030-01-01 08:00:00', 0, 0],
  ['MANUAL', '2030-01-01 08:00:00', 0, undefined],
])(
  "%s against head office's member of %s leaves mark %i",
  async (strategy, updatedAt, mark, resolvedCount) => {
    const { office, sync, state, events } = await busyTill()
    const conflicts = ['member', 'order'].map((dataType) => ({
      dataType,
      id: 1,
      serverData: { updatedAt },
    }))
    sync.config.set('conflictStrategy', strategy)
    office.answer('push', { conflicts })
    await sync.push()

    expect(state()).toEqual({ ...delivered, members: [mark, 0] })
    const manual = strategy === 'MANUAL'
    expect(events('sync:conflicts')).toEqual(manual ? [conflicts] : [])
    expect(events('sync:conflictsResolved')).toEqual(
      manual ? [] : [{ strategy, count: 2, resolvedCount }],
    )
  },
)

test('what failed in a push of tables alone is told once, and over when they have got through', async () => {
  const { office, db, sync } = await tillAndOffice()
  db.exec('INSERT INTO tables (number) VALUES (1)')
  const refused = { body: { code: 200, data: { failCount: 1 } } }
  for (const trouble of [{ status: 401 }, refused, refused]) {
    office.plan('push', trouble)
    await sync.push(['table'])
    expect(sync.getFailures()).toMatchObject([{ dataType: '-' }])
  }
  await sync.push(['table'])
  expect(sync.getStatus()).toMatchObject({ isFailing: false, hasFailures: false })
})
