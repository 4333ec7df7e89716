import { expect, test } from 'vitest'
import { tillAndOffice } from '@/testing/till'

const BIG = '1900000000000000001'
const member = { id: BIG, phone: '13800000000', name: '王', balance: 100, version: 2 }

async function tillWithMember() {
  const till = await tillAndOffice()
  await till.pullRows({ member: [member] })
  const members = () => till.rows('SELECT id, phone, name, balance, local_modified FROM members')
  return { ...till, members }
}

test.each([
  [
    'a newer frame',
    '',
    { name: '李', balance: 80, version: 3 },
    { name: '李', balance: 80, local_modified: 0 },
  ],
  ['an older frame', '', { name: '李', balance: 80, version: 1 }, { name: '王', balance: 100 }],
  ['a new phone', '', { phone: '139', version: 3 }, { phone: '139', balance: 100 }],
  [
    'a frame after a recharge',
    'balance = 150',
    { name: '李', balance: 80, version: 3 },
    { name: '李', balance: 150, local_modified: 1 },
  ],
  ['the same frame after an edit', "name = '张', phone = '137'", {}, { name: '张', phone: '137' }],
])('a member meets %s', async (_, edit, fields, expected) => {
  const { db, pullRows, members } = await tillWithMember()
  if (edit) db.exec(`UPDATE members SET ${edit}`)
  await pullRows({ member: [{ ...member, ...fields }] })
  expect(members()).toMatchObject([{ id: 1, ...expected }])
})

test.each([
  ['in turn', [0, 1]],
  ['the other way round', [1, 0]],
  ['in the first pull after a restore', [1, 0]],
])(
  "whoever gets another member's old number gets neither his money nor his past: %s",
  async (when, order) => {
    const { office, db, sync, pullRows, members } = await tillWithMember()
    const renumbered = { ...member, phone: '139', version: 3 }
    const successor = { id: 5, phone: member.phone, name: '李', balance: 5, version: 1 }
    const list = order.map((index) => [renumbered, successor][index])
    if (when.includes('restore')) {
      db.exec("UPDATE members SET local_modified = 3, sync_status = 'pending'")
      sync.config.set('restoredFrom', '1')
    }
    // With a new member waiting, the push looks first whom head office has.
    db.exec("INSERT INTO members (phone) VALUES ('150')")
    office.answer('pull', { changes: { member: list.map((data) => ({ id: data.id, data })) } })
    await sync.push()
    await pullRows({ member: list })
    expect(members()).toMatchObject([
      { id: 1, phone: '139', name: '王', balance: 100 },
      { id: 2, phone: '150' },
      { id: 3, phone: member.phone, name: '李', balance: 5 },
    ])
  },
)

test('a number that is not yet free waits, while the row that frees it cannot be written', async () => {
  const { db, pullRows, members, isUpToDate } = await tillWithMember()
  const list = [
    { id: 5, phone: member.phone, name: '李', balance: 5, version: 1 },
    { ...member, phone: '139', version: 3 },
  ]
  db.exec(`CREATE TRIGGER refuse BEFORE UPDATE OF phone ON members
    BEGIN SELECT RAISE(ABORT, 'disk I/O error'); END`)
  await pullRows({ member: list })
  expect([members(), isUpToDate()]).toMatchObject([[{ name: '王', balance: 100 }], false])
  db.exec('DROP TRIGGER refuse')
  await pullRows({ member: list })
  expect(members()).toMatchObject([
    { name: '王', balance: 100 },
    { name: '李', balance: 5 },
  ])
})

test.each([
  ['nothing', '', 2],
  ['an order', 'INSERT INTO orders (order_no, member_id) VALUES (1, 1)', 1],
])(
  'a member who has %s here is deleted and registered anew within one pull',
  async (_, past, id) => {
    const { db, pullRows, members, rows } = await tillWithMember()
    if (past) db.exec(past)
    const again = { ...member, id: 5, balance: 30, version: 1 }
    await pullRows({ member: [again] }, { member: [BIG] })
    expect(members()).toMatchObject([{ id, balance: 30, local_modified: 0 }])
    expect(rows("SELECT * FROM sync_config WHERE key GLOB 'parked:*'")).toEqual([])
  },
)

test('members get the level of their name, also one that comes after them, and stay clean', async () => {
  const { pullRows, rows } = await tillAndOffice()
  await pullRows({
    member: ['金卡会员', '黑卡会员', '没有这级'].map((level, n) => ({
      id: n + 1,
      phone: `13${n}`,
      level,
    })),
    member_level: [
      { id: 71, name: '金卡会员', discount: 0.88 },
      { id: 72, name: '黑卡会员', discount: 0.7 },
    ],
  })
  expect(
    rows(`SELECT level_id, l.discount, m.local_modified
      FROM members m LEFT JOIN member_levels l ON l.id = level_id ORDER BY m.id`),
  ).toEqual([
    { level_id: 3, discount: 0.88, local_modified: 0 },
    { level_id: 5, discount: 0.7, local_modified: 0 },
    { level_id: null, discount: null, local_modified: 0 },
  ])
})

test('a ledger row waits for its member, and then comes under local ids', async () => {
  const { db, pullRows, row, isUpToDate } = await tillAndOffice()
  db.exec('UPDATE employees SET server_id = 9')
  const entry = {
    id: 5,
    memberId: BIG,
    employeeId: 9,
    amount: -20,
    deviceNo: 2,
    localTransactionId: 1,
  }
  await pullRows({ member_transaction: [entry], member: [member] })
  expect(isUpToDate()).toBe(false)

  await pullRows({ member_transaction: [entry] })
  expect(row('SELECT * FROM member_transactions')).toMatchObject({
    id: 1,
    server_id: 5,
    member_id: 1,
    employee_id: 1,
    type: 'consume',
    amount: -20,
    local_modified: 0,
  })
  await pullRows({ member_transaction: [{ id: 5, remark: '更正' }] })
  expect(row('SELECT type, amount FROM member_transactions')).toEqual({
    type: 'consume',
    amount: null,
  })
})

test.each([
  ['its local id', { deviceNo: 1, localTransactionId: 7 }, null, 5],
  ['its number', { deviceNo: 2, transactionNo: 'T1' }, null, 5],
  ['its number, though bound otherwise', { transactionNo: 'T1' }, 4, 4],
])('a ledger row that is here already is told by %s', async (_, fields, before, after) => {
  const { db, pullRows, rows, isUpToDate } = await tillWithMember()
  db.exec(`INSERT INTO member_transactions (id, member_id, type, amount, transaction_no, server_id, local_modified)
    VALUES (7, 1, 'recharge', 50, 'T1', ${before}, -1)`)
  await pullRows({ member_transaction: [{ id: 5, memberId: BIG, ...fields }] })
  expect(rows('SELECT amount, server_id, local_modified FROM member_transactions')).toEqual([
    { amount: 50, server_id: after, local_modified: 0 },
  ])
  expect(isUpToDate()).toBe(true)
})

test('coupons of an unknown template share one archive template, and follow head office when clean', async () => {
  const { db, pullRows, rows } = await tillWithMember()
  const coupon = (id: number) => ({
    id,
    memberId: BIG,
    couponId: 88,
    couponNo: `CP${id}`,
    discountValue: 5,
  })
  await pullRows({ member_coupon: [{ ...coupon(1), status: 1, usedAt: '昨天' }, coupon(2)] })
  expect(rows('SELECT name, status, local_modified FROM coupons WHERE server_id = 88')).toEqual([
    { name: '云端存档券#88', status: 0, local_modified: 0 },
  ])

  db.exec("UPDATE member_coupons SET status = 1, used_at = '今天' WHERE id = 2")
  await pullRows({ member_coupon: [{ id: 1 }, coupon(2)] })
  expect(rows('SELECT status, used_at, discount_value FROM member_coupons ORDER BY id')).toEqual([
    { status: 0, used_at: null, discount_value: 5 },
    { status: 1, used_at: '今天', discount_value: 5 },
  ])
})

test("a coupon's redemption is not settled by an older echo while its push is out", async () => {
  const { office, db, sync, pullRows, row } = await tillWithMember()
  db.exec(
    "INSERT INTO member_coupons (member_id, coupon_id, coupon_no, status) VALUES (1, 1, 'CP1', 1)",
  )
  const release = office.hold('push', { status: 400 })
  const push = sync.push()
  await expect.poll(() => office.received('push')).toHaveLength(1)
  await pullRows({ member_coupon: [{ id: 5, couponNo: 'CP1', status: 0 }] })
  release()
  await push
  expect(row('SELECT server_id, status, local_modified FROM member_coupons')).toEqual({
    server_id: 5,
    status: 1,
    local_modified: 1,
  })
})

test("another till's gift is not taken for an equal one that waits here", async () => {
  const { db, pullRows, marks } = await tillWithMember()
  db.exec("INSERT INTO member_gifts (member_id, gift_type, gift_name) VALUES (1, 'dish', '米饭')")
  const gift = { id: 10, memberId: BIG, giftType: 'dish', deviceNo: 2, localGiftId: 1 }
  await pullRows({ member_gift: [gift] })
  expect(marks('member_gifts')).toEqual([1, 0])
})

test('gifts are bound by their local id, else by what they are, else they are new', async () => {
  const { db, pullRows, rows } = await tillWithMember()
  db.exec(`INSERT INTO member_gifts (id, member_id, gift_type, gift_name, gift_value, local_modified)
    VALUES (1, 1, 'dish', '米饭', NULL, -1), (2, 1, 'dish', '米饭', NULL, -1), (3, 1, 'dish', '改过', '9', 0)`)
  const gift = (id: number) => ({ id, memberId: BIG, giftType: 'dish' })
  await pullRows({
    member_gift: [{ ...gift(10), deviceNo: 1, localGiftId: 3 }, gift(11), gift(12), gift(13)],
  })
  expect(
    rows('SELECT server_id, gift_name FROM member_gifts ORDER BY id').map(Object.values),
  ).toEqual([
    [11, '米饭'],
    [12, '米饭'],
    [10, '改过'],
    [13, ''],
  ])
})
