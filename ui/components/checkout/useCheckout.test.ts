/*
 * Runs useCheckout against a database behind the page bridge and checks what a sale leaves there
 * and what the cashier is told. beforeEach seeds one dish, one member and the open order R1 with a
 * paid deposit, and open() builds a checkout on a request that each test varies. Messages and
 * warnings gather in told, finished order numbers in done, and both printing calls in print. The
 * cases cover repeated presses, lost answers, online payments that find no order, and data that
 * changes between opening and paying.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { GuardedStatement } from '@/common/sql'
import type { Connection, Row } from '@/host/db/connection'
import { openPageBridge } from '@/testing/pageBridge'
import { hearWarnings } from '@/testing/warnings'
import { dbQuery } from '@/ui/core/database'
import { emptyCart } from '@/ui/lib/cart/cart'
import { dishLine } from '@/ui/lib/cart/cartOperations'
import { readBill } from '@/ui/lib/checkout/orderBill'
import { noPromotions, type FullGiftActivity } from '@/ui/lib/marketing/promotions'
import { readOrderLines } from '@/ui/lib/orders/openOrder'
import { readOrderRow } from '@/ui/lib/orders/orderList'
import { composeBill, type TotalRow } from '@/ui/lib/pricing/bill'
import { priceCart } from '@/ui/lib/pricing/priceCart'
import { checkoutRequest } from '@/ui/pages/cashier/checkoutRequest'
import type { CheckoutRequest } from './request'
import { useCheckout } from './useCheckout'

/**
 * Vitest lifts vi.mock above the imports, so whatever its factories use has to be hoisted with it.
 */
const told = vi.hoisted(() => [] as string[])
vi.mock('element-plus', () => {
  const tell = (said: string | { message: string }) =>
    void told.push(typeof said === 'string' ? said : said.message)
  return { ElMessage: { success: tell, warning: tell, error: tell, info: tell } }
})
// Warnings go to the same list as the messages, so a test can check their order and that nothing
// else was said.
hearWarnings((message) => told.push(message))
/**
 * Kitchen ticket and receipt share this one mock, so a finished sale counts as two calls.
 */
const print = vi.hoisted(() => vi.fn(async () => {}))
vi.mock('@/ui/core/printing/kitchenTickets', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  autoPrintKitchenOrder: print,
}))
vi.mock('@/ui/core/printing/receipts', () => ({ promptPrintReceipt: print }))

let db: Connection
let done: string[]
const rows = (sql: string) => db.prepare(sql).all<Row>()

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  db = openPageBridge()
  // The deposit of 100 is more than the dish costs, so a test that pays R1 has nothing left to
  // collect unless it changes the deposit first.
  db.exec(`
    INSERT INTO dishes (id, name, price) VALUES (901, '酸菜鱼', 68.5);
    INSERT INTO members (id, phone, name, balance, points) VALUES (901, '13800000000', '王芳', 100, 0);
    INSERT INTO tables (id, number) VALUES (901, 'A1');
    INSERT INTO table_reservations (id, table_id, phone, reservation_time, deposit, deposit_paid)
    VALUES (901, 901, '1', '2026-03-01', 100, 1);
    INSERT INTO orders (id, order_no, status, reservation_id, updated_at)
    VALUES (901, 'R1', 'confirmed', 901, '2026-03-01 12:00:00')`)
  Object.assign(window.mensaro.db, {
    generateCustomerNo: async () => ({ success: true, data: { customerNo: 'A0001' } }),
  })
  Object.assign(window.mensaro, { table: { notifyChanged: () => {} } })
  told.length = 0
  done = []
  print.mockClear()
})

const member = { id: 901, name: '王芳', balance: 100 }
/**
 * resumedUpdatedAt has to equal the updated_at seeded for R1, or the sale is refused as changed in
 * another window.
 */
const order = {
  resumedOrderNo: 'R1',
  resumedOrderId: 901,
  resumedUpdatedAt: '2026-03-01 12:00:00',
}
/**
 * Without newOrderNo each opening generates its own number. Tests that need two openings to mean
 * the same sale pass one.
 */
const open = (values: Partial<CheckoutRequest> = {}) =>
  useCheckout(
    {
      tableInfo: null,
      memberInfo: null,
      cartItems: [dishLine({ id: 901, name: '酸菜鱼', price: 68.5 })],
      lineReductions: [],
      originalAmount: 68.5,
      discountRate: 10,
      discountAmount: 0,
      wipeZero: 0,
      finalAmount: 68.5,
      bill: {},
      resumedOrderNo: null,
      resumedOrderId: null,
      ...values,
    },
    (orderNo) => done.push(orderNo),
  )

test('one opening books one sale, however often it is confirmed', async () => {
  const { submitCheckout, cashText, change } = open()
  // The proposed cash is the amount rounded up to whole yuan: 68.5 gives 69.
  expect(cashText.value).toBe('69')
  cashText.value = '100'
  expect(change.value).toBe(31.5)
  // The second call finds submitting set and returns without a word. The third comes after the
  // commit, which is why just one refusal is expected below.
  await Promise.all([submitCheckout(), submitCheckout()])
  await submitCheckout()
  // The seeded order has id 901, so a higher id picks out what the test itself has booked.
  expect(
    rows('SELECT received_amount, change_amount, customer_no FROM orders WHERE id > 901'),
  ).toEqual([{ received_amount: 100, change_amount: 31.5, customer_no: 'A0001' }])
  expect(done).toHaveLength(1)
  expect(print).toHaveBeenCalledTimes(2)
  expect(told).toEqual(['结账成功！', '本次结账已完成，请勿重复提交'])
})

test('what was taken off a placed order is logged with its payment, and not without', async () => {
  // The placed order holds a fish and a chicken, but the cart below keeps just the fish, tied to
  // its stored row by order_item_id 5. The chicken in row 6 is therefore what was taken off.
  db.exec(`INSERT INTO order_items (id, order_id, order_no, dish_id, dish_name, price, quantity)
           VALUES (5, 901, 'R1', 901, '酸菜鱼', 68.5, 1), (6, 901, 'R1', 0, '鸡', 57.5, 1)`)
  const fish = dishLine({ id: 901, name: '酸菜鱼', price: 68.5 }, { order_item_id: 5 })
  const returns = () => rows("SELECT details FROM operation_logs WHERE action = '退菜'")
  // The stale resumedUpdatedAt makes the sale fail, and then the return must not be logged either.
  await open({ ...order, cartItems: [fish], resumedUpdatedAt: 'earlier' }).submitCheckout()
  expect([done, returns()]).toEqual([[], []])
  await open({ ...order, cartItems: [fish] }).submitCheckout()
  expect(done).toEqual(['R1'])
  expect(returns()).toEqual([{ details: '订单 R1 退菜：鸡 x1，原因：收银台修改了订单' }])
})

test('the bill that the cart shows is that of the paid order', async () => {
  // The index serves as dish id. The cola becomes a gift below, so its 6 yuan stay out of the
  // original amount of 180.30.
  const [fish, cola] = [180.3, 6].map((price, id) => dishLine({ id, name: '菜', price }))
  const cart = {
    ...emptyCart(),
    cartItems: [fish, { ...cola, is_gift: 1 as const }],
    currentMember: member,
    discountRate: 9,
    wipeZeroAmount: 0.3,
  }
  const fee = { fee_config_id: null, fee_type: 'fixed', apply_to: 'all' }
  const anyDish = { dish_ids: null, stackable: 0, scope_type: null, scope_ids: null }
  const fivePoints = {
    gift_type: 'points',
    gift_value: '{"points":5}',
    gift_quantity: 1,
    member_only: 0,
  }
  // The rate of 9 tenths would take off 18.03, less than the activity's 30, and has no row on the
  // expected bill. What remains is 180.30 - 30 + 2 - 0.30 = 152.00, and the free bag gets no row.
  const price = priceCart(cart, {
    ...noPromotions(),
    fullReduceActivities: [
      { ...anyDish, id: 1, name: '满150减30', condition_amount: 150, reduce_amount: 30 },
    ],
    fullGiftActivities: [{ ...anyDish, id: 1, name: '满赠', condition_amount: 100, ...fivePoints }],
    pointsDeductionConfig: { enabled: false, ratio: 100 },
    seatedTables: [],
    feeConfigs: [
      { ...fee, fee_name: '打包费', config_amount: 2 },
      { ...fee, fee_name: '免费袋', config_amount: 0 },
    ],
  })
  // With no gift activity planGift returns null, so nothing counts as withheld and the fullgift
  // entry of the attribution is stored with the order.
  const request = { ...checkoutRequest(cart, price), fullGiftActivity: null }
  const checkout = useCheckout(request, (orderNo) => done.push(orderNo))
  // The member's balance of 100 would be proposed but cannot cover 152.
  checkout.payMethod.value = 'cash'
  await checkout.submitCheckout()

  const order = (await readOrderRow(dbQuery, done[0]))!
  const { totals } = await readBill(dbQuery, order, await readOrderLines(dbQuery, done[0]))
  const textOf = (rows: TotalRow[]) => rows.map(({ label, text }) => label + text).join(' ')
  const rows = '原价¥180.30 满150减30-¥30.00 满赠活动（5积分）¥0.00 打包费+¥2.00 抹零-¥0.30'
  // The cart's bill and the one read back from the database must agree row by row; just the last
  // label differs, from due to paid.
  expect(textOf(composeBill(request.bill, cart.cartItems).totals)).toBe(`${rows} 应付¥152.00`)
  expect(textOf(totals)).toBe(`${rows} 实付¥152.00`)
})

/**
 * Lets the transaction commit and then throws, as if the connection broke before the answer came:
 * the sale stands, but the checkout takes it for failed. The real transaction is put back
 * afterwards, and told is emptied so that the caller starts from a clean list.
 */
async function loseAnswer(press: () => Promise<unknown>) {
  const { transaction } = window.mensaro.db
  Object.assign(window.mensaro.db, {
    transaction: async (list: GuardedStatement[]) => {
      await transaction(list)
      throw new Error('与主程序的连接已中断')
    },
  })
  await press()
  Object.assign(window.mensaro.db, { transaction })
  expect(told.splice(0)).toEqual(['结账失败：与主程序的连接已中断'])
}

const sales = () => rows(`SELECT id FROM orders WHERE status = 'completed'`)
/**
 * Told when the order turns out to be stored already, followed by the usual success.
 */
const found = ['本单此前已入账，请勿重复收款', '结账成功！']

test.each([
  ['a new order', { newOrderNo: 'N1' }],
  ['an order taken back', order],
])('%s whose answer was lost is done at the next press, in any opening', async (_, values) => {
  await loseAnswer(open(values).submitCheckout)
  // A new opening knows nothing of the first press and has to recognise the sale by its stored
  // order. The first press threw before onDone and printing, so they happen once, here.
  await open(values).submitCheckout()
  expect(told).toEqual(found)
  expect([sales().length, done.length, print.mock.calls.length]).toEqual([1, 1, 2])
})

test.each<[string, Partial<CheckoutRequest>]>([
  ['amount', { finalAmount: 60 }],
  ['dish', { cartItems: [dishLine({ id: 902, name: '水煮鱼', price: 68.5 })] }],
])('another %s under a taken number is warned of, and then a sale of its own', async (_, other) => {
  await loseAnswer(open({ newOrderNo: 'N1' }).submitCheckout)
  // One opening is pressed twice on purpose: the refusal makes it generate a fresh order number,
  // and the second press books under that.
  const { submitCheckout } = open({ newOrderNo: 'N1', ...other })
  await submitCheckout()
  expect(told).toEqual(['结账失败：订单号已存在，本单可能已在其他窗口入账，请核对后再提交'])
  await submitCheckout()
  expect(sales()).toHaveLength(2)
})

test('an open order that somebody else was paid for is not our sale', async () => {
  await open(order).submitCheckout()
  // The first press got its answer here, unlike under loseAnswer, so the second opening is refused
  // and not told that its sale was found.
  await open(order).submitCheckout()
  expect(told.at(-1)).toBe('结账失败：订单状态已变化（可能已结账或已取消），请重新操作')
})

test('a sale that stands takes no second payment, and hides none', async () => {
  const payment = { outTradeNo: 'T1', platformOrderNo: 'P1' }
  const online = { channel: 'alipay', amount: 68.5, payment } as const
  const first = open({ newOrderNo: 'N1' })
  await loseAnswer(() => first.submitCheckout(online))
  // The opening still holds its payment and has sent it before, so finding the sale does not
  // report the money as unbooked.
  await first.submitCheckout()
  expect(told.splice(0)).toEqual(found)

  // The stored sale matches, so mayTakePayment finishes it through submitCheckout and answers
  // false to keep a second payment from being taken.
  expect(await open({ newOrderNo: 'N1' }).mayTakePayment()).toBe(false)
  expect(told.splice(0)).toEqual(found)

  // This payment is new to its opening while the sale already stands, so it paid for nothing and
  // must be told of with its platform number.
  await open({ newOrderNo: 'N1' }).submitCheckout(online)
  expect(told).toContainEqual(expect.stringContaining('平台单号：P1'))
  expect(sales()).toHaveLength(1)
})

test('a payment that comes too late for its sale is told of', async () => {
  const payment = { outTradeNo: 'T1', platformOrderNo: 'P1' }
  const online = { channel: 'alipay', amount: 68.5, payment } as const
  const [sold, left] = [open(), open()]
  await sold.submitCheckout()
  // One checkout has committed and the other was left unpaid; either state turns an arriving
  // payment away.
  left.leave()
  told.length = 0
  await sold.submitCheckout(online)
  await left.submitCheckout(online)
  const warning = expect.stringMatching(/^收款未入账.*P1/)
  expect([told, sales().length]).toEqual([[warning, warning], 1])
})

test('a pay code is no amount of cash, nor does a second Enter book any', async () => {
  const { cashText, change, canSubmit, submitCheckout } = open()
  cashText.value = '134567890123456789'
  expect(change.value).toBe(0)
  // The amount is over the limit of one million, so the press is refused and the box emptied. That
  // leaves too little cash for a second Enter to book.
  await submitCheckout()
  expect([sales(), canSubmit.value]).toEqual([[], false])
  // The largest amount in cents below the limit is still accepted as cash.
  cashText.value = '999999.99'
  await submitCheckout()
  expect(sales()).toHaveLength(1)
})

test('money taken online is not forgotten when the sale is refused', async () => {
  const payment = { outTradeNo: 'T1', platformOrderNo: 'P1' }
  const { submitCheckout, mayTakePayment, leave, canSubmit } = open(order)
  expect(await mayTakePayment()).toBe(true)
  db.exec(`UPDATE orders SET updated_at = '2026-03-01 12:05:00'`)
  expect(await mayTakePayment()).toBe(false)
  // The payment is kept in paid before the sale is tried, so the refusal does not lose it, and
  // leave() can still warn of it.
  await submitCheckout({ channel: 'alipay', amount: 68.5, payment })
  expect(told.at(-1)).toBe('结账失败：该订单已在其他窗口被取用或修改，请刷新后重新取单')
  leave()
  expect(told.at(-1)).toContain('平台单号：P1')

  // With the old timestamp back the sale can go through. It is submitted without an argument, so
  // the alipay row below must come from the payment kept earlier.
  db.exec(`UPDATE orders SET updated_at = '2026-03-01 12:00:00'`)
  expect(canSubmit.value).toBe(true)
  await submitCheckout()
  expect(
    rows(`SELECT pay_method, extra_data FROM payment_transactions WHERE trade_type = 'pay'`),
  ).toEqual([
    { pay_method: 'alipay', extra_data: '{"out_trade_no":"T1","platform_order_no":"P1"}' },
  ])
})

// Each change spoils one thing the sale relies on: stock, coupon, member or points.
test.each([
  ['UPDATE dishes SET stock = 1.5', '「酸菜鱼」库存不足，无法结账'],
  ['UPDATE member_coupons SET status = 1', '优惠券已被使用、已过期或不属于当前会员'],
  ['DELETE FROM members', '优惠券已被使用、已过期或不属于当前会员'],
  ['UPDATE members SET points = 100', '会员积分不足，积分抵扣失败'],
])('after %s nobody is asked to pay for a sale that would be refused', async (change, reason) => {
  db.exec(`
    INSERT OR REPLACE INTO settings (key, value)
    VALUES ('enable_stock', 'true'), ('auto_reduce_stock', 'true'), ('stock_shortage_action', 'forbid');
    UPDATE dishes SET stock_enabled = 1, stock = 2;
    UPDATE members SET points = 500;
    INSERT INTO coupons (id, name, type) VALUES (901, '券', 'cash');
    INSERT INTO member_coupons (id, member_id, coupon_id, status) VALUES (901, 901, 901, 0)`)
  const fish = dishLine({ id: 901, name: '酸菜鱼', price: 68.5 })
  // Two lines of the same fish need the whole stock of 2, so 1.5 is too little, though it would do
  // for one line.
  const { mayTakePayment } = open({
    memberInfo: member,
    cartItems: [fish, fish],
    selectedCoupon: { id: 901 } as CheckoutRequest['selectedCoupon'],
    pointsDeduction: { amount: 5, points: 500 },
  })
  // The first answer proves that the setup itself is payable, so the later refusal can come just
  // from the change.
  expect(await mayTakePayment()).toBe(true)
  db.exec(change)
  expect([await mayTakePayment(), told]).toEqual([false, [reason]])
})

test('a party that has eaten can pay, whoever used up the stock since', async () => {
  db.exec(`UPDATE dishes SET stock_enabled = 1, stock = 0;
    INSERT OR REPLACE INTO settings (key, value)
    VALUES ('enable_stock', 'true'), ('auto_reduce_stock', 'true'), ('stock_shortage_action', 'forbid');
    UPDATE table_reservations SET deposit_paid = 0`)
  // R1 was placed before, so an empty stock does not block it, and the stock stays at 0 and does
  // not turn negative. The new order that follows is refused.
  await open(order).submitCheckout()
  expect([sales().length, rows('SELECT stock FROM dishes')]).toEqual([1, [{ stock: 0 }]])
  await open().submitCheckout()
  expect(told.at(-1)).toBe('结账失败：「酸菜鱼」库存不足，无法结账')
})

test('a balance counts as it is now, and gives way to cash that is typed', async () => {
  // The request says 10 while the database holds 100. Once ready has reread the account, the
  // balance covers 68.5.
  const { ready, payMethod, change, takeCash, canSubmit } = open({
    memberInfo: { ...member, balance: 10 },
  })
  await ready
  expect([payMethod.value, canSubmit.value]).toEqual(['balance', true])
  takeCash('100')
  expect([payMethod.value, change.value]).toEqual(['cash', 31.5])
})

test('a balance that was spent elsewhere meanwhile is refused, and shown as it is then', async () => {
  const { ready, balance, submitCheckout } = open({ memberInfo: member })
  await ready
  db.exec('UPDATE members SET balance = 20')
  await submitCheckout()
  // The account is reread after the failure without being awaited by submitCheckout, so the test
  // has to wait for the new figure.
  await vi.waitFor(() => expect(balance.value).toBe(20))
})

test('a member who was deleted meanwhile can pay in cash, but not from the balance', async () => {
  const { payMethod, submitCheckout } = open({ memberInfo: member })
  db.exec('DELETE FROM members')
  expect(payMethod.value).toBe('balance')
  await submitCheckout()
  expect(told).toEqual(['结账失败：会员余额不足，扣款失败'])
  // Just the seeded order is there, so the refused sale has left no row behind.
  expect(rows('SELECT order_no FROM orders')).toEqual([{ order_no: 'R1' }])

  payMethod.value = 'cash'
  await submitCheckout()
  expect(told.at(-1)).toContain('王芳 档案已不存在')
  expect(done).toHaveLength(1)
})

test('a deposit above the amount leaves nothing to collect', async () => {
  const checkout = open({ ...order, memberInfo: member })
  // Used here to wait for the deposit: 68.5 of the 100 is applied, 31.5 is excess and nothing is
  // due, so the proposed balance gives way to cash of 0.
  await checkout.mayTakePayment()
  expect([checkout.amountDue.value, checkout.depositExcess.value]).toEqual([0, 31.5])
  expect([checkout.payMethod.value, checkout.cashText.value]).toEqual(['cash', '0'])
  await checkout.submitCheckout()
  expect(rows('SELECT trade_type, amount, refund_amount FROM payment_transactions')).toEqual([
    { trade_type: 'pay', amount: 0, refund_amount: 0 },
    { trade_type: 'deposit_apply', amount: 68.5, refund_amount: 0 },
    { trade_type: 'deposit_refund', amount: 0, refund_amount: 31.5 },
  ])
})

test.each([
  ['deposit', 'table_reservations', 'deposit_pay_method', order],
  ['member', 'members', 'level_id', { memberInfo: member }],
])('a %s that cannot be read is not taken for none', async (_, table, column, values) => {
  // Renaming a column makes the query that names it fail. The deposit's error is kept from loading
  // and thrown again by submitCheckout, so the guest is not charged as if there were no deposit.
  db.exec(`ALTER TABLE ${table} RENAME COLUMN ${column} TO unreadable`)
  const { submitCheckout, payMethod } = open(values)
  payMethod.value = 'cash'
  await submitCheckout()
  expect(told.at(-1)).toMatch(/^结账失败：.*no such column/)
  expect(sales()).toEqual([])
})

test('a free order is booked as one', async () => {
  const { payMethod, canSubmit, submitCheckout } = open({
    finalAmount: 0,
    isFreeOrder: true,
    memberInfo: member,
  })
  // With nothing to pay, cash is proposed even to a member, and 0 received covers 0 due. The order
  // is still stored as 'free', because isFreeOrder overrides the chosen method.
  expect([payMethod.value, canSubmit.value]).toEqual(['cash', true])
  await submitCheckout()
  expect(rows('SELECT pay_method, final_amount FROM orders WHERE id > 901')).toEqual([
    { pay_method: 'free', final_amount: 0 },
  ])
  // The balance is untouched, yet the visit counts.
  expect(rows('SELECT balance, visit_count FROM members')).toEqual([
    { balance: 100, visit_count: 1 },
  ])
})

test.each([
  ['a walk-in', null, []],
  ['a member', member, [{ activity_name: '满20送5积分' }]],
])('a gift for members is on the bill of %s only if it was given', async (_, memberInfo, given) => {
  const fiveToMembers = {
    id: 1,
    name: '满20送5积分',
    gift_type: 'points',
    gift_value: '{"points":5}',
  } as FullGiftActivity
  // The attribution is the same for both guests. For the walk-in the gift is withheld, and
  // submitCheckout then drops the fullgift entry before it is stored.
  const share = {
    activity_type: 'fullgift',
    activity_id: 1,
    activity_name: fiveToMembers.name,
    discount_amount: 0,
  } as const
  const values = { memberInfo, fullGiftActivity: fiveToMembers, activityAttribution: [share] }
  const { payMethod, submitCheckout } = open(values)
  payMethod.value = 'cash'
  await submitCheckout()
  expect(rows('SELECT activity_name FROM order_activities')).toEqual(given)
})
