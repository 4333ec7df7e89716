/*
 * Pins what a cart costs under each kind of promotion, and which of them add up or rule each other
 * out. The builders make one valid row of each rule, and a test overrides just the fields that it
 * is about. `price` runs `priceCart` on an empty cart and no promotions plus what the test gives,
 * with no database, so a result depends on nothing but its arguments. The later tests turn to
 * orders that were already told a price: those from outside, and open ones that must not become
 * dearer through a new calculation.
 */
import { describe, expect, test } from 'vitest'
import { emptyCart, type CartState } from '@/ui/lib/cart/cart'
import {
  noPromotions,
  type FullGiftActivity,
  type FullReduceActivity,
  type MemberCoupon,
  type MemberDayActivity,
  type SecondHalfActivity,
  type TimeDiscount,
} from '@/ui/lib/marketing/promotions'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import {
  computeCouponBlockReasons,
  meetsCouponThreshold,
  priceCart,
  pricedCartKey,
  type PricingRules,
} from './priceCart'

const sunday = '2026-03-01 12:00:00'
const monday = '2026-03-02 12:00:00'

/**
 * One dish at 100 lets a reduction be read as a percentage. Here `discount_rate` is in tenths, so
 * 10 is none, while the promotions below give theirs as a fraction.
 */
const line = (values: Partial<CartLine>): CartLine => ({
  id: 1,
  name: '宫保鸡丁',
  image: '',
  price: 100,
  quantity: 1,
  is_gift: 0,
  is_temp: 0,
  discount_rate: 10,
  remark: '',
  spec_text: null,
  spec_selections: null,
  category_id: 5,
  is_weight: 0,
  unit: '份',
  combo_id: null,
  combo_group_id: null,
  combo_name: null,
  combo_allow_marketing: null,
  full_gift_activity_id: null,
  ...values,
})

/**
 * An empty `dish_ids` restricts nothing.
 */
const reduction = (values: Partial<FullReduceActivity>): FullReduceActivity => ({
  id: 1,
  name: '满减',
  condition_amount: 100,
  reduce_amount: 10,
  dish_ids: '[]',
  stackable: 0,
  ...values,
})

/**
 * `id` is the member's own coupon and the key of the block reasons; `coupon_id` is another number.
 */
const coupon = (values: Partial<MemberCoupon>): MemberCoupon => ({
  id: 31,
  coupon_id: 3,
  name: '代金券',
  type: 'cash',
  discount_value: 10,
  condition_amount: 0,
  stackable: 0,
  ...values,
})

const timeDiscount = (values: Partial<TimeDiscount>): TimeDiscount => ({
  id: 1,
  name: '午市',
  discount_rate: 0.8,
  weekdays: '[]',
  scope_type: 'all',
  scope_ids: '[]',
  member_only: 0,
  member_levels: '[]',
  ...values,
})

/**
 * With both lists filled, being in `dish_ids` is not enough: dish 1 in category 6 gets nothing.
 * Tests that go by the dish alone therefore empty `category_ids`.
 */
const secondHalf = (values: Partial<SecondHalfActivity>): SecondHalfActivity => ({
  id: 1,
  name: '第二份半价',
  dish_ids: '[1]',
  category_ids: '[5]',
  discount_rate: 0.5,
  member_only: 0,
  ...values,
})

/**
 * The day is not matched by `priceCart`: the tests price on a Monday by default and still expect
 * this reduction. Level and scope are matched there.
 */
const memberDay = (values: Partial<MemberDayActivity>): MemberDayActivity => ({
  id: 1,
  name: '周日会员日',
  day_type: 'weekly',
  day_value: '0',
  discount_type: 'rate',
  discount_value: 0.9,
  scope_type: 'all',
  scope_ids: '[]',
  member_levels: '[]',
  ...values,
})

const fullGift = (values: Partial<FullGiftActivity>): FullGiftActivity => ({
  id: 1,
  name: '满百赠',
  condition_amount: 100,
  gift_type: 'dish',
  gift_value: '{"dish_name":"可乐"}',
  gift_quantity: 2,
  scope_type: 'all',
  scope_ids: '[]',
  member_only: 0,
  ...values,
})

const teaFee = { fee_config_id: 1, fee_name: '茶位费', fee_type: 'fixed', config_amount: 5 }

const member = { id: 9, name: '王芳', level_id: 2, points: 250 }

/**
 * What a test passes comes last and wins, in the cart as in the rules. A ratio of 100 makes 100
 * points worth 1 yuan.
 */
const price = (cart: Partial<CartState>, rules: Partial<PricingRules> = {}) =>
  priceCart(
    { ...emptyCart(), orderTime: monday, ...cart },
    {
      ...noPromotions(),
      pointsDeductionConfig: { enabled: true, ratio: 100 },
      feeConfigs: [],
      seatedTables: [],
      ...rules,
    },
  )

/**
 * Leaves an absent detail out of the row, so that `toEqual` can compare short rows. The order's
 * own rate has no row of its own.
 */
const shares = (result: ReturnType<typeof price>) =>
  result.activityAttribution.map((share) => [
    share.activity_type,
    share.discount_amount,
    ...(share.detail ? [share.detail] : []),
  ])

describe('time discounts', () => {
  // The two unreadable lists go opposite ways: broken weekdays restrict nothing, a broken scope
  // reaches nothing. A rate of 0 counts as not set and gives no discount, unlike that of a second
  // item, where 0 makes the unit free.
  test.each<[string, Partial<TimeDiscount>, string, number]>([
    ['any day', {}, monday, 20],
    ['a weekday list that leaves the day out', { weekdays: '[1,2,3,4,5]' }, sunday, 0],
    ['Sunday as 0', { weekdays: '[0]' }, sunday, 20],
    ['Sunday as 7', { weekdays: '[7]' }, sunday, 20],
    ['7 is no Monday', { weekdays: '[7]' }, monday, 0],
    ['members only, none chosen', { member_only: 1 }, monday, 0],
    ['a level, no member chosen', { member_levels: '[2]' }, monday, 0],
    ['unreadable weekdays restrict nothing', { weekdays: '[1,' }, monday, 20],
    ['unreadable scope skips', { scope_type: 'dish', scope_ids: '[1,' }, monday, 0],
    ['another category', { scope_type: 'category', scope_ids: '[6]' }, monday, 0],
    ['no price at all is no discount', { discount_rate: 0 }, monday, 0],
  ])('%s', (_, activity, orderTime, amount) => {
    const rules = { timeDiscounts: [timeDiscount(activity)] }
    // In doubles 1 − 0.8 is not exactly 0.2, so the amount is compared to nine places.
    expect(price({ cartItems: [line({})], orderTime }, rules).timeDiscountAmount).toBeCloseTo(
      amount,
      9,
    )
  })

  // 2^53 + 1 has no double of its own and would be read as 2^53. The scope must therefore keep the
  // digits of its ids, or both dishes would get the discount.
  test('an id above 2^53 finds its own dish and not its neighbour', () => {
    const rules = {
      timeDiscounts: [timeDiscount({ scope_type: 'dish', scope_ids: '[9007199254740993]' })],
    }
    const amount = (id: string) => price({ cartItems: [line({ id })] }, rules).timeDiscountAmount
    expect([amount('9007199254740993'), amount('9007199254740992')]).toEqual([20, 0])
  })
})

test('a line with its own discount is out of time discounts and member days, not of second items', () => {
  const result = price(
    { cartItems: [line({ discount_rate: 9, quantity: 2 })], currentMember: member },
    {
      timeDiscounts: [timeDiscount({})],
      memberDayActivities: [memberDay({})],
      secondHalfActivities: [secondHalf({})],
    },
  )
  // The line's own rate is already in the original amount, 2 × 90. The second item takes half of
  // the 90 that a unit costs then.
  expect(result).toMatchObject({
    originalAmount: 180,
    timeDiscountAmount: 0,
    memberDayDiscountAmount: 0,
    secondHalfDiscountAmount: 45,
  })
})

// Units are counted over all lines of the dish. In the second case 100, 60 and 60 make one pair,
// and the reduction falls on a unit of 60, which gives 30. A weight of 2.6 counts as two units.
test.each<[string, Partial<CartLine>[], number]>([
  ['three units make one pair', [{ quantity: 3 }], 50],
  ['the cheapest units are reduced', [{ quantity: 1 }, { price: 60, quantity: 2 }], 30],
  ['two dishes make no pair', [{ id: 1 }, { id: 2 }], 0],
  ['weighed units count whole', [{ quantity: 2.6 }], 50],
  ['a dish that has left the category', [{ quantity: 2, category_id: 6 }], 0],
])('second item: %s', (_, lines, amount) => {
  const result = price({ cartItems: lines.map(line) }, { secondHalfActivities: [secondHalf({})] })
  expect(result.secondHalfDiscountAmount).toBe(amount)
})

// The second item is reduced by its price before the time discount, but by no more than is left of
// it. At 0.6 that is 40 of 100, so 200 − 100 − 40 = 60. At 0 it would be 100, but only 50 is left
// of the unit, so 50 is due. With a line discount both units cost 80 and one is free.
test.each<[string, Partial<CartLine>[], number, number]>([
  ['the second fish is free of what is left', [{ quantity: 2 }], 0, 50],
  ['each at half price', [{ quantity: 2 }], 0.6, 60],
  ['a line discount keeps the time discount away', [{ quantity: 2, discount_rate: 8 }], 0, 80],
])('a time discount and a second item: %s', (_, lines, discount_rate, due) => {
  const rules = {
    timeDiscounts: [timeDiscount({ discount_rate: 0.5 })],
    secondHalfActivities: [secondHalf({ discount_rate })],
  }
  expect(price({ cartItems: lines.map(line) }, rules).finalAmount).toBe(due)
})

// Two lines of dish 1 form one pair, and its 50 is split 25 to 25, though one unit alone is
// reduced. Dish 2 gets 20% of 200. At a rate of 5 the order discount takes 200 against these 90,
// so the promotions give way and no line has a reduction.
test.each([
  ['all units of a pair share it', 10, [25, 25, 40]],
  ['none where the order’s rate takes more', 5, [0, 0, 0]],
])('each line knows its own reduction: %s', (_, discountRate, amounts) => {
  const lines = [{ id: 1 }, { id: 1 }, { id: 2, quantity: 2 }].map(line)
  const rules = {
    secondHalfActivities: [secondHalf({ category_ids: '[]', dish_ids: '[1]' })],
    timeDiscounts: [timeDiscount({ scope_type: 'dish', scope_ids: '[2]' })],
  }
  const { lineReductions } = price({ cartItems: lines, discountRate }, rules)
  expect(lineReductions.map((amount) => Math.round(amount))).toEqual(amounts)
})

test('a member day is for the dishes that it reaches', () => {
  const cartItems = [{ id: 1 }, { id: 1, discount_rate: 9 }, { id: 2 }].map(line)
  const memberDayActivities = [
    memberDay({ discount_type: 'rate', discount_value: 0.5, scope_type: 'dish', scope_ids: '[1]' }),
  ]
  // The second line is the same dish but has a discount of its own, the third is outside the
  // scope.
  expect(price({ cartItems, currentMember: member }, { memberDayActivities })).toMatchObject({
    lineReductions: [50, 0, 0],
  })
})

test('a member day takes a fixed amount once, and only with a member of its level', () => {
  const rules = {
    memberDayActivities: [
      memberDay({ discount_type: 'amount', discount_value: 5, member_levels: '[2]' }),
    ],
  }
  const cartItems = [line({}), line({ id: 2 })]
  // Two lines match, yet 5 is taken off the order and not 5 for each.
  expect(price({ cartItems, currentMember: member }, rules).discountAmount).toBe(5)
  const other = { ...member, level_id: 3 }
  expect(price({ cartItems, currentMember: other }, rules).discountAmount).toBe(0)
  expect(price({ cartItems }, rules).discountAmount).toBe(0)
})

// A rule with a `server_id` names levels by their `server_id`, so 70 means the local level 2, and
// a 2 in its list matches nobody here. The 30 is 20 + 10: both reductions are taken from the full
// price and not one from the rest of the other, which would give 28.
test.each([
  ['[70]', 30],
  ['[2]', 0],
])("head office's level limit %s goes by its own ids", (member_levels, amount) => {
  const limit = { server_id: 1, member_levels }
  const rules = {
    timeDiscounts: [timeDiscount(limit)],
    memberDayActivities: [memberDay(limit)],
    memberLevels: [{ id: 2, server_id: 70 }],
  }
  expect(price({ cartItems: [line({})], currentMember: member }, rules).discountAmount).toBe(amount)
})

// The list is followed in the order given. In the first case 30 + 10 are taken; in the third the
// first one does not stack, so the second is never reached, although it would stack itself. A
// missed threshold does not end the row, even for one that does not stack.
test.each<[string, number, Partial<FullReduceActivity>[], number]>([
  [
    'a stackable one lets the next follow on the rest',
    350,
    [{ condition_amount: 300, reduce_amount: 30, stackable: 1 }, {}],
    40,
  ],
  [
    'a threshold that is not met is passed over',
    250,
    [{ condition_amount: 300, reduce_amount: 30, stackable: 0 }, {}],
    10,
  ],
  [
    'one that does not stack ends the row',
    350,
    [{ condition_amount: 300, reduce_amount: 30 }, { stackable: 1 }],
    30,
  ],
  ['a dish that is not there', 350, [{ dish_ids: '[77]' }], 0],
])('full reductions: %s', (_, amount, activities, total) => {
  const result = price(
    { cartItems: [line({ price: amount })] },
    { fullReduceActivities: activities.map(reduction) },
  )
  expect(result.fullReduceTotalAmount).toBe(total)
})

test('the dust of binary fractions decides neither a threshold nor a tie', () => {
  const dusty = [30.4, 38.3, 31.3].map((price, id) => line({ id, price }))
  // Proves the premise: without this dust the next two checks would pass for a plain comparison
  // too.
  expect(dusty.reduce((sum, { price }) => sum + price, 0)).toBeLessThan(100)
  const met = price({ cartItems: dusty }, { fullReduceActivities: [reduction({})] })
  expect(met.fullReduceTotalAmount).toBe(10)
  expect(meetsCouponThreshold(coupon({ condition_amount: 100 }), met.originalAmount)).toBe(true)

  // The rate and the coupon both come to 10. On a tie the order discount stands, and the coupon is
  // still used up, which its row with 0 has to say.
  const tie = price({
    cartItems: [line({})],
    discountRate: 9,
    currentMember: member,
    selectedCoupon: coupon({}),
  })
  expect(tie.discountAmount).toBe(10)
  expect(shares(tie)).toEqual([['coupon', 0, '与整单折扣互斥未生效（券已核销）']])
  expect(price({ cartItems: [line({})], discountRate: 8.8 }).finalAmount).toBe(88)
})

describe('what stacks', () => {
  const cartItems = [line({ price: 200 })]
  const both = (reductionStacks: number, couponStacks: number, discountRate = 10) =>
    price(
      {
        cartItems,
        discountRate,
        currentMember: member,
        selectedCoupon: coupon({ discount_value: 15, stackable: couponStacks }),
      },
      { fullReduceActivities: [reduction({ reduce_amount: 20, stackable: reductionStacks })] },
    )

  // On 200 the full reduction is 20, the coupon 15 and a rate of 8 takes 40. In the fourth row the
  // reduction beats the coupon, but the coupon's right to stack still lets the rate add up: 20 +
  // 40 = 60. For that the coupon does not count as idle, while in the second and third rows it
  // changes nothing.
  test.each([
    ['both: they add up', 1, 1, 10, 35, false],
    ['one of them: the larger counts', 1, 0, 10, 20, true],
    ['neither, and the order discount is larger', 0, 0, 8, 40, true],
    ['the losing coupon lets the order discount stack', 0, 1, 8, 60, false],
    ['both, with an order discount', 1, 1, 8, 75, false],
  ])('%s', (_, reductionStacks, couponStacks, rate, amount, isCouponIdle) => {
    const result = both(reductionStacks, couponStacks, rate)
    expect(result.discountAmount).toBeCloseTo(amount, 9)
    expect(result.isCouponIdle).toBe(isCouponIdle)
  })

  // The time discount takes 40 and the rate 20. The larger counts, not 60.
  test('without reduction and coupon the order discount never stacks', () => {
    const rules = { timeDiscounts: [timeDiscount({})] }
    expect(price({ cartItems, discountRate: 9 }, rules).discountAmount).toBeCloseTo(40, 9)
  })
})

test('a reduction that wins a tie leaves the coupon used and without effect', () => {
  const rules = { fullReduceActivities: [reduction({ reduce_amount: 20 })] }
  const used = coupon({ discount_value: 20 })
  const result = price(
    { cartItems: [line({})], currentMember: member, selectedCoupon: used },
    rules,
  )
  expect(result.marketingDiscountAmount).toBe(20)
  expect(shares(result)).toEqual([
    ['fullreduce', 20],
    ['coupon', 0, '与满减互斥未生效（券已核销）'],
  ])
  // Equal is not enough for a coupon: its 20 ties with the full reduction, and at a rate of 8 with
  // the order discount as well, so both reasons are joined. Coupon 32 stacks and has no entry.
  const reasons = (orderDiscountRate: number) =>
    computeCouponBlockReasons({
      coupons: [used, coupon({ id: 32, discount_value: 30, stackable: 1 })],
      eligibleAmount: 100,
      matchedFullReduce: result.matchedFullReduce,
      fullReduceTotalAmount: 20,
      orderDiscountRate,
    })
  expect(reasons(10)).toEqual({ 31: '与满减活动互斥且优惠更低，选中不生效' })
  expect(reasons(8)).toEqual({
    31: '与满减活动互斥且优惠更低；与整单折扣互斥且优惠更低，选中不生效',
  })
})

// The dish discounts alone leave about 3.00 of 20.02, yet the thresholds of 20 are met, because
// they go by the amount before any discount. Reduction and coupon then ask for more than is left,
// and their shares are cut to fit.
test('discounts end at the original amount, and their shares add up to it to the fen', () => {
  const result = price(
    {
      cartItems: [line({ price: 10.01, quantity: 2 })],
      currentMember: member,
      selectedCoupon: coupon({ discount_value: 33.33, stackable: 1 }),
    },
    {
      timeDiscounts: [timeDiscount({ discount_rate: 0.3 })],
      secondHalfActivities: [secondHalf({})],
      fullReduceActivities: [reduction({ condition_amount: 20, reduce_amount: 7, stackable: 1 })],
      fullGiftActivities: [fullGift({ condition_amount: 20 })],
    },
  )
  expect(result.discountAmount).toBe(20.02)
  expect(result.finalAmount).toBe(0)
  const fen = result.activityAttribution.map((share) => Math.round(share.discount_amount * 100))
  expect(fen.reduce((sum, share) => sum + share, 0)).toBe(2002)
  expect(shares(result).map(([type]) => type)).toEqual([
    'timediscount',
    'secondhalf',
    'fullreduce',
    'coupon',
    'fullgift',
  ])
  // A gift takes no money off, so its share of 0 leaves the sum as it is.
  expect(shares(result).at(-1)).toEqual(['fullgift', 0, '赠品：可乐 x2'])
})

test('the rounding rest of the dishes’ discounts does not fall on a fixed amount', () => {
  const result = price(
    { cartItems: [line({ price: 180.93 }), line({ id: 2, price: 33.95, quantity: 2 })] },
    {
      timeDiscounts: [timeDiscount({ discount_rate: 0.85, scope_type: 'dish', scope_ids: '[1]' })],
      secondHalfActivities: [secondHalf({ dish_ids: '[2]' })],
      fullReduceActivities: [reduction({ reduce_amount: 12, stackable: 1 })],
    },
  )
  // The exact discounts are 27.1395, 16.975 and 12, together 56.11 when rounded. Rounded one by
  // one they would make 56.12, and the fen too much is taken from the time discount, so that the
  // full reduction still shows its 12.00.
  expect(result.finalAmount).toBe(192.72)
  expect(shares(result).map(([, amount]) => amount)).toEqual([27.13, 16.98, 12])
})

// The rate of 5, the room fee of 30 and the tea fee all stay away: the price is the 100 of the
// combo.
test('a combo that keeps out of promotions is sold at its price, without fees', () => {
  const room = { id: 1, number: '8', type: '包间', service_fee_enabled: 1, service_fee: 30 }
  const result = price(
    {
      cartItems: [line({ combo_id: 4, combo_allow_marketing: 0 })],
      discountRate: 5,
      currentTable: room,
      frozenFees: [teaFee],
    },
    { timeDiscounts: [timeDiscount({})], fullReduceActivities: [reduction({})] },
  )
  expect(result).toMatchObject({ marketingEligibleAmount: 0, discountAmount: 0, finalAmount: 100 })
})

test('the room fee is taken on the reduced amount, before the other fees', () => {
  const result = price({
    cartItems: [line({})],
    discountRate: 9,
    wipeZeroAmount: 10,
    currentTable: {
      id: 1,
      number: '8',
      type: '包间',
      service_fee_enabled: 1,
      service_fee_type: 'percentage',
      service_fee: 10,
    },
    frozenFees: [teaFee],
  })
  // The rate and the 10 wiped off leave 80. The room takes 10% of that, and the tea fee of 5 is
  // added without being part of its base.
  expect([result.serviceFeeAmount, result.finalAmount]).toEqual([8, 93])
})

const table = { id: 1, number: '8' }
// On 100 the percentage gives 10 and each guest eating in 2. Four guests count with a table or a
// resumed order, else one: 10 + 8 or 10 + 2. Frozen fees replace the configured ones instead of
// joining them.
test.each<[string, Partial<CartState>, number]>([
  ['are charged for each guest of a table', { orderMode: 'dine_in', currentTable: table }, 118],
  ['count one guest without a table', { orderMode: 'dine_in' }, 112],
  ['follow the mode', { orderMode: 'takeout' }, 110],
  ['count the stored guests of an order', { orderMode: 'dine_in', resumedOrderNo: 'A1' }, 118],
  ['that were frozen decide alone', { resumedOrderNo: 'A1', frozenFees: [teaFee] }, 105],
  ['need a dish', { orderMode: 'dine_in', cartItems: [] }, 0],
])('fees %s', (_, cart, due) => {
  const feeConfigs = [
    { ...teaFee, fee_type: 'percentage', config_amount: 10, apply_to: 'all' },
    { ...teaFee, fee_type: 'per_guest', config_amount: 2, apply_to: 'dine_in' },
  ]
  // `cart` is spread last, so the final case can take the dish away again.
  const result = price({ cartItems: [line({})], guestCount: 4, ...cart }, { feeConfigs })
  expect(result.finalAmount).toBe(due)
})

describe('points', () => {
  // 250 points are worth 2.50, but the 1.999 due is rounded to 2.00 first, and just 200 points are
  // used for it.
  test.each([
    ['as much as the points are worth', 115, 100, 1.15, 115],
    ['no more than is due', 250, 1.999, 2, 200],
    ['nothing without points', 0, 100, 0, 0],
  ])('%s', (_, points, amount, deducted, used) => {
    const result = price({
      cartItems: [line({ price: amount })],
      currentMember: { ...member, points },
      pointsDeductionEnabled: true,
    })
    expect([result.pointsDeductionAmount, result.pointsUsed]).toEqual([deducted, used])
  })

  test('a free order takes none, and still knows its discounts', () => {
    const result = price({
      cartItems: [line({})],
      currentMember: member,
      pointsDeductionEnabled: true,
      isFreeOrder: true,
      discountRate: 9,
    })
    expect(result).toMatchObject({ pointsDeductionAmount: 0, finalAmount: 0, discountAmount: 10 })
  })
})

// The kept amounts hold as long as the key of the cart is the one they were stored with.
// Calculated afresh, 120 would cost 110 by the full reduction.
test('an order from outside keeps its price until the cart is edited', () => {
  const cart = { ...emptyCart(), cartItems: [line({ price: 120 })] }
  const keptAmounts = {
    originalAmount: 120,
    discountAmount: 15,
    serviceFee: 6,
    finalAmount: 111,
    pricedCart: pricedCartKey(cart),
  }
  const rules = { fullReduceActivities: [reduction({})] }
  expect(price({ ...cart, keptAmounts }, rules)).toMatchObject({
    finalAmount: 111,
    serviceFeeAmount: 6,
    activityAttribution: [],
  })
  // The serving status and the remark are not part of the key, so the kitchen's progress does not
  // change a price.
  const served = [{ ...cart.cartItems[0], serving_status: 1, remark: '少辣' }]
  expect(price({ ...cart, cartItems: served, keptAmounts }, rules).finalAmount).toBe(111)
  // Another quantity does: 240 − 10 = 230, and the kept discount and service fee are both dropped.
  const more = [line({ price: 120, quantity: 2 })]
  expect(price({ ...cart, cartItems: more, keptAmounts }, rules).finalAmount).toBe(230)
})

test('an open order asks no more than was said at the table, as long as it keeps its dishes', () => {
  const cart = { ...emptyCart(), cartItems: [line({ price: 66.9, order_item_id: 1 })] }
  // `reduction` is in yuan, and `order` is the cart for which it was told, to compare the present
  // one with.
  const told = { reduction: 14.61, order: cart }
  expect(price({ ...cart, told }).finalAmount).toBe(52.29)
  const fullReduceActivities = [reduction({ condition_amount: 50, reduce_amount: 20 })]
  // The told reduction is a floor and not an addition: 20 replaces 14.61, while the coupon of 10
  // and the 3.35 of a 9.5 rate below change nothing.
  expect(price({ ...cart, told }, { fullReduceActivities }).finalAmount).toBe(46.9)
  const lesser = { ...cart, told, selectedCoupon: coupon({ discount_value: 10 }) }
  expect(price(lesser)).toMatchObject({ finalAmount: 52.29, isCouponIdle: true })
  expect(price({ ...cart, told, discountRate: 9.5 }).finalAmount).toBe(52.29)
  // The 13.38 is just what the rate of 8 took off. Once the rate is withdrawn, its reduction goes
  // as well; so does that of a member who is no longer chosen.
  const atRate = { ...cart, told: { reduction: 13.38, order: { ...cart, discountRate: 8 } } }
  expect(price(atRate).finalAmount).toBe(66.9)
  const ofMember = { reduction: 14.61, order: { ...cart, currentMember: { id: 1, name: '王芳' } } }
  expect(price({ ...cart, told: ofMember }).finalAmount).toBe(66.9)
  const dueFor = (cartItems: CartLine[]) => price({ ...cart, cartItems, told }).finalAmount
  // A dish that joins pays its full 2.50 on top of 52.29. In the next line none of the told dishes
  // is left, and nothing is carried over.
  expect(dueFor([...cart.cartItems, line({ id: 2, price: 2.5 })])).toBe(54.79)
  expect(dueFor([line({ id: 2, price: 20 })])).toBe(20)

  // The table rounds the half fen of a pair in the guest's favour.
  const pair = [line({ price: 37.9, quantity: 2, discount_rate: 9, order_item_id: 1 })]
  const rules = { secondHalfActivities: [secondHalf({ dish_ids: '[1]', category_ids: '[]' })] }
  const order = { ...cart, cartItems: pair }
  // The pair costs 68.22 and its second unit saves 17.055. The guest was told 17.06, and
  // calculating again must not ask for the 51.17 that plain rounding gives.
  expect(price({ ...order, told: { reduction: 17.06, order } }, rules).finalAmount).toBe(51.16)
})

test('an open order that loses a dish loses its share of what it was told, and costs no more', () => {
  // The price serves as the id, so both at 40 are the same dish and can form a pair.
  const dishes = [40, 40, 120].map((price, place) =>
    line({ id: price, price, order_item_id: place }),
  )
  const cart = { ...emptyCart(), cartItems: dishes }
  const dueFor = (reduction: number, left: CartLine[], rules = {}) =>
    price({ ...cart, cartItems: left, told: { reduction, order: cart } }, rules).finalAmount
  // Each dish carries its share by price: 40 of 200 takes 6 of the 30 away, and 160 − 24 is due.
  // With 120 left, 18 stays.
  expect(dueFor(30, dishes.slice(1))).toBe(136)
  expect(dueFor(30, dishes.slice(2))).toBe(102)
  // The second one was free, and with both there were 15 less.
  const rules = {
    secondHalfActivities: [secondHalf({ dish_ids: '[40]', category_ids: '[]', discount_rate: 0 })],
    fullReduceActivities: [reduction({ condition_amount: 180, reduce_amount: 15 })],
  }
  expect(dueFor(55, dishes, rules)).toBe(145)
  // Without the pair and below 180 no rule gives anything, and 160 would be due. The guest would
  // pay more for less, so the former 145 is the ceiling.
  expect(dueFor(55, dishes.slice(1), rules)).toBe(145)

  // With a dearer one in its place, the rate and the full reduction rule each other out.
  const fullReduceActivities = [
    reduction({ condition_amount: 300, reduce_amount: 12 }),
    reduction({ condition_amount: 100, reduce_amount: 10, stackable: 1 }),
  ]
  const order = { ...cart, discountRate: 9 }
  const cartItems = [...dishes.slice(1), line({ id: 240, price: 240 })]
  const swapped = { ...order, cartItems, told: { reduction: 30, order } }
  // The 30 told was 20 by the rate and 10 stacked. At 400 the higher full reduction comes first
  // and does not stack, so the rate's 40 stands alone, and the old 10 must not be added to it.
  expect(price(swapped, { fullReduceActivities }).finalAmount).toBe(360)
})

// The sum is 69.15 and the fee 6.915, right on half a fen. Dust that depends on the order of
// adding could tip it either way, so both directions must give 76.07.
test('costs the same in whatever order the dishes were taken', () => {
  const fee = { fee_config_id: 1, fee_name: '服务费', fee_type: 'percentage', config_amount: 10 }
  const feeConfigs = [{ ...fee, apply_to: 'all' }]
  const dishes = [37.9, 8.2, 23.05].map((amount) => line({ price: amount }))
  for (const cartItems of [dishes, dishes.toReversed()]) {
    expect(price({ cartItems }, { feeConfigs }).finalAmount).toBe(76.07)
  }
})
