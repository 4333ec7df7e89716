import type { CouponFace } from '@/ui/lib/members/coupons'
import { atLeast, chainFullReductions, couponValue, offTenths } from './promotionMatches'
import type { FullReduceActivity } from './promotions'

export interface SimulatedOrder {
  orderAmount: number | null
  memberLevel?: { discount: number | null }
  coupon?: Pick<CouponFace, 'type' | 'discount_value' | 'stackable'>
  /** Those that run now, highest threshold first. */
  fullReduceActivities: FullReduceActivity[]
}

function reductionsOf(activities: FullReduceActivity[], eligibleAmount: number) {
  const noDishes = { eligibleAmount, openLines: [] }
  const hits = chainFullReductions(activities, noDishes)
  const withoutLimits = activities.map((activity) => ({ ...activity, dish_ids: null }))
  const skippedDishLimited = chainFullReductions(withoutLimits, noDishes).some(
    ({ id }) => !hits.some((hit) => hit.id === id),
  )
  return { hits, skippedDishLimited }
}

/** A simple model of the cashier's pricing: the whole amount counts, and it has no dishes. */
export function simulateDiscountStack(order: SimulatedOrder) {
  const { coupon } = order
  const eligible = Math.max(0, Number(order.orderAmount) || 0)
  const rate = Number(order.memberLevel?.discount)
  const orderDiscount = rate > 0 && rate < 1 ? offTenths(eligible, rate * 10) : 0
  const { hits, skippedDishLimited } = reductionsOf(order.fullReduceActivities, eligible)
  const fullReduceDiscount = hits.reduce((sum, hit) => sum + Number(hit.reduce_amount), 0)
  const couponDiscount = coupon ? couponValue(coupon, eligible) : 0
  const couponStacks = coupon?.stackable === 1
  const verdicts: string[] = []

  let marketing = fullReduceDiscount + couponDiscount
  if (coupon && hits.length && !(couponStacks && hits[0].stackable === 1)) {
    marketing = Math.max(fullReduceDiscount, couponDiscount)
    const rule = '满减 × 券：非双方可叠加，取高者——'
    if (!atLeast(couponDiscount, fullReduceDiscount)) verdicts.push(`${rule}满减生效`)
    if (!atLeast(fullReduceDiscount, couponDiscount)) verdicts.push(`${rule}优惠券生效`)
  }

  if (coupon && orderDiscount > 0) {
    if (couponStacks) verdicts.push('券可叠加：整单折扣与营销优惠全部生效')
    else if (atLeast(orderDiscount, couponDiscount)) {
      verdicts.push('整单折扣 × 券：券不可叠加且不高于整单折扣，券落败')
    } else verdicts.push('整单折扣 × 券：券不可叠加但高于整单折扣，整单折扣落败')
  }
  if (skippedDishLimited) verdicts.push('有限定菜品的满减活动未计入（模拟器无菜品明细）')

  const totalDiscount = couponStacks
    ? orderDiscount + marketing
    : Math.max(orderDiscount, marketing)
  return {
    eligible,
    orderDiscount,
    matchedReduceList: hits,
    fullReduceDiscount,
    couponDiscount,
    verdicts,
    totalDiscount,
    finalAmount: Math.max(0, eligible - totalDiscount),
    skippedDishLimited,
  }
}
