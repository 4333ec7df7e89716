import { atLeast } from './promotionMatches'
import type { FullReduceActivity, MemberCoupon } from './promotions'

type Stackable = { stackable?: number | null }

export const areStackable = (reduction: Stackable, coupon: Stackable): boolean =>
  reduction.stackable === 1 && coupon.stackable === 1

interface Reductions {
  orderDiscount: number
  /** What single dishes and the member day bring, which shuts nothing out. */
  ofDishes?: number
  fullReductions: Pick<FullReduceActivity, 'reduce_amount' | 'stackable'>[]
  coupon?: Pick<MemberCoupon, 'stackable'> | null
  couponValue: number
}

/**
 * What the reductions of an order come to, and which of them lose. Full reductions and a coupon
 * stack if both may, then the order discount and the promotions if one of the two may.
 */
export function stackReductions({
  orderDiscount,
  ofDishes = 0,
  fullReductions,
  coupon,
  couponValue,
}: Reductions) {
  const [first] = fullReductions
  const fullReduction = fullReductions.reduce(
    (sum, activity) => sum + Number(activity.reduce_amount),
    0,
  )
  const areRivals = !!first && !!coupon && !areStackable(first, coupon)
  const couponLoses = areRivals && atLeast(fullReduction, couponValue)
  const fullReductionLoses = areRivals && !couponLoses
  const promotions =
    ofDishes + (fullReductionLoses ? 0 : fullReduction) + (couponLoses ? 0 : couponValue)

  // The loser of reduction against coupon still decides whether the order discount stacks.
  const mayStack = first?.stackable === 1 || coupon?.stackable === 1
  const isExclusive = orderDiscount > 0 && promotions > 0 && !mayStack
  const promotionsLose = isExclusive && atLeast(orderDiscount, promotions)
  const orderDiscountLoses = isExclusive && !promotionsLose
  return {
    fullReduction,
    promotions,
    total: (orderDiscountLoses ? 0 : orderDiscount) + (promotionsLose ? 0 : promotions),
    couponLoses,
    fullReductionLoses,
    promotionsLose,
    orderDiscountLoses,
  }
}

export type StackedReductions = ReturnType<typeof stackReductions>
