/*
 * Runs the statements for recharges and refunds on a migrated database and reads back the member,
 * the ledger, the payments and the gifts. Before each test one member is added with 35 in the
 * account, 30 of it principal and 5 gift money, and the booking numbers start again; the expected
 * figures build on both. The helpers `recharge` and `refund` fill in the fields a case does not
 * care about.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import type { Connection } from '@/host/db/connection'
import { migratedDatabase, runStatements } from '@/testing/database'
import { balanceRefundStatements, moneyOf, type Booking, type StoredMoney } from './balance'
import { describeMovement, ledgerPayMethod, newestLedgerRowsSql, type LedgerRow } from './ledger'
import {
  activeRechargeGiftsSql,
  describeGift,
  matchRechargeGift,
  rechargeStatements,
  type Recharge,
  type RechargeGiftRule,
} from './recharge'

/**
 * One above 2^53, so a JavaScript number can not hold it: any conversion on the way would miss the
 * member. Pasted into SQL as a bare integer it stays exact, as SQLite integers have 64 bits.
 */
const id = '9007199254740993'
let db: Connection
let bookings = 0

/**
 * Each call takes a new number, so the first booking of a test is `NO1`. Month 2 is March.
 */
const booking = (): Booking => ({
  memberId: id,
  no: `NO${++bookings}`,
  at: new Date(2026, 2, 5, 14, 20),
  operatorId: null,
})
const all = <Row>(table: string) => db.prepare(`SELECT * FROM ${table}`).all<Row>()
const member = () => all<StoredMoney>('members')[0]
const rule = (gift_type: string, value: object): RechargeGiftRule => ({
  id: 1,
  recharge_amount: 100,
  gift_type,
  gift_value: JSON.stringify(value),
})

/**
 * Being async, it turns an error thrown while building or running the statements into a rejection,
 * which is what the failure cases wait for; `refund` throws directly.
 */
async function recharge(fields: Partial<Recharge>, matched: RechargeGiftRule | null = null) {
  const plain = {
    amount: 100,
    payMethod: '现金',
    giftAmount: 0,
    giftPoints: 0,
    remark: '',
  } as const
  runStatements(db, rechargeStatements(booking(), { ...plain, ...fields }, matched))
}

/**
 * The gift money is read just before the refund, since the statements apply only if the stored
 * figure equals the one passed in.
 */
function refund(amount: number) {
  const fields = { amount, reason: '充值失误', remark: '多充了一次', refundMethod: '微信' } as const
  runStatements(db, balanceRefundStatements(booking(), fields, moneyOf(member()).gift))
}

beforeEach(() => {
  db = migratedDatabase()
  bookings = 0
  db.exec(`INSERT INTO members (id, phone, balance, balance_principal, balance_gift, points)
           VALUES (${id}, '13800000001', 35, 30, 5, 300)`)
})

describe('a recharge', () => {
  test('books principal, gift money and points, in the ledger and as a payment', async () => {
    await recharge({ payMethod: '微信', giftAmount: 20, giftPoints: 50 })
    // Balance 35 + 100 + 20, principal 30 + 100, gift money 5 + 20, points 300 + 50.
    expect(member()).toMatchObject({
      balance: 155,
      balance_principal: 130,
      balance_gift: 25,
      points: 350,
    })
    expect(all('member_transactions')).toMatchObject([
      {
        type: 'recharge',
        amount: 100,
        gift_amount: 20,
        points: 50,
        balance: 155,
        pay_method: '微信',
        transaction_no: 'NO1',
        remark: '充值100元（微信），赠送20元',
        created_at: '2026-03-05 14:20:00',
      },
    ])
    // The payment holds the 100 that was paid; the gift appears only in `extra_data`, where the id
    // is a text to keep its last digit.
    expect(all('payment_transactions')).toMatchObject([
      {
        transaction_no: 'NO1',
        order_no: `RCG-M${id}`,
        trade_type: 'recharge',
        pay_method: 'wechat',
        amount: 100,
        pay_time: '2026-03-05 14:20:00',
        extra_data: `{"member_id":"${id}","gift_amount":20,"gift_points":50}`,
      },
    ])
  })

  test('gives a dish as a gift, and a voucher as a numbered coupon, without a template too', async () => {
    // The voucher must not depend on a coupon template being there.
    db.exec('DELETE FROM coupons')
    await recharge({}, rule('dish', { dish_name: '凉菜', quantity: 2 }))
    await recharge({}, rule('voucher', { amount: 15 }))
    expect(all('member_gifts')).toMatchObject([
      { gift_name: '凉菜 × 2', remark: '充值满¥100赠送', created_at: '2026-03-05 14:20:00' },
    ])
    // The voucher expires 30 days after the booking: 5 March becomes 4 April.
    expect(all('member_coupons')).toMatchObject([
      {
        coupon_name: '¥15抵扣券（充值赠送）',
        discount_value: 15,
        expire_at: '2026-04-04 14:20:00',
        coupon_no: 'CP000000000000001',
      },
    ])
  })

  // `SELECT 1` changes nothing, so there the face value of 0 is what fails. The last case takes
  // `NO1` beforehand, so that the payment of the first booking is refused.
  test.each([
    ['UPDATE members SET status = 0', 15, '会员不存在或已注销，无法充值'],
    ['SELECT 1', 0, '抵扣券面值无效'],
    [
      `INSERT INTO payment_transactions (transaction_no, order_no, pay_method, amount)
       VALUES ('NO1', '', 'cash', 1)`,
      15,
      '充值支付流水记账失败',
    ],
  ])('writes nothing after %s, with a voucher of %d', async (before, amount, reason) => {
    db.exec(before)
    await expect(recharge({}, rule('voucher', { amount }))).rejects.toThrow(reason)
    expect(member().balance).toBe(35)
    // Payments are left out because the last case plants one itself. Ledger and coupons must be
    // empty whichever statement failed.
    expect([...all('member_transactions'), ...all('member_coupons')]).toEqual([])
  })
})

describe('the gift rule', () => {
  beforeEach(() => {
    // Clears the rules that are there so that these alone decide. They include an amount given as
    // text, two rules for 500, a disabled one for 800, an item that also names an amount, and a
    // value that is not valid JSON.
    db.exec(`DELETE FROM recharge_gifts;
      INSERT INTO recharge_gifts (recharge_amount, gift_type, gift_value, status) VALUES
        (100, 'cash', '{"amount":"10"}', 1), (500, 'points', '{"points":80}', 1),
        (500, 'cash', '{"amount":99}', 1), (800, 'cash', '{"amount":200}', 0),
        (1000, 'item', '{"item_name":"杯子","quantity":1,"amount":30}', 1), (5000, 'cash', '{', 1)`)
    vi.spyOn(console, 'error').mockImplementation(() => {})
  })

  // The highest threshold reached decides: 900 passes over the disabled 800 and gets the first
  // rule for 500. The item's amount of 30 is not credited as gift money. At 5000 the unreadable
  // rule gives no gift at all and does not fall back to 1000, while 99 reaches no rule and gets
  // plain zeros.
  test.each([
    [99, null, { giftAmount: 0, giftPoints: 0 }],
    [499.99, '¥10', { giftAmount: 10, giftPoints: 0 }],
    [500, '80积分', { giftAmount: 0, giftPoints: 80 }],
    [900, '80积分', { giftAmount: 0, giftPoints: 80 }],
    [1000, '杯子 × 1', { giftAmount: 0, giftPoints: 0 }],
    [5000, null, undefined],
    [null, null, undefined],
  ])('for %s gives %s', (amount, text, gift) => {
    const rules = db.prepare(activeRechargeGiftsSql).all<RechargeGiftRule>()
    const match = matchRechargeGift(rules, amount)
    expect([match.rule && describeGift(match.rule), match.gift]).toEqual([text, gift])
  })
})

describe('a refund', () => {
  test('pays principal out and voids the gift money', () => {
    refund(10)
    // Principal 30 - 10 leaves 20, and the 5 of gift money goes entirely, so the balance falls by
    // 15 although 10 is paid out.
    expect(member()).toMatchObject({ balance: 20, balance_principal: 20, balance_gift: 0 })
    const [entry] = all<LedgerRow>('member_transactions')
    expect(entry).toMatchObject({
      balance: 20,
      points: 300,
      pay_method: '微信',
      remark: '充值失误：多充了一次（退款方式：微信；赠送金¥5.00已作废）',
      created_at: '2026-03-05 14:20:00',
    })
    expect(describeMovement(entry)).toBe('-10.00（赠送作废 -5.00）')
    // A refund stands in `refund_amount`, with `amount` at 0.
    expect(all('payment_transactions')).toMatchObject([
      { trade_type: 'recharge_refund', pay_method: 'wechat', amount: 0, refund_amount: 10 },
    ])
  })

  test('takes no more than the principal', () => {
    // One fen above the principal of 30, though the balance of 35 would cover it.
    expect(() => refund(30.01)).toThrow('本金余额不足')
    expect(member().balance).toBe(35)
    expect([...all('member_transactions'), ...all('payment_transactions')]).toEqual([])
  })
})

test.each([
  ['with binary dust', '0.7 + 0.1, 0.7 + 0.1, 0', 0.8],
  ['without a principal', '35.3, NULL, 5.1', 30.2],
  ['without any figure', 'NULL, NULL, NULL', 0],
])('an account %s is recharged and paid out to the fen', async (_, figures, principal) => {
  db.exec(`UPDATE members SET (balance, balance_principal, balance_gift) = (${figures})`)
  expect(moneyOf(member()).principal).toBe(principal)
  if (principal) refund(principal)
  await recharge({ amount: 1.1, giftAmount: 0.1 })
  await recharge({ amount: 2.2, giftAmount: 0.2 })
  // Compared exactly, so the dust of 1.1 + 2.2 or 0.1 + 0.2 would fail if it were stored.
  expect(member()).toMatchObject({ balance: 3.6, balance_principal: 3.3, balance_gift: 0.3 })
})

test("a meal's entry says how it was paid, unless another store's order has that number", () => {
  db.exec(`INSERT INTO orders (id, order_no, member_id, pay_method) VALUES
      (31, 'a', ${id}, 'wechat'), (32, 'b', NULL, 'cash');
    INSERT INTO member_transactions (member_id, type, order_id) VALUES
      (${id}, 'consume', 31), (${id}, 'consume', 32), (${id}, 'points_deduct', 31)`)
  // The newest entry comes first, so the meal of order 31 is last. Order 32 has no member, so its
  // method is not shown, and neither is one for the points deducted.
  const entries = db.prepare(newestLedgerRowsSql).all<LedgerRow>(id)
  expect(entries.map(ledgerPayMethod)).toEqual(['-', '-', '微信'])
})
