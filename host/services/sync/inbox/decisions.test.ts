/*
 * Exercises accept and reject on a till with its own database and a fake head office, and compares
 * what each side holds afterwards. Every test starts from inboxWith, which lists the order W1, and
 * then changes head office's copy or plans a trouble before it decides. The cases turn on replies
 * that are refused, lost or late, where the local order must be kept, undone or reported as
 * doubtful.
 */
import { expect, test } from 'vitest'
import type { Trouble } from '@/testing/fakes/headOffice'
import { tillAndOffice } from '@/testing/till'
import { until } from '@/testing/timers'
import { accept, reject } from './decisions'
import { OnlineOrderService } from './onlineOrderService'

/**
 * Above 2^53 - 1 (9007199254740991), where a JavaScript number would lose the last digits; as a
 * string the id keeps them all.
 */
const BIG = '1900000000000000001'
const paid = { payMethod: 'WECHAT', payStatus: 1, paidAt: '2030-01-01T12:00:05.123+08:00' }

/** The order W1 over ¥36.50 is listed. */
async function inboxWith(fields = {}) {
  const till = await tillAndOffice()
  const inbox = new OnlineOrderService(till.sync)
  const items = [{ dishId: BIG, dishName: '米饭', price: 36.5, quantity: 1, subtotal: 36.5 }]
  // The order is placed before the poll, or the inbox would not list it. The given fields are
  // spread last, so a test can replace the amounts or the items.
  till.office.place({ orderNo: 'W1', originalAmount: 36.5, finalAmount: 36.5, items, ...fields })
  await inbox.poll()
  const orders = () => till.rows('SELECT * FROM orders')
  // Tests change inCloud after the poll, to stand for what has happened at head office since the
  // order was listed.
  return { ...till, inbox, orders, inCloud: till.office.orders.get('W1')! }
}

test('a paid order becomes a completed one, with its table, member, dishes and fees', async () => {
  const { db, inbox, orders, rows, inCloud, marks, events } = await inboxWith({
    ...paid,
    orderType: 'DINE_IN',
    tableName: 'A1',
    guestCount: 3,
    originalAmount: 20.1,
    memberId: 99,
    customerName: '王先生',
    customerPhone: '138',
    remark: '少辣',
    items: [
      { dishId: BIG, dishName: '米饭', specInfo: '大碗', price: 2, quantity: 2, subtotal: 4 },
      { dishId: 5, dishName: '没有的菜', specInfo: '', price: 16.1, quantity: 1, subtotal: 16.1 },
    ],
  })
  // The member has no cloud id here, so memberId 99 finds nobody and the phone 138 leads to member
  // 6. The local dish 5 has no server_id, so the order's dish 5 must not be taken for it. The old
  // fee settings are cleared, which leaves these four to count.
  db.exec(`
    INSERT INTO tables (id, number) VALUES (4, 'A1');
    INSERT INTO members (id, phone) VALUES (6, '138');
    INSERT INTO dishes (id, name, price, server_id) VALUES (7, '米饭', 2, ${BIG}), (5, '自建', 1, NULL);
    DELETE FROM additional_fee_configs;
    INSERT INTO additional_fee_configs (name, fee_type, amount, apply_to, enabled) VALUES
      ('服务费', 'percentage', 5, 'all', 1), ('茶位', 'per_guest', 2, 'dine_in', 1),
      ('打包', 'fixed', 1, 'takeout', 1), ('停用', 'fixed', 1, 'all', 0)`)

  expect(await accept(inbox, 'W1', '小李')).toEqual({ success: true, localOrderId: 1 })
  // The amounts stay head office's 36.5, although the lines add up to 20.1 and fees are recorded
  // besides.
  expect(orders()).toMatchObject([
    {
      table_id: 4,
      member_id: 6,
      status: 'completed',
      pay_method: 'wechat',
      final_amount: 36.5,
      received_amount: 36.5,
      pay_time: '2030-01-01 12:00:05',
      remark: '[在线-堂食] 王先生138 少辣 线上已收款 ¥36.50 接单:小李',
      updated_at: expect.any(String),
    },
  ])
  expect(rows('SELECT dish_id, is_temp, spec_name FROM order_items ORDER BY id')).toEqual([
    { dish_id: 7, is_temp: 0, spec_name: '大碗' },
    { dish_id: 0, is_temp: 1, spec_name: null },
  ])
  // Five percent of 20.1 is 1.005, which is kept as 1.01; 2 for each of 3 guests is 6, on a base
  // of 3. The takeout fee and the disabled one leave no row.
  expect(rows('SELECT amount, base_amount FROM order_additional_fees ORDER BY id')).toEqual([
    { amount: 1.01, base_amount: 20.1 },
    { amount: 6, base_amount: 3 },
  ])
  expect(marks('orders')).toEqual([1])
  expect(inCloud).toMatchObject({ status: 'ACCEPTED', localOrderId: 1 })
  expect(events('online-order:pending-changed').at(-1)).toEqual([])
})

// W2 is neither listed nor known to head office. A line without a price breaks a NOT NULL column,
// which rolls back the order row with it. An amount that is no number is refused before the first
// insert.
test.each([
  ['W2', {}, '订单不在待接单列表，请刷新后重试'],
  ['W1', { items: [{ dishName: '没有价格' }] }, '写入本地订单失败: NOT NULL'],
  ['W1', { finalAmount: '面议' }, '写入本地订单失败: 订单金额无效'],
])('%s with %o is neither written nor acknowledged', async (orderNo, fields, message) => {
  const { office, inbox, orders } = await inboxWith(fields)
  expect(await accept(inbox, orderNo)).toEqual({
    success: false,
    message: expect.stringContaining(message),
  })
  // The local write comes before the acknowledgement, so a failed write means that head office
  // hears nothing.
  expect([orders(), office.received('accept')]).toEqual([[], []])
})

// The last column is the number of local orders left. With carriedOut the fake head office takes
// the order although its reply fails, so the order must stay; in the other two cases it has not
// taken it and the local order must go.
test.each<[string, Trouble, object, number]>([
  [
    'taken, but answered 502',
    { status: 502, carriedOut: true },
    { success: true, recovered: true },
    1,
  ],
  [
    'taken, but not answered',
    { drop: true, carriedOut: true },
    { success: true, recovered: true },
    1,
  ],
  [
    'refused',
    { status: 409, body: { message: '已取消' } },
    { success: false, message: '已取消' },
    0,
  ],
  ['never received', { drop: true }, { success: false }, 0],
])('an acknowledgement that is %s', async (_, trouble, reply, kept) => {
  const { office, inbox, orders, marks } = await inboxWith(paid)
  // Just the acknowledgement is troubled: the query that follows it still gets an answer and can
  // settle the matter.
  office.rules.trouble = ({ name }) => (name === 'accept' ? trouble : undefined)
  expect(await accept(inbox, 'W1')).toMatchObject(reply)
  expect([orders().length, marks('order_items').length]).toEqual([kept, kept])
})

test('an order that another till has taken is undone', async () => {
  const { inbox, orders, inCloud } = await inboxWith()
  // The status alone would look like a success; the foreign deviceId shows that this till did not
  // get the order.
  Object.assign(inCloud, { status: 'ACCEPTED', deviceId: 'another' })
  expect(await accept(inbox, 'W1')).toEqual({ success: false, message: '订单已被处理' })
  expect(orders()).toEqual([])
})

test('an order in doubt stays, and a second try finds it and what was paid since', async () => {
  const { office, inbox, orders, inCloud } = await inboxWith()
  // Every request fails here, the query after the acknowledgement included, so nothing tells
  // whether head office took the order, and it may not be deleted.
  office.rules.trouble = () => ({ status: 400, body: { message: '维护中' } })
  expect(await accept(inbox, 'W1')).toEqual({
    success: false,
    localOrderId: 1,
    unknownState: true,
    message: '接单回传结果未知（维护中），本地订单 #1 已保留，请刷新待接单列表核对云端状态',
  })
  expect(orders()).toMatchObject([{ status: 'pending', received_amount: 0, pay_method: null }])

  office.rules.trouble = undefined
  // The order is paid between the two tries. The second one finds local order 1, writes no other,
  // and settles it at 36.5 - 6.5 = 30.
  Object.assign(inCloud, paid, { rejectRefundAmount: 6.5 })
  expect(await accept(inbox, 'W1')).toEqual({ success: true, localOrderId: 1 })
  expect(orders()).toMatchObject([
    {
      status: 'completed',
      received_amount: 30,
      remark: '[在线订单] 线上已收款 ¥30.00（差额 ¥6.50 已线上退回）',
    },
  ])
})

// The undo deletes the row only if both status and updated_at are as written, so a change to
// either one must save it.
test.each(["status = 'completed'", "updated_at = '2031-01-01 00:00:00'"])(
  'an order that got %s during the acknowledgement is not undone',
  async (change) => {
    const { office, db, inbox, orders } = await inboxWith()
    // The held reply leaves a gap between the local write and the refusal, in which the order can
    // be changed as if by a cashier.
    const release = office.hold('accept', { status: 409 })
    const reply = accept(inbox, 'W1')
    await until(() => office.received('accept').length)
    db.exec(`UPDATE orders SET ${change}`)
    release()
    expect(await reply).toMatchObject({ success: false, unknownState: true })
    expect(orders()).toHaveLength(1)
  },
)

// No amount, an empty one and the full 36.5 all reject the whole order. The three bad amounts are
// refused before head office is told, so the order stays PENDING there; 36.51 is over by a single
// fen.
test.each([
  [undefined, { success: true }],
  ['', { success: true }],
  [36.5, { success: true }],
  [0, { success: false, message: '退款金额须大于 0' }],
  ['五元', { success: false, message: '退款金额须大于 0' }],
  [36.51, { success: false, message: '退款金额不能超过实付金额 ¥36.50' }],
])('a rejection with a refund of %o writes no order', async (refundAmount, reply) => {
  const { inbox, orders, inCloud } = await inboxWith()
  expect(await reject(inbox, 'W1', { refundAmount })).toEqual(reply)
  expect(inCloud).toMatchObject(
    reply.success ? { status: 'REJECTED', reason: '门店暂时无法接单' } : { status: 'PENDING' },
  )
  expect(orders()).toEqual([])
})

/**
 * Head office's latest copy shows the payment, so the order is complete at 36.5 - 5 = 31.5.
 */
const fromFresh = {
  status: 'completed',
  remark: '[在线订单] 线上已收款 ¥31.50（部分退款差额 ¥5.00 已线上退回）',
}
/**
 * The listed copy is older than the payment, so the same 31.5 is still to be collected at the
 * till.
 */
const fromListed = {
  status: 'pending',
  remark: '[在线订单] 部分拒退差额 ¥5.00 已核减，到店实收 ¥31.50',
}

// The troubles are keyed by the name of the request: reject is the decision, order the query after
// it. Where no order is expected, W1 must still be in the list.
test.each<[string, Record<string, Trouble>, object | undefined]>([
  ['answered', {}, fromFresh],
  ['not answered', { reject: { drop: true, carriedOut: true } }, fromFresh],
  ['answered, and the query fails', { order: { status: 500 } }, fromListed],
  ['never received', { reject: { drop: true } }, undefined],
])('a partial refund, of an order paid since it was listed, is %s', async (_, troubles, order) => {
  const { office, inbox, orders, inCloud } = await inboxWith()
  Object.assign(inCloud, paid)
  office.rules.trouble = ({ name }) => troubles[name]
  expect(await reject(inbox, 'W1', { refundAmount: '5' })).toMatchObject(
    order ? { success: true, partialAccepted: true, localOrderId: 1 } : { success: false },
  )
  expect(orders()).toMatchObject(order ? [{ ...order, final_amount: 31.5 }] : [])
  expect(inbox.pendingOrders).toHaveLength(order ? 0 : 1)
})

test('a partial refund whose order cannot be written says what to do', async () => {
  const { db, inbox } = await inboxWith()
  // reject tells head office before it touches the database, so the refund has gone through when
  // the write fails. accept looks at the database first and stops there.
  db.close()
  expect(await reject(inbox, 'W1', { refundAmount: 5 })).toMatchObject({
    success: true,
    localOrderFailed: true,
    message: expect.stringContaining('请在收银台手工补单 W1'),
  })
  expect(await accept(inbox, 'W1')).toEqual({ success: false, message: '数据库未就绪' })
})
