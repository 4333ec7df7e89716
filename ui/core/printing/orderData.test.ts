/*
 * Tests what a receipt says, from stored rows through readReceipt to buildPrintOrderData. Each
 * test stores one order D1, adds dishes, payments, fees or promotions, and mostly compares the
 * totals as a single line of text. The amounts are chosen so that each total can be added up from
 * the parts before it.
 */
import { expect, test } from 'vitest'
import { openPageBridge } from '@/testing/pageBridge'
import { salesOf } from '@/testing/sales'
import type { SqlRow } from '@/ui/lib/sql'
import { buildPrintOrderData } from './orderData'
import { readReceipt } from './receipts'

const paidAt = '2026-03-01 13:00:00'

/**
 * `amount` is the final amount of the order, which is paid unless `row` overrides its pay time.
 * Dishes and payments are left to the test.
 */
function storedSale(amount: number, row: SqlRow = {}) {
  const db = openPageBridge()
  const sales = salesOf(db)
  sales.order('D1', '2026-03-01 12:00:00', amount, { pay_time: paidAt, ...row })
  return { db, ...sales }
}

async function printedData() {
  const { order, lines } = await readReceipt('D1')
  return buildPrintOrderData(order, lines)
}

/**
 * Joins label and text of each total, so one comparison covers wording, signs and order.
 */
const totals = async () =>
  (await printedData()).totals!.map(({ label, text }) => label + text).join(' ')

// The tea fee lies in the fee table and the service fee on the order itself: 100 + 4 + 30 = 134.
// The operator of the payment is named as cashier.
test("a receipt has all fees, the room's too, or fails; it names who took the money", async () => {
  const { db, line, payment } = storedSale(134, { service_fee: 30 })
  db.exec(`INSERT INTO employees (id, username, password, name, role) VALUES (77, 'li', '', '小李', '收银员');
    INSERT INTO order_additional_fees (order_id, order_no, fee_name, fee_type, amount)
      VALUES (1, 'D1', '茶位费', 'fixed', 4)`)
  line('D1', 1, 100)
  payment('D1', { transaction_no: 'PAYD1', trade_type: 'pay', operator_id: 77 })
  expect(await printedData()).toMatchObject({
    cashier: '小李',
    additionalFees: [
      { fee_name: '茶位费', amount: 4 },
      { fee_name: '服务费', amount: 30 },
    ],
  })
  expect(await totals()).toBe('原价¥100.00 茶位费¥4.00 服务费¥30.00 实付¥134.00')

  // If the fees can't be read the receipt must fail, as otherwise its lines would not add up to
  // the amount paid.
  db.exec('DROP TABLE order_additional_fees')
  await expect(readReceipt('D1')).rejects.toThrow('order_additional_fees')
})

test('a receipt names the member', async () => {
  const { db, add, line } = storedSale(100)
  line('D1', 1, 100)
  add('members', { id: 7, phone: '13800138000', name: '王芳' })
  db.exec('UPDATE orders SET member_id = 7')
  expect((await readReceipt('D1')).order.member_name).toBe('王芳')
})

test('a stored discount is named with its rate in tenths', async () => {
  const { line } = storedSale(85, { discount_rate: 0.85, discount_amount: 15 })
  line('D1', 1, 100)
  // A rate of 0.85 reads as 8.5 in tenths, and 100 - 15 = 85.
  expect(await totals()).toBe('原价¥100.00 整单8.5折-¥15.00 实付¥85.00')
})

test('a deposit is paid beforehand, and alone it names no method', async () => {
  const { line, payment } = storedSale(100)
  line('D1', 1, 100)
  payment('D1', { trade_type: 'deposit_apply', pay_method: 'wechat', amount: 60 })
  // Of the 100, 60 came from the deposit, so 40 was paid now. The deposit's own wechat is not
  // named as the method of that payment.
  expect(await totals()).toBe('原价¥100.00 押金抵扣-¥60.00 实付¥40.00')
  expect((await printedData()).paymentMethod).toBe('现金')
  payment('D1', { trade_type: 'deposit_apply', pay_method: 'wechat', amount: 40 })
  // Both deposits together cover 60 + 40 = 100; nothing was left to pay, so no method is named.
  expect((await printedData()).paymentMethod).toBe('')
})

test('a deposit that is held for an open order is taken off what it owes', async () => {
  const { add, line } = storedSale(100, { status: 'confirmed', pay_time: null, reservation_id: 7 })
  add('tables', { id: 7, number: 'A1' })
  const booking = { id: 7, table_id: 7, phone: '1', reservation_time: paidAt }
  // Here the deposit stands only in the booking, with no payment row, and the last total says what
  // is still owed.
  add('table_reservations', { ...booking, deposit: 60, deposit_paid: 1 })
  line('D1', 1, 100)
  expect(await totals()).toBe('原价¥100.00 押金抵扣-¥60.00 应付¥40.00')
})

test('a returned dish is gone, and what it took from a promotion is not named', async () => {
  const { db, add, line } = storedSale(120)
  line('D1', 1, 100)
  line('D1', 2, 50)
  add('order_activities', {
    order_no: 'D1',
    activity_type: 'fullreduce',
    activity_name: '满150减30',
    discount_amount: 30,
  })
  expect(await totals()).toBe('原价¥150.00 满150减30-¥30.00 实付¥120.00')

  const returnDish = (id: number, left: number) =>
    db.exec(`UPDATE order_items SET status = 2, refund_time = '${paidAt}' WHERE dish_id = ${id};
      UPDATE orders SET final_amount = ${left}`)
  returnDish(2, 80)
  expect((await printedData()).items.map(({ dish_name }) => dish_name)).toEqual(['菜1'])
  // The dish of 50 is gone, so 100 of goods stand against 80 paid. The remaining 20 no longer
  // match the stored 30 of the promotion and appear as a plain discount.
  expect(await totals()).toBe('原价¥100.00 优惠-¥20.00 实付¥80.00')
  returnDish(1, 0)
  expect(await totals()).toBe('原价¥0.00 实付¥0.00')

  // An order whose dishes have gone to another one has no receipt of its own; reading it throws.
  db.exec(`UPDATE orders SET status = 'split', final_amount = 80`)
  await expect(readReceipt('D1')).rejects.toThrow('菜品已转到目标订单')
})

test("an order from outside is charged none of the store's fees", async () => {
  // The packing fee of 2 from the fee table is left out while the order's own service fee stays:
  // 68 + 5 - 8 = 65.
  const { db, line } = storedSale(65, { discount_amount: 8, service_fee: 5, remark: '[在线-外送]' })
  db.exec(`INSERT INTO order_additional_fees (order_id, order_no, fee_name, fee_type, amount)
    VALUES (1, 'D1', '打包费', 'fixed', 2)`)
  line('D1', 1, 68)
  expect(await totals()).toBe('原价¥68.00 服务费¥5.00 折扣-¥8.00 实付¥65.00')
})
