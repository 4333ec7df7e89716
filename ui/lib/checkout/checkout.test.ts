/*
 * Runs the checkout's SQL statements against a real migrated database and reads the rows back.
 * Before each test a new database gets the same dishes, tables, member, coupons, deposits and open
 * order. A test names only the sale values that matter to it; the helpers fill in the rest, build
 * the statements and run them. The last group copies the tables before a refused sale and expects
 * them unchanged after it.
 */
import { beforeEach, describe, expect, it, test, vi } from 'vitest'
import type { Connection, Row } from '@/host/db/connection'
import { migratedDatabase, queryRowsOf, runStatements } from '@/testing/database'
import { dishLine } from '@/ui/lib/cart/cartOperations'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import type { FeeRecord } from '@/ui/lib/orders/fees'
import { buildCheckoutStatements } from './checkoutSql'
import { findOrderChange } from './order'
import type { Sale } from './sale'

/**
 * Two fixtures hang on this second: order R1 was last updated at exactly this time, and coupon 92
 * expired one second before it.
 */
const now = '2026-03-01 12:30:05'
const noodles = { id: 501, name: '牛肉面', price: 28 }
// Head office gives ids above 2^53.
const fish = { id: '9007199254740995', name: '清蒸鱼', price: 45.4, is_weight: 1 }

/**
 * Together they cost 100, so in the tests of paid amounts a final amount of 90 reads directly as
 * nine tenths of each line.
 */
const [cheap, dear] = [20, 80].map((price) => ({ ...noodles, price }))

const line = (dish: typeof noodles | typeof fish, values: Partial<CartLine> = {}) =>
  dishLine(dish, values)

/**
 * Nothing here is recomputed: a test that changes the final amount must also set the amount due,
 * received or change where these matter. The service fee and guest count are left out on purpose
 * of the defaults, since a resumed order keeps its own when the sale names none.
 */
const sale = (values: Partial<Sale>): Sale => ({
  orderNo: 'N1',
  isResume: false,
  now,
  operatorId: 1,
  operatorName: '小王',
  tableId: null,
  member: null,
  customerNo: 'A001',
  originalAmount: 28,
  discountRate: 10,
  discountAmount: 0,
  wipeZero: 0,
  finalAmount: 28,
  finalRemarkText: '',
  paymentMethod: 'cash',
  amountDue: 28,
  finalReceived: 30,
  finalChange: 2,
  cartItems: [line(noodles)],
  lineReductions: [],
  additionalFees: [],
  activityAttribution: [],
  stockDeductions: [],
  stockForbid: true,
  ...values,
})

/**
 * Replaced before each test. The helpers below read the variable only when called, so they see the
 * current database.
 */
let db: Connection
const all = (sql: string) => db.prepare(sql).all()
const first = (sql: string) => db.prepare(sql).get()
const checkout = (values: Partial<Sale>) => runStatements(db, buildCheckoutStatements(sale(values)))

/**
 * The text spans several lines, so it is split at runs of white space. A table that a checkout
 * newly writes to belongs in this list, or a refused sale could leave rows there unnoticed.
 */
const books = `orders order_items payment_transactions table_reservations tables members
  member_transactions member_coupons member_gifts stock_adjustments dishes order_additional_fees
  order_activities`.split(/\s+/)
const readBooks = (): Record<string, Row[]> =>
  Object.fromEntries(books.map((table) => [table, all(`SELECT * FROM ${table}`)]))

// The sums are chosen to sit on limits. The balance of 73.4 is 43.4 of principal and 30 of gift
// money, and the noodles have a stock of 2. Deposit 5 can be settled, deposit 6 is in another
// state. R1 has an id above 2^53 and two lines, one with status 2, which a checkout must keep, and
// one without a status, which it replaces.
beforeEach(() => {
  db = migratedDatabase()
  db.exec(`
    INSERT INTO dishes (id, name, price, stock, stock_enabled) VALUES
      (501, '牛肉面', 28, 2, 1), (9007199254740995, '清蒸鱼', 45.4, 1.2, 1);
    INSERT INTO tables (id, number, status) VALUES (3, '3', 1), (4, '4', 1);
    INSERT INTO member_levels (id, name, upgrade_amount) VALUES (71, '银卡', 100);
    INSERT INTO members
      (id, phone, name, level, balance, balance_principal, balance_gift, points, total_consume)
    VALUES (7, '13800000000', '李雷', '总店金卡', 73.4, 43.4, 30, 80, 999.9);
    INSERT INTO coupons (id, name, type, discount_value) VALUES (61, '十元券', 'cash', 10);
    INSERT INTO member_coupons (id, member_id, coupon_id, status, expire_at) VALUES
      (91, 7, 61, 0, NULL), (92, 7, 61, 0, '2026-03-01 12:30:04');
    INSERT INTO table_reservations (id, table_id, phone, reservation_time, deposit, deposit_paid)
    VALUES (5, 3, '13800000000', '2026-03-01 12:00:00', 100, 1), (6, 3, '1', '2026-03-01', 50, 3);
    INSERT INTO orders (id, order_no, table_id, status, service_fee, guest_count, remark, updated_at)
    VALUES (9007199254740993, 'R1', 3, 'confirmed', 20, 6, '[在线-外送] 13800000000', '${now}');
    INSERT INTO order_items (order_id, order_no, dish_id, dish_name, price, quantity, status) VALUES
      (9007199254740993, 'R1', 501, '牛肉面', 28, 1, 2),
      (9007199254740993, 'R1', 501, '牛肉面', 28, 1, NULL);`)
})

describe('a direct sale', () => {
  it('books a cash sale with its line, payment, fee and promotion', () => {
    const fee: FeeRecord = {
      fee_config_id: 1,
      fee_name: '茶位费',
      fee_type: 'fixed',
      amount: 2,
      base_amount: 0,
      config_amount: 2,
    }
    // The amounts fit together: 1.4 × 45.4 is 63.56, and a rate of 8.8 takes off 7.63. With 5 of
    // service and 2 of fee added and 5 of promotion taken off, 57.93 remains; 60 received gives
    // 2.07 back.
    checkout({
      originalAmount: 63.56,
      discountRate: 8.8,
      discountAmount: 7.63,
      finalAmount: 57.93,
      serviceFee: 5,
      guestCount: 3,
      amountDue: 57.93,
      finalReceived: 60,
      finalChange: 2.07,
      cartItems: [line(fish, { quantity: 1.4, spec_text: '做法: 清蒸' })],
      additionalFees: [fee],
      activityAttribution: [
        {
          activity_type: 'fullreduce',
          activity_id: 3,
          activity_name: '满50减5',
          discount_amount: 5,
        },
      ],
    })

    // The cart counts its rate in tenths, the table as a fraction: 8.8 is stored as 0.88.
    expect(first(`SELECT * FROM orders WHERE order_no = 'N1'`)).toMatchObject({
      original_amount: 63.56,
      discount_rate: 0.88,
      discount_amount: 7.63,
      service_fee: 5,
      guest_count: 3,
      final_amount: 57.93,
      pay_method: 'cash',
      received_amount: 60,
      change_amount: 2.07,
      status: 'completed',
      customer_no: 'A001',
      order_time: now,
      pay_time: now,
      operator_id: 1,
    })
    // The dish id must come back as the same text, since a JavaScript number cannot hold
    // 9007199254740995 exactly.
    expect(first(`SELECT * FROM order_items WHERE order_no = 'N1'`)).toMatchObject({
      dish_id: fish.id,
      quantity: 1.4,
      subtotal: 63.56,
      spec_name: '做法: 清蒸',
      serving_status: 1,
    })
    expect(first('SELECT * FROM payment_transactions')).toMatchObject({
      transaction_no: 'PAYN1',
      out_trade_no: 'PAYN1',
      amount: 57.93,
      trade_type: 'pay',
      status: 'success',
      extra_data: null,
    })
    expect(first('SELECT * FROM order_additional_fees')).toMatchObject({
      order_no: 'N1',
      amount: 2,
    })
    expect(first('SELECT * FROM order_activities')).toMatchObject({ discount_amount: 5 })
  })

  it('over the counter touches no other rows', () => {
    // Keeps the head of each statement, up to its first bracket. The comparison fixes both the
    // number of statements and their order.
    const written = buildCheckoutStatements(sale({})).map(({ sql }) => sql.split(' (')[0])
    expect(written).toEqual(
      ['orders', 'payment_transactions', 'order_items'].map((table) =>
        expect.stringContaining(table),
      ),
    )
  })

  it('lets the last fen of a balance pay, with coupon and points, the gift part first', () => {
    // Stored sums carry the dust of binary fractions.
    db.exec('UPDATE members SET balance = 73.399999999999991 WHERE id = 7')
    // The stored balance lies just below 73.4, so a plain comparison of the two numbers would
    // refuse this payment.
    checkout({
      member: { id: 7, earnedPoints: 73, newLevel: null },
      finalAmount: 73.4,
      amountDue: 73.4,
      paymentMethod: 'balance',
      finalReceived: 73.4,
      finalChange: 0,
      selectedCoupon: { id: 91 },
      pointsDeduction: { amount: 1.5, points: 150 },
    })

    // The points just earned count before the deduction: 80 + 73 − 150 leaves 3. Without them the
    // 150 could not be paid.
    expect(first('SELECT * FROM members WHERE id = 7')).toMatchObject({
      balance: 0,
      balance_gift: 0,
      balance_principal: 0,
      points: 3,
      total_consume: 1073.3,
      visit_count: 1,
      level: '总店金卡',
    })
    const { id } = first(`SELECT id FROM orders WHERE order_no = 'N1'`)!
    // Each record holds the points as they stood after its own step: 153 after earning, then 3.
    // The payment is split into 43.4 of principal and 30 of gift money.
    expect(all('SELECT * FROM member_transactions ORDER BY id')).toMatchObject([
      { type: 'consume', amount: -43.4, gift_amount: -30, balance: 0, points: 153, order_id: id },
      { type: 'points_deduct', amount: 0, points: 3, remark: '积分抵扣-订单N1（抵¥1.5）' },
    ])
    expect(first('SELECT * FROM member_coupons WHERE id = 91')).toMatchObject({
      status: 1,
      used_at: now,
      order_id: id,
    })
  })

  it('takes a principal that is missing as the balance less the gift money', () => {
    // With 30 of gift money the missing principal counts as 70. Paying 40 uses up the gift money
    // and 10 of the principal, which leaves 60 in both columns.
    db.exec('UPDATE members SET balance = 100, balance_principal = NULL WHERE id = 7')
    const member = { id: 7, earnedPoints: 0, newLevel: null }
    checkout({ member, finalAmount: 40, amountDue: 40, paymentMethod: 'balance' })
    expect(first('SELECT * FROM members WHERE id = 7')).toMatchObject({
      balance: 60,
      balance_principal: 60,
    })
  })

  it('books a sale whose table was deleted while it lay in the cart', () => {
    // No table 404 is set up. The sale must still go through, with an empty table column instead
    // of a dangling id.
    checkout({ orderNo: 'N2', tableId: 404, paymentMethod: 'wechat' })
    expect(all(`SELECT status, table_id FROM orders WHERE order_no = 'N2'`)).toEqual([
      { status: 'completed', table_id: null },
    ])
  })

  it('books a free order as free, and remembers an online payment for its refund', () => {
    checkout({
      finalAmount: 0,
      amountDue: 0,
      paymentMethod: 'free',
      finalReceived: 0,
      finalChange: 0,
    })
    // A second sale in the same database needs another number, because order numbers are unique.
    checkout({
      orderNo: 'N2',
      paymentMethod: 'wechat',
      onlinePayment: { outTradeNo: 'T1', platformOrderNo: 'P1' },
    })
    expect(
      all('SELECT pay_method, amount, extra_data FROM payment_transactions ORDER BY id'),
    ).toEqual([
      { pay_method: 'free', amount: 0, extra_data: null },
      {
        pay_method: 'wechat',
        amount: 28,
        extra_data: '{"out_trade_no":"T1","platform_order_no":"P1"}',
      },
    ])
  })

  it('gives a new level, and every kind of full gift', () => {
    const template = {
      id: 61,
      name: '十元券',
      type: 'cash',
      discount_value: 10,
      condition_amount: null,
      stackable: null,
    }
    checkout({
      member: { id: 7, earnedPoints: 28, newLevel: 71 },
      fullGift: {
        name: '满赠',
        coupon: { template, quantity: 2, expireAt: '2026-04-01 00:00:00' },
        points: 5,
        item: { name: '杯子', quantity: 1 },
      },
    })
    // The points are 80 + 28 earned + 5 given. The sale names the level only by its id, yet the
    // row must also get the level's name. Paid in cash, it leaves the balance alone.
    expect(first('SELECT * FROM members WHERE id = 7')).toMatchObject({
      points: 113,
      level_id: 71,
      level: '银卡',
      balance: 73.4,
    })
    // The condition skips the two coupons set up beforehand. A coupon's number is its own row id,
    // padded with zeros, so two coupons from one gift differ.
    expect(all('SELECT id, coupon_no FROM member_coupons WHERE id > 92')).toEqual([
      { id: 93, coupon_no: 'CP000000000000093' },
      { id: 94, coupon_no: 'CP000000000000094' },
    ])
    expect(first('SELECT * FROM member_gifts')).toMatchObject({
      gift_name: '杯子×1',
      gift_value: '{"gift_name":"杯子","quantity":1}',
    })
    expect(all('SELECT type, points FROM member_transactions ORDER BY id')).toEqual([
      { type: 'consume', points: 108 },
      { type: 'gift', points: 113 },
    ])
  })
})

describe('each line keeps what it cost the guest', () => {
  const ofCombo = { combo_id: 1, combo_allow_marketing: 0 as const }
  const fee = { fee_name: '茶位', fee_type: 'fixed', amount: 6 } as FeeRecord
  // Each row gives the final amount and what the lines of 20 and 80 should then have cost. A
  // line's own reduction is first added back: 50 + 40 is 90 of 100, so the lines stand at 18 and
  // 72, and the second then loses its 40 and keeps 32. Charges come off before sharing: 126 − 20 −
  // 6 leaves the full 100. No share falls below zero, even where 3 is left to pay against a fee of
  // 6.
  test.each<[string, Partial<Sale>, number[]]>([
    ['what the order got is shared by price', { finalAmount: 90 }, [18, 72]],
    ['a line keeps its own reduction', { finalAmount: 50, lineReductions: [0, 40] }, [18, 32]],
    [
      'promotions cannot take off more than there is',
      { finalAmount: 0, lineReductions: [0, 90] },
      [0, 0],
    ],
    [
      'a combo may stay out',
      { cartItems: [line(cheap), line(dear, ofCombo)], finalAmount: 98 },
      [18, 80],
    ],
    ['but not of 抹零', { wipeZero: 1, finalAmount: 99 }, [19.8, 79.2]],
    [
      'a gift costs nothing',
      { cartItems: [line(cheap, { is_gift: 1 }), line(dear)], finalAmount: 80 },
      [0, 80],
    ],
    [
      'charges are no dishes',
      { serviceFee: 20, additionalFees: [fee], finalAmount: 126 },
      [20, 80],
    ],
    [
      'points may pay for charges too',
      { additionalFees: [fee], pointsDeduction: { amount: 103, points: 10300 }, finalAmount: 3 },
      [0, 0],
    ],
    ['head office may have charged more', { finalAmount: 110 }, [22, 88]],
  ])('%s', (_, values, paid) => {
    // The row's values come last, so that a case can bring its own cart lines.
    checkout({ cartItems: [line(cheap), line(dear)], ...values })
    const lines = all(`SELECT paid_amount FROM order_items WHERE order_no = 'N1' ORDER BY id`)
    expect(lines.map((row) => row.paid_amount)).toEqual(paid)
  })
})

describe('stock', () => {
  const taken = () =>
    all(`SELECT quantity, stock_deducted FROM order_items WHERE order_no = 'N1' ORDER BY id`)

  // The lines take from the stock in cart order. With too little of it and selling still allowed,
  // the first line gets all 1.2 and the second nothing. The stock of 1.8 is exactly enough, and
  // 2.1 must leave precisely 0.3, although binary subtraction gives slightly more.
  it.each([
    // The dish stands on two lines: 1.5 + 0.3 of a stock of 1.2.
    { stockForbid: false, stock: 1.2, left: 0, shares: [1.2, 0] },
    { stockForbid: true, stock: 1.8, left: 0, shares: [1.5, 0.3] },
    { stockForbid: true, stock: 2.1, left: 0.3, shares: [1.5, 0.3] },
  ])(
    'takes a dish once for all its lines: $stock in stock',
    ({ stockForbid, stock, left, shares }) => {
      db.prepare('UPDATE dishes SET stock = ? WHERE id = ?').run(stock, fish.id)
      const quantities = [1.5, 0.3]
      checkout({
        cartItems: quantities.map((quantity) => line(fish, { quantity })),
        stockDeductions: quantities.map((quantity) => ({ id: fish.id, name: fish.name, quantity })),
        stockForbid,
      })
      expect(db.prepare('SELECT stock FROM dishes WHERE id = ?').get(fish.id)).toEqual({
        stock: left,
      })
      expect(taken()).toEqual(
        quantities.map((quantity, i) => ({ quantity, stock_deducted: shares[i] })),
      )
      // One record for both lines, not one each. It notes what really left the stock: 1.2 in the
      // first case, not the 1.8 sold.
      expect(all('SELECT * FROM stock_adjustments')).toMatchObject([
        {
          before_stock: stock,
          adjust_amount: left ? -1.8 : -stock,
          after_stock: left,
          reason: '销售-订单N1',
          created_at: now,
        },
      ])
    },
  )
})

describe('an order placed before', () => {
  // The update time matches the stored one, so the order counts as unchanged since it was taken.
  const resume: Partial<Sale> = { orderNo: 'R1', isResume: true, resumedUpdatedAt: now, tableId: 3 }

  it('replaces its lines save the returned one, keeps what it holds and frees the table', () => {
    checkout({ ...resume, now: '2026-03-01 13:00:00', finalRemarkText: '少辣' })
    // The sale names no service fee or guest count, so the order's 20 and 6 stay. The new remark
    // is added behind the old one, which is not overwritten.
    expect(first(`SELECT * FROM orders WHERE order_no = 'R1'`)).toMatchObject({
      status: 'completed',
      service_fee: 20,
      guest_count: 6,
      remark: '[在线-外送] 13800000000；少辣',
      pay_time: '2026-03-01 13:00:00',
    })
    // The first row is the returned line, untouched; the second is the line of this sale, in place
    // of the old one without a status.
    expect(all('SELECT status, serving_status FROM order_items ORDER BY id')).toEqual([
      { status: 2, serving_status: 0 },
      { status: 0, serving_status: 1 },
    ])
    expect(all('SELECT status FROM tables ORDER BY id')).toEqual([{ status: 0 }, { status: 1 }])
  })

  it('leaves the table to other guests who still eat there', () => {
    // A held order is enough to keep the table occupied.
    db.exec(`INSERT INTO orders (order_no, table_id, status) VALUES ('R2', 3, 'pending')`)
    checkout(resume)
    expect(first('SELECT status FROM tables WHERE id = 3')).toEqual({ status: 1 })
  })

  // The deposit pays at most the final amount, and the rest goes back: against 80, 80 is applied
  // and 20 returned. A part of zero gets no record.
  it.each([
    { finalAmount: 120, applied: 100, excess: 0, records: ['DEPAPPLY5'] },
    { finalAmount: 80, applied: 80, excess: 20, records: ['DEPAPPLY5', 'DEPDIFF5'] },
    { finalAmount: 0, applied: 0, excess: 100, records: ['DEPDIFF5'] },
  ])(
    'settles a deposit of 100 against $finalAmount',
    ({ finalAmount, applied, excess, records }) => {
      const amountDue = finalAmount - applied
      checkout({
        ...resume,
        finalAmount,
        amountDue,
        deposit: { reservationId: 5, applied, excess, payMethod: 'wechat' },
      })
      // The sale's own payment comes first and is written even when the deposit leaves nothing
      // due.
      const [sold, ...deposits] = all('SELECT * FROM payment_transactions ORDER BY id')
      expect(sold).toMatchObject({ transaction_no: 'PAYR1', amount: amountDue })
      expect(deposits.map((row) => row.transaction_no)).toEqual(records)
      // A record may carry its sum as an amount or as a refund; adding both columns reads either
      // kind.
      expect(deposits.map((row) => Number(row.amount) + Number(row.refund_amount))).toEqual(
        [applied, excess].filter((amount) => amount > 0),
      )
      expect(first('SELECT deposit_paid FROM table_reservations WHERE id = 5')).toEqual({
        deposit_paid: 2,
      })
    },
  )

  it('tells before an online payment that the order changed', async () => {
    const ask = (orderNo: string, updatedAt: string | null) =>
      findOrderChange(queryRowsOf(db), orderNo, updatedAt)
    expect(await ask('R1', now)).toBeNull()
    // Without a known update time only the order's status is checked.
    expect(await ask('R1', null)).toBeNull()
    expect(await ask('R1', '2026-03-01 12:00:00')).toContain('已在其他窗口被取用或修改')
    checkout(resume)
    expect(await ask('R1', now)).toContain('可能已结账或已取消')
  })
})

describe('a checkout that is refused', () => {
  const member = { id: 7, earnedPoints: 20, newLevel: null }
  const balance = { member, paymentMethod: 'balance' }
  const resumed = { orderNo: 'R1', isResume: true }
  const stock = { id: 501, name: '牛肉面', quantity: 3 }
  // Each case holds the expected message, the sale values and, if needed, a change made to the
  // database beforehand. Many miss by the smallest step: 73.41 against a balance of 73.4, 101
  // points against 80 + 20 earned, a coupon one second too old. The second case gives no update
  // time, so that the status alone refuses it.
  const cases: [string, Partial<Sale>, string?][] = [
    [
      '该订单已在其他窗口被取用或修改，请刷新后重新取单',
      { ...resumed, resumedUpdatedAt: '2026-03-01 12:30:04' },
    ],
    [
      '订单状态已变化（可能已结账或已取消），请重新操作',
      resumed,
      `UPDATE orders SET status = 'completed'`,
    ],
    [
      '押金状态已变化（可能已退或已抵扣），请刷新后重新结账',
      { deposit: { reservationId: 6, applied: 28, excess: 0, payMethod: null } },
    ],
    ['会员余额不足，扣款失败', { ...balance, amountDue: 73.41 }],
    ['会员余额不足，扣款失败', { ...balance, member: { ...member, id: 8, missing: true } }],
    ['会员余额不足，扣款失败', { ...balance, member: null }],
    ['会员积分不足，积分抵扣失败', { member, pointsDeduction: { amount: 1.01, points: 101 } }],
    ['会员状态已变化（可能被删除），结账失败', { member: { ...member, id: 8 } }],
    ['「牛肉面」库存不足，无法结账', { stockDeductions: [stock] }],
    [
      '「牛肉面」销售扣减留痕失败（菜品不存在）',
      { stockDeductions: [{ ...stock, id: 1 }], stockForbid: false },
    ],
    ['优惠券已被使用、已过期或不属于当前会员', { member, selectedCoupon: { id: 92 } }],
    ['UNIQUE constraint failed: orders.order_no', { orderNo: 'R1' }],
  ]

  it.each(cases)('writes nothing: %s', (message, values, change) => {
    vi.spyOn(console, 'error').mockImplementation(() => {})
    if (change) db.exec(change)
    // Read after the prepared change, so that only what the checkout itself writes could make a
    // difference.
    const before = readBooks()
    // Member 7 is the default; a case that needs another member, or none, replaces it.
    expect(() => checkout({ member, ...values })).toThrow(message)
    // Statements that ran before the failing one must have been undone too, in every table of the
    // list.
    expect(readBooks()).toEqual(before)
  })
})
