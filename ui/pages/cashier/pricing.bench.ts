/*
 * Measures `priceCart` on a long cart with many promotions at once, in three forms: a plain cart,
 * one that carries the order it was taken back from, and that same cart behind Vue's reactive
 * proxy. The runs share one set of rules and one list of lines, so the differences between them
 * come from the form of the cart.
 */
import { bench } from 'vitest'
import { reactive } from 'vue'
import { emptyCart } from '@/ui/lib/cart/cart'
import { dishLine } from '@/ui/lib/cart/cartOperations'
import { priceCart, type PricingRules } from '@/ui/lib/pricing/priceCart'

const anyDish = { scope_type: 'all', scope_ids: '[]' }
/**
 * Twenty ids in a row as JSON text: `ids(21)` covers 21 to 40.
 */
const ids = (first: number) => JSON.stringify(Array.from({ length: 20 }, (_, i) => first + i))

/**
 * The time discounts split dishes 1 to 60 into three ranges, and their member level is that of the
 * cart's member. The member day lists the values 0 to 6, so that the result does not hang on the
 * day of the run.
 */
const rules: PricingRules = {
  fullReduceActivities: [300, 200, 100].map((amount, id) => ({
    id,
    name: `满${amount}`,
    condition_amount: amount,
    reduce_amount: amount / 10,
    dish_ids: ids(1),
    stackable: 1,
  })),
  timeDiscounts: [1, 21, 41].map((first, id) => ({
    id,
    name: '限时',
    discount_rate: 0.8,
    weekdays: '[]',
    scope_type: 'dish',
    scope_ids: ids(first),
    member_only: 1,
    member_levels: '[2]',
  })),
  secondHalfActivities: [1, 31].map((first, id) => ({
    id,
    name: '第二份半价',
    dish_ids: ids(first),
    category_ids: '[]',
    discount_rate: 0.5,
    member_only: 0,
  })),
  memberDayActivities: [
    {
      id: 1,
      name: '会员日',
      day_type: 'weekly',
      day_value: '0,1,2,3,4,5,6',
      discount_type: 'rate',
      discount_value: 0.95,
      member_levels: '[]',
      ...anyDish,
    },
  ],
  fullGiftActivities: [
    {
      id: 1,
      name: '满赠',
      condition_amount: 100,
      gift_type: 'dish',
      gift_value: '{"dish_name":"可乐"}',
      gift_quantity: 1,
      member_only: 0,
      ...anyDish,
    },
  ],
  pointsDeductionConfig: { enabled: true, ratio: 100 },
  feeConfigs: [],
  seatedTables: [],
  memberLevels: [],
}

/**
 * Quantities go from 1 to 3, and each tenth line has a discount of its own, so lines differ in
 * more than their price.
 */
const cart = {
  ...emptyCart(),
  cartItems: Array.from({ length: 60 }, (_, i) =>
    dishLine(
      { id: i + 1, name: `菜品${i}`, price: 18.8 + i, category_id: i % 8 },
      { quantity: 1 + (i % 3), discount_rate: i % 10 ? 10 : 9 },
    ),
  ),
  currentMember: { id: 1, name: '王芳', level_id: 2, points: 5000 },
  discountRate: 8.8,
  pointsDeductionEnabled: true,
  selectedCoupon: {
    id: 1,
    coupon_id: 1,
    name: '代金券',
    type: 'cash',
    discount_value: 20,
    condition_amount: 100,
    stackable: 1,
  },
}
/**
 * Vue makes no proxy for a frozen object, so `told` is read raw even through `liveCart`.
 */
const takenBack = { ...cart, told: Object.freeze({ reduction: 60, order: cart }) }
const liveCart = reactive(takenBack)

bench('pricing a 60-line cart with every kind of promotion (goal: under 1 ms)', () => {
  priceCart(cart, rules)
})

bench('the same as an order that was taken back', () => {
  priceCart(takenBack, rules)
})

bench('this through the reactive cart of the cashier page', () => {
  priceCart(liveCart, rules)
})
