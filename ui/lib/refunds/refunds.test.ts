import { beforeEach, describe, expect, test } from 'vitest'
import { toFen } from '@/common/money'
import { runStatements } from '@/testing/database'
import { by, fish, noodles, openRefundStore, withDeposit, withMember } from '@/testing/soldOrders'
import { readBill } from '@/ui/lib/checkout/orderBill'
import type { Sale } from '@/ui/lib/checkout/sale'
import type { FeeRecord } from '@/ui/lib/orders/fees'
import { readOrderLines } from '@/ui/lib/orders/openOrder'
import { queryRevenueSummary } from '@/ui/lib/reports/revenue'
import { computeShiftStats } from '@/ui/lib/shifts/shifts'
import { planDishRefund, type DishRefund } from './dishRefund'
import { buildRefundStatements, planPayout, prepareRefund } from './orderRefund'

let store: ReturnType<typeof openRefundStore>
beforeEach(() => void (store = openRefundStore()))

/** Reads now, and writes when the result is called. */
async function readyRefund(yuan: number, reason = '') {
  const prepared = await prepareRefund(store.query, await store.order())
  const payout = planPayout(prepared.order, toFen(yuan), prepared.deposit)
  const statements = buildRefundStatements(prepared, { ...payout, reason, status: 'success' }, by)
  return () => runStatements(store.db, statements)
}
const refund = async (yuan: number, reason?: string) => (await readyRefund(yuan, reason))()

async function returnChosen(chosen: DishRefund) {
  const plan = await planDishRefund(store.query, chosen, by)
  runStatements(store.db, plan.statements)
  // The number of a dish refund holds the millisecond.
  await new Promise((resolve) => setTimeout(resolve, 2))
  return plan
}
const returnDishes = async (quantities: Record<string, number>) =>
  returnChosen(await store.choose(quantities))

const column = (sql: string) => store.rows(sql).map((row) => Object.values(row)[0])
const paidBack = () =>
  store.rows(`SELECT * FROM payment_transactions WHERE trade_type LIKE '%refund' ORDER BY id`)
const member = () =>
  store.row(`SELECT balance, balance_principal, balance_gift, points, total_consume
             FROM members WHERE id <> 8`)
const stock = () => column('SELECT stock FROM dishes ORDER BY id')
const netTurnover = async () =>
  (await queryRevenueSummary(store.query, ['2026-03-01', '2026-03-01'])).netAmount

const withAll = {
  ...withMember(85),
  paymentMethod: 'balance',
  finalAmount: 85,
  selectedCoupon: { id: 91 },
  pointsDeduction: { amount: 5, points: 500 },
}

describe('the refund of an order', () => {
  test('in parts is numbered, noted, and takes back just the points that were earned', async () => {
    store.sell({ ...withMember(95), finalRemarkText: '少辣' })
    await refund(0.1)
    await refund(0.2, '太咸')
    await refund(33.03)
    await refund(33.33)
    expect(await store.order()).toMatchObject({
      status: 'partial_refunded',
      final_amount: 100,
      refunded_amount: 66.66,
      refund_no: 'RFN1',
      refund_operator: '小王',
      remark: '少辣; 退款¥0.1; 退款¥0.2，原因：太咸; 退款¥33.03; 退款¥33.33',
    })
    expect(stock()).toEqual([7, 0.95])

    await refund(33.34)
    expect(await store.order()).toMatchObject({ status: 'refunded', refunded_amount: 100 })
    expect(paidBack().map((row) => row.transaction_no)).toEqual(
      ['', '_2', '_3', '_4', '_5'].map((ordinal) => `RFN1${ordinal}`),
    )
    expect(column(`SELECT points FROM member_transactions WHERE type = 'points_deduct'`)).toEqual([
      -31, -32, -32,
    ])
    expect(member()).toMatchObject({ balance: 200, points: 500, total_consume: 999.9 })
    expect(stock()).toEqual([10, 2.2])
  })

  test('gives gift money back first, and heeds no rows of another store', async () => {
    store.sell(withAll)
    store.db.exec(`
      INSERT INTO member_transactions (member_id, type, gift_amount, order_id) VALUES (8, 'consume', -40, 1);
      INSERT INTO member_coupons (id, member_id, coupon_id, status, order_id) VALUES (92, 8, 61, 1, 1)`)
    await refund(20)
    await refund(30)
    expect(member()).toMatchObject({ balance: 165, balance_gift: 30, points: 35 })
    expect(column('SELECT status FROM member_coupons')).toEqual([1, 1])

    await refund(35)
    expect(
      store.rows(`SELECT * FROM member_transactions WHERE type = 'order_refund'`),
    ).toMatchObject([
      { amount: 0, gift_amount: 20, balance: 135, order_id: 1, remark: '订单N1退款' },
      { amount: 20, gift_amount: 10, balance: 165 },
      { amount: 35, gift_amount: 0, balance: 200 },
    ])
    expect(member()).toMatchObject({ balance_principal: 170, balance_gift: 30, points: 500 })
    expect(store.rows('SELECT * FROM member_coupons')).toMatchObject([
      { status: 0, used_at: null, order_id: null },
      { status: 1 },
    ])
  })

  test.each([
    { applied: 50, refunds: [100], ofDeposit: 50 },
    { applied: 50, refunds: [30, 70], ofDeposit: 50 },
    { applied: 50, refunds: [50, 50], ofDeposit: 50 },
    { applied: 100, refunds: [100], ofDeposit: 100 },
  ])(
    'pays a deposit of $applied out once, in $refunds',
    async ({ applied, refunds, ofDeposit }) => {
      store.sell(withDeposit(applied, 'wechat'))
      for (const yuan of refunds) {
        expect(column('SELECT deposit_paid FROM table_reservations')).toEqual([2])
        await refund(yuan)
      }
      expect(column('SELECT deposit_paid FROM table_reservations')).toEqual([3])
      expect(paidBack().at(-1)).toMatchObject({ transaction_no: 'DEPREF5', pay_method: 'wechat' })
      const { stats } = await computeShiftStats(store.query, '2026-03-01 00:00:00', '2026-03-02')
      expect(stats).toMatchObject({
        refundAmount: 100,
        refundCash: 100 - ofDeposit,
        depositRefunded: ofDeposit,
      })
      expect(await netTurnover()).toBe(0)
    },
  )

  test('gives the spent points back before it takes the earned ones', async () => {
    store.sell(withAll)
    store.db.exec('UPDATE members SET points = 10')
    await refund(85)
    expect(member()).toMatchObject({ points: 425 })
  })

  test('puts no deposit into the balance', async () => {
    store.sell({ ...withMember(100), ...withDeposit(50), paymentMethod: 'balance' })
    const before = member()
    await refund(100)
    expect(before).toMatchObject({ balance: 150, points: 600 })
    expect(member()).toMatchObject({ balance: 200, points: 500, total_consume: 999.9 })
  })
})

const fee = (fee_config_id: number, fee_type: string, config_amount: number, amount: number) =>
  ({ fee_config_id, fee_name: fee_type, fee_type, config_amount, amount }) as FeeRecord
const fees = [fee(1, 'percentage', 10, 10), fee(2, 'per_guest', 2, 6)]

describe('the refund of dishes', () => {
  test.each<[string, Partial<Sale>, Record<string, number>, object]>([
    ['a plain order', {}, { 牛肉面: 1 }, { original_amount: 80, final_amount: 80 }],
    ['a weighed line', {}, { 清蒸鱼: 0.333 }, { final_amount: 89.34 }],
    [
      'a line with its own discount',
      {
        cartItems: [noodles({ discount_rate: 8.8 }), fish()],
        originalAmount: 92.8,
        finalAmount: 92.8,
      },
      { 牛肉面: 1 },
      { final_amount: 75.2 },
    ],
    [
      'an order discount that leaves a combo out',
      {
        cartItems: [noodles(), fish({ combo_id: 1, combo_allow_marketing: 0 })],
        ...{ discountRate: 9, discountAmount: 6, finalAmount: 94 },
      },
      { 牛肉面: 1 },
      { discount_amount: 4, final_amount: 76 },
    ],
    [
      'a promotion, a wiped rest and a room',
      { wipeZero: 0.5, serviceFee: 30, finalAmount: 119.5 },
      { 清蒸鱼: 1.25 },
      { final_amount: 83.7 },
    ],
    [
      'fees at the rates of its day',
      { additionalFees: fees, guestCount: 3, finalAmount: 116 },
      { 牛肉面: 1 },
      { final_amount: 94 },
    ],
    [
      'a free order with fees',
      { additionalFees: fees, guestCount: 3, finalAmount: 0, paymentMethod: 'free' },
      { 牛肉面: 1 },
      { final_amount: 0, status: 'completed' },
    ],
  ])('prices %s anew, and the turnover falls once', async (_, sale, quantities, amounts) => {
    store.sell(sale)
    store.db.exec(`INSERT INTO additional_fee_configs (name, fee_type, amount, apply_to, enabled)
                   VALUES ('新增', 'fixed', 9, 'all', 1)`)
    const before = await store.order()
    await returnDishes(quantities)
    const after = await store.order()
    expect(after).toMatchObject({ ...amounts, refunded_amount: 0 })
    const paid = paidBack().reduce((sum, row) => sum + toFen(row.refund_amount as number), 0)
    expect(paid).toBe(toFen(before.final_amount) - toFen(after.final_amount))
    expect(await netTurnover()).toBe(after.final_amount)
  })

  test('leaves the returned part of an open order all that its line said', async () => {
    const details = { spec_text: '大碗', remark: '少盐' }
    store.sell({ cartItems: [noodles(details), fish()] })
    store.db.exec(`UPDATE order_items SET category_id = 7; UPDATE orders SET status = 'pending'`)
    await returnDishes({ 牛肉面: 1 })
    const alike = { spec_name: '大碗', remark: '少盐', category_id: 7 }
    expect(store.rows('SELECT * FROM order_items WHERE dish_id = 501')).toMatchObject([
      { ...alike, quantity: 2, subtotal: 40, is_returned: 0 },
      { ...alike, quantity: 1, subtotal: 20, is_returned: 1, status: 2 },
    ])
  })

  test('splits the line, and keeps the rows of the fees with their rates', async () => {
    const cartItems = [noodles({ spec_text: '大碗' }), fish()]
    store.sell({ cartItems, additionalFees: fees, guestCount: 3, finalAmount: 116 })
    const feeIds = column('SELECT id FROM order_additional_fees')
    await returnDishes({ 牛肉面: 1 })
    expect(store.rows(`SELECT * FROM order_items WHERE dish_id = 501`)).toMatchObject([
      { quantity: 2, subtotal: 40, is_returned: 0, stock_restored: 1 },
      {
        quantity: 1,
        subtotal: 20,
        is_returned: 1,
        status: 2,
        spec_name: '大碗',
        stock_deducted: 0,
      },
    ])
    expect(store.rows('SELECT * FROM order_item_refunds')).toMatchObject([
      { quantity: 1, refund_amount: 20, is_served: 1, cost_amount: 7.5, operator: '小王' },
    ])
    await returnDishes({ 牛肉面: 2 })
    expect(store.rows('SELECT * FROM order_additional_fees')).toMatchObject([
      { id: feeIds[0], amount: 4, base_amount: 40, config_amount: 10 },
      { id: feeIds[1], amount: 6, config_amount: 2 },
    ])
    expect(paidBack()).toMatchObject([
      { amount: 116, refund_amount: 22, transaction_no: expect.stringMatching(/^RFDN1\w+$/) },
      { amount: 94, refund_amount: 44 },
    ])
  })

  test('and then of the order leaves member and stock as they were before the sale', async () => {
    const before = member()
    store.sell(withAll)
    await returnDishes({ 牛肉面: 1, 清蒸鱼: 0.5 })
    expect(await store.order()).toMatchObject({ final_amount: 54.4, points_earned: 55 })
    expect(member()).toMatchObject({ balance: 145.6, balance_gift: 30, points: 55 })
    expect(stock()).toEqual([8, 1.45])

    await refund(4.4)
    await refund(50)
    expect(paidBack().slice(1)).toMatchObject([{ refund_no: 'RFN1' }, { refund_no: 'RFN1_3' }])
    expect([member(), stock(), await netTurnover()]).toEqual([before, [10, 2.2], 0])
  })

  test('ends a paid order with its last dish: the coupon comes back, spent points do not', async () => {
    store.sell({ ...withAll, additionalFees: fees })
    await returnDishes({ 牛肉面: 3, 清蒸鱼: 1.25 })
    expect(await store.order()).toMatchObject({ status: 'refunded', final_amount: 0 })
    expect(member()).toMatchObject({ balance: 200, points: 0 })
    expect(column('SELECT status FROM member_coupons')).toEqual([0])
    expect(store.rows('SELECT * FROM order_additional_fees')).toEqual([])
  })

  test('moves no money or stock of an open order, and cancels an empty one with its table', async () => {
    store.sell({ ...withMember(116), additionalFees: fees, guestCount: 3, finalAmount: 116 })
    store.db.exec(`UPDATE orders SET status = 'confirmed'; UPDATE tables SET status = 1`)
    const untouched = () => ({
      ...store.readBooks(),
      orders: 0,
      order_items: 0,
      order_item_refunds: 0,
      order_additional_fees: 0,
    })
    const before = untouched()
    await returnDishes({ 牛肉面: 3 })
    expect(await store.order()).toMatchObject({ final_amount: 50, updated_at: by.created_at })
    expect(column('SELECT status FROM tables')).toEqual([1])
    await returnDishes({ 清蒸鱼: 1.25 })
    expect(await store.order()).toMatchObject({ status: 'cancelled', final_amount: 0 })
    expect(column('SELECT status FROM tables')).toEqual([0])
    expect(untouched()).toEqual(before)
  })

  test.each([
    ['earned goes with the order, and frees the table', 7, 'cancelled', 0, ['牛肉面', '清蒸鱼']],
    ['given by hand keeps both', null, 'confirmed', 1, ['牛肉面']],
  ])('leaves an open order a gift: one that was %s', async (_, activity, status, taken, off) => {
    const gift = fish({ is_gift: 1, full_gift_activity_id: activity })
    store.sell({ cartItems: [noodles(), gift], finalAmount: 60 })
    store.db.exec(`UPDATE orders SET status = 'confirmed'; UPDATE tables SET status = 1;
      UPDATE order_items SET serving_status = 0`)
    const { calledOff } = await returnDishes({ 牛肉面: 3 })
    expect(await store.order()).toMatchObject({ status, final_amount: 0 })
    expect(column('SELECT status FROM tables')).toEqual([taken])
    expect(calledOff.map(({ line }) => line.dish_name)).toEqual(off)
  })

  test('gives the coupon of an open order back with its last dish', async () => {
    store.sell(withAll)
    store.db.exec(`UPDATE orders SET status = 'pending'`)
    expect(column('SELECT status FROM member_coupons')).toEqual([1])
    await returnDishes({ 牛肉面: 3, 清蒸鱼: 1.25 })
    expect(column('SELECT status FROM member_coupons')).toEqual([0])
  })
})

describe('a dish of a paid bill brings back what it cost', () => {
  /** The pair of noodles and the fish had reductions of their own, and 10.00 went to all. */
  const sold = { finalAmount: 60, lineReductions: [10, 20] }

  async function returnInTurn(turns: Record<string, number>[]) {
    const paidBack: number[] = []
    for (const turn of turns) paidBack.push((await returnDishes(turn)).refundFen)
    return paidBack
  }

  test.each<{ turns: Record<string, number>[]; paidBack: number[] }>([
    { turns: [{ 牛肉面: 1 }, { 清蒸鱼: 1.25 }, { 牛肉面: 2 }], paidBack: [1467, 1600, 2933] },
    { turns: [{ 清蒸鱼: 0.5 }, { 牛肉面: 3 }, { 清蒸鱼: 0.75 }], paidBack: [640, 4400, 960] },
    { turns: [{ 牛肉面: 3, 清蒸鱼: 1.25 }], paidBack: [6000] },
  ])('whatever went back before: $turns', async ({ turns, paidBack }) => {
    store.sell(sold)
    // The sale decides, not the promotions of a later day.
    store.db.exec(`INSERT INTO time_discounts (name, discount_rate, scope_type)
                   VALUES ('特价', 0.5, 'all')`)
    expect(await returnInTurn(turns)).toEqual(paidBack)
    expect(await store.order()).toMatchObject({ status: 'refunded', final_amount: 0 })
  })

  test('without those that had gone back before the payment, whatever the clock said', async () => {
    store.sell(sold)
    store.db.exec(`
      INSERT INTO order_items (id, order_id, order_no, dish_id, dish_name, price, quantity, subtotal,
                               status, is_returned, refund_reason, refund_time)
      VALUES (70, 1, 'N1', 501, '牛肉面', 20, 1, 20, 2, 1, '订单页退菜', '2026-03-01 12:50:00');
      INSERT INTO order_item_refunds (order_id, order_no, order_item_id, dish_name, quantity,
                                      refund_amount, refund_reason, refund_time)
      SELECT 1, 'N1', id, dish_name, 1, 20, '订单页退菜', '2026-03-01 12:50:00' FROM order_items
      WHERE dish_id = 501`)
    expect(await returnInTurn([{ 牛肉面: 1 }, { 清蒸鱼: 1.25 }])).toEqual([1467, 1600])
  })

  test('and by its price on a bill of an earlier version', async () => {
    store.sell(sold)
    store.db.exec('UPDATE order_items SET paid_amount = NULL')
    expect(await returnInTurn([{ 牛肉面: 1 }, { 清蒸鱼: 1.25 }, { 牛肉面: 2 }])).toEqual([
      1200, 2400, 2400,
    ])
  })

  test('and no more than its price where an earlier version had paid back too little', async () => {
    store.sell({ finalAmount: 104 })
    store.db.exec('UPDATE order_items SET paid_amount = NULL')
    expect(await returnInTurn([{ 牛肉面: 3 }, { 清蒸鱼: 1.25 }])).toEqual([6000, 4400])
  })

  test('and takes its part of 抹零 along, so that the rest is still explained', async () => {
    store.sell({ discountRate: 9, discountAmount: 10, wipeZero: 0.8, finalAmount: 89.2 })
    expect(await returnDishes({ 清蒸鱼: 1.25 })).toMatchObject({ refundFen: 3568 })
    const order = await store.order()
    expect(order).toMatchObject({
      ...{ original_amount: 60, discount_amount: 6, wipe_zero_amount: 0.48, final_amount: 53.52 },
    })
    const { totals } = await readBill(store.query, order, await readOrderLines(store.query, 'N1'))
    expect(totals.slice(0, 3).map(({ label, text }) => `${label} ${text}`)).toEqual([
      '原价 ¥60.00',
      '整单9折 -¥6.00',
      '抹零 -¥0.48',
    ])
  })

  test.each<[string, Partial<Sale>, number]>([
    ['come back where they paid all', { finalAmount: 0 }, 6000],
    ['stay spent where money was paid too', { finalAmount: 0.2 }, 0],
  ])('and the points %s, one dish after the other', async (_, { finalAmount }, back) => {
    store.db.exec('UPDATE members SET points = 6000')
    const pointsDeduction = { amount: 100 - finalAmount!, points: 6000 }
    store.sell({ ...withMember(), finalAmount, pointsDeduction })
    await returnInTurn([{ 牛肉面: 3 }, { 清蒸鱼: 1.25 }])
    expect(member()).toMatchObject({ points: back })
  })
})

describe('a lost race writes nothing', () => {
  const orderChanged = '订单状态已变化，无法退菜'

  test.each([
    ['another refund', () => refund(10)],
    ['a returned dish', () => returnDishes({ 牛肉面: 1 })],
  ])('a refund after %s', async (_, other) => {
    store.sell(withAll)
    const write = await readyRefund(85)
    await other()
    const before = store.readBooks()
    expect(write).toThrow('订单状态或已退金额已变化')
    expect(store.readBooks()).toEqual(before)
  })

  test.each<[string, number, () => unknown, string]>([
    ['the same line', 3, () => returnDishes({ 牛肉面: 3 }), '「牛肉面」已被退菜，请刷新后重试'],
    ['a part of it', 1, () => returnDishes({ 牛肉面: 1 }), '「牛肉面」数量已变化'],
    ['another dish', 1, () => returnDishes({ 清蒸鱼: 1 }), orderChanged],
    ['a refund', 1, () => refund(10), orderChanged],
  ])('a dish after %s', async (_, quantity, other, message) => {
    store.sell(withAll)
    const chosen = await store.choose({ 牛肉面: quantity })
    await other()
    const before = store.readBooks()
    await expect(returnChosen(chosen)).rejects.toThrow(message)
    expect(store.readBooks()).toEqual(before)
  })

  test('a dish of an open order that was paid meanwhile', async () => {
    store.sell()
    const chosen = await store.choose({ 牛肉面: 1 })
    chosen.order.status = 'confirmed'
    await expect(returnChosen(chosen)).rejects.toThrow(orderChanged)
  })
})
