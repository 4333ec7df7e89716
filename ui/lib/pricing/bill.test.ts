/*
 * Runs small orders through composeBill and detailRows and compares the rows, joined into one
 * string. Each case of the first table is also checked by arithmetic: the rows above the last must
 * add up to it, and the printed lines must add up to the first total. Between the two tables
 * billedPromotions is tested by itself, without a bill.
 */
import { expect, test } from 'vitest'
import type { PrintedLine, PrintedOrder } from '@/ui/lib/printing/documents'
import { billedPromotions, composeBill, detailRows } from './bill'

/**
 * `row` is spread last, so a case can replace any default, as the weighed lines do with
 * `quantity`.
 */
const dish = (price: number, row: Partial<PrintedLine> = {}): PrintedLine => ({
  dish_name: '菜',
  quantity: 1,
  price,
  ...row,
})
/**
 * Several cases share this object; composeBill copies name and amount into rows of its own before
 * it shifts a fen, so no case changes it for the next.
 */
const off30 = { name: '满150减30', amount: 30 }

/**
 * Title, order, lines and expected totals. A stored reduction is named only if it explains the gap
 * between the dishes and what was paid. With dishes of 150 and 120 paid the gap is 30: the
 * promotion fits alone, so the discount of 15 is left out. With 105 paid the gap is 45 and both
 * are named. For promotions rounded one by one the gap is 75.02 against 75.01, and the odd fen
 * goes to the largest, which prints 45.02.
 */
const cases: [string, Partial<PrintedOrder>, PrintedLine[], string][] = [
  ['dishes alone', { final_amount: 42 }, [dish(42)], '原价¥42.00 实付¥42.00'],
  [
    'an order discount',
    { discount_rate: 8.8, discount_amount: 12, final_amount: 88 },
    [dish(100)],
    '原价¥100.00 整单8.8折-¥12.00 实付¥88.00',
  ],
  [
    'a promotion that took the place of the discount',
    { discount_rate: 9, discount_amount: 15, promotions: [off30], final_amount: 120 },
    [dish(150)],
    '原价¥150.00 满150减30-¥30.00 实付¥120.00',
  ],
  [
    'a promotion beside the discount',
    { discount_rate: 9, discount_amount: 15, promotions: [off30], final_amount: 105 },
    [dish(150)],
    '原价¥150.00 满150减30-¥30.00 整单9折-¥15.00 实付¥105.00',
  ],
  [
    'promotions that were rounded one by one',
    { promotions: [{ name: '午市', amount: 45.01 }, off30], final_amount: 74.98 },
    [dish(150)],
    '原价¥150.00 午市-¥45.02 满150减30-¥30.00 实付¥74.98',
  ],
  [
    'a table, which knows of no promotion',
    { discount_rate: 9, discount_amount: 15, final_amount: 120 },
    [dish(150)],
    '原价¥150.00 优惠-¥30.00 实付¥120.00',
  ],
  [
    'fees, points and a rounded total',
    {
      fees: [
        { fee_name: '茶位费', amount: 4 },
        { fee_name: '餐具费', amount: 0 },
      ],
      service_fee: 30,
      points_deduction_amount: 5,
      wipe_zero_amount: 0.6,
      final_amount: 129,
    },
    [dish(100.6)],
    '原价¥100.60 茶位费+¥4.00 服务费+¥30.00 抹零-¥0.60 积分抵扣-¥5.00 实付¥129.00',
  ],
  [
    'a free order',
    {
      discount_rate: 9,
      discount_amount: 15,
      promotions: [off30],
      service_fee: 10,
      final_amount: 0,
      pay_method: 'free',
    },
    [dish(150)],
    '原价¥150.00 优惠-¥160.00 服务费+¥10.00 实付¥0.00',
  ],
  [
    'a deposit',
    { deposit: 60, final_amount: 100 },
    [dish(100)],
    '原价¥100.00 押金抵扣-¥60.00 实付¥40.00',
  ],
  [
    'a deposit above the bill, whose guest is told the way back',
    { deposit: 100, deposit_excess: { amount: 396, channel: '微信' }, final_amount: 100 },
    [dish(100)],
    '原价¥100.00 押金抵扣-¥100.00 押金差额退还（微信）¥396.00 实付¥0.00',
  ],
  [
    'a part paid back, beside a deposit',
    { deposit: 60, refunded_amount: 30, final_amount: 100 },
    [dish(100)],
    '原价¥100.00 押金抵扣-¥60.00 实付¥40.00 已退款-¥30.00 退款后实付¥10.00',
  ],
  [
    'all paid back, the deposit too',
    {
      deposit: 100,
      deposit_excess: { amount: 20, channel: '现金' },
      refunded_amount: 100,
      final_amount: 100,
      status: 'refunded',
    },
    [dish(100)],
    '原价¥100.00 实付¥100.00 已退款-¥100.00 退款后实付¥0.00',
  ],
  [
    'a dish returned after the payment',
    { returned_amount: 40, final_amount: 80 },
    [dish(100)],
    '原价¥100.00 优惠-¥20.00 已退菜品+¥40.00 实付¥120.00 已退款-¥40.00 退款后实付¥80.00',
  ],
  [
    'a gift, a line with its own discount and a weighed one',
    { final_amount: 31.56 },
    [dish(20, { is_gift: 1 }), dish(20, { discount_rate: 8.8 }), dish(39.9, { quantity: 0.35 })],
    '原价¥31.56 实付¥31.56',
  ],
  [
    'weighed portions whose sum was rounded once, before a promotion',
    { original_amount: 48.41, promotions: [off30], final_amount: 18.41 },
    [dish(20.17, { quantity: 1.2 }), dish(20.17, { quantity: 1.2 })],
    '原价¥48.41 满150减30-¥30.00 实付¥18.41',
  ],
  [
    'an order from outside with a discount of its own',
    { discount_rate: 10, discount_amount: 8, service_fee: 5, final_amount: 65 },
    [dish(68)],
    '原价¥68.00 折扣-¥8.00 服务费+¥5.00 实付¥65.00',
  ],
  [
    'an order from outside with a packing charge',
    { service_fee: 5, final_amount: 75 },
    [dish(68)],
    '原价¥68.00 服务费+¥5.00 调整+¥2.00 实付¥75.00',
  ],
  [
    'no dish left',
    { wipe_zero_amount: 0.6, service_fee: 30, final_amount: 0 },
    [],
    '原价¥0.00 实付¥0.00',
  ],
  [
    'no dish left but a gift',
    { service_fee: 30, final_amount: 0 },
    [dish(20, { is_gift: 1 })],
    '原价¥0.00 实付¥0.00',
  ],
  [
    'an order that is still open',
    { status: 'confirmed', final_amount: 42 },
    [dish(42)],
    '原价¥42.00 应付¥42.00',
  ],
]

test.each(cases)('%s', (_, order, lines, expected) => {
  // A case without a status counts as paid, so its total reads 实付; the `confirmed` one reads 应付.
  const { lines: printed, totals } = composeBill({ order_no: 'N1', ...order }, lines)
  expect(totals.map(({ label, text }) => label + text).join(' ')).toBe(expected)

  // What was paid is a total of its own above what was paid back, and more than the bill was only held.
  const summed = totals.filter(
    ({ label }, row) => !/^(实付|押金差额)/.test(label) || row === totals.length - 1,
  )
  // Without the ¥ the sign stays in front, so "-¥12.00" becomes -1200. Rounding to whole fen lets
  // the sums be compared exactly.
  const fen = summed.map(({ text }) => Math.round(Number(text.replace('¥', '')) * 100))
  // Taking the result off leaves 原价 first and only its parts to add. After a deposit and a refund
  // the result is 退款后实付: 100 - 60 - 30 = 10.
  const due = fen.pop()
  expect(fen.reduce((sum, amount) => sum + amount)).toBe(due)
  const ofLines = printed.reduce((sum, line) => sum + Math.round(line.subtotal! * 100), 0)
  const isWeighed = lines.some(({ quantity }) => quantity % 1)
  // Weighed portions are rounded line by line, but the first total may have been rounded once:
  // 20.17 × 1.2 is 24.204, so two lines print 24.20 each, 48.40 together, against 48.41. One fen a
  // line is allowed for that, and none with whole quantities.
  expect(Math.abs(ofLines - fen[0])).toBeLessThanOrEqual(isWeighed ? lines.length : 0)
})

test('a promotion is named with its kind, and full reductions that stack are one', () => {
  const shares = [
    ['timediscount', '午市'],
    ['secondhalf', '第二份半价'],
    ['fullreduce', '满150减30'],
    ['fullreduce', '满100减10'],
    ['coupon', '五元券'],
  ] as const
  const { promotions } = billedPromotions(
    shares.map(([activity_type, activity_name]) => ({
      ...{ activity_type, activity_name, discount_amount: 1 },
    })),
  )
  // The joined reduction stands where the first of them stood, with 1 + 1 = 2. 第二份半价 is not
  // doubled because its name equals its kind, and a coupon has no kind to put in front.
  expect(promotions).toEqual([
    { name: '限时折扣 午市', amount: 1 },
    { name: '第二份半价', amount: 1 },
    { name: '满150减30 + 满100减10', amount: 2 },
    { name: '五元券', amount: 1 },
  ])
})

// Every order here is billed over one dish of 100. In the second, 100 + 4 - 60.50 leaves 43.50 to
// explain; 0.50 wiped and 3 for points leave 40, which is the promotion of 30 plus the discount of
// 10, so the rate is shown.
test.each<[Partial<PrintedOrder>, string]>([
  [
    { status: 'pending', deposit: 60, final_amount: 100 },
    '折扣无 优惠金额-¥0.00 抹零-¥0.00 应收金额¥100.00 押金抵扣-¥60.00 应付¥40.00',
  ],
  [
    {
      discount_rate: 9,
      discount_amount: 10,
      promotions: [off30],
      fees: [{ fee_name: '茶位费', amount: 4 }],
      wipe_zero_amount: 0.5,
      points_deduction_amount: 3,
      final_amount: 60.5,
      refunded_amount: 10,
    },
    '折扣9折 优惠金额-¥40.00（满150减30 -¥30.00） 附加费茶位费 ¥4.00 抹零-¥0.50 积分抵扣-¥3.00 实收金额¥60.50 已退款-¥10.00 退款后实付¥50.50',
  ],
  [{ status: 'cancelled', final_amount: 100 }, '折扣无 优惠金额-¥0.00 抹零-¥0.00 实收金额¥100.00'],
  // The rate lost to the promotion; of a table's it is not known.
  [
    {
      ...{ discount_rate: 9, discount_amount: 10, final_amount: 50 },
      promotions: [{ name: '晚市', amount: 50 }],
    },
    '折扣无 优惠金额-¥50.00（晚市 -¥50.00） 抹零-¥0.00 实收金额¥50.00',
  ],
  [
    { discount_rate: 9, discount_amount: 10, final_amount: 50 },
    '折扣- 优惠金额-¥50.00 抹零-¥0.00 实收金额¥50.00',
  ],
])('the details of %j', (order, expected) => {
  // The order goes in twice because detailRows reads its status, rate and final amount again
  // beside the bill.
  const rows = detailRows(order, composeBill(order, [dish(100)]))
  // A closing 实付 or 应付 that repeats the order's amount is dropped, as for the cancelled order;
  // after a deposit of 60 it differs and stays, as ¥40.00.
  expect(rows.map(({ label, text }) => label + text).join(' ')).toBe(`原价¥100.00 ${expected}`)
})
