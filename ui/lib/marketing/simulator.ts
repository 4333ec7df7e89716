/*
 * Works out what an order would cost under a member's rate, full reductions and a coupon, and
 * words which of them gave way. Each reduction is first valued against the whole order amount;
 * `stackReductions` then settles which count, and its flags drive both the total and the verdicts.
 */
import type { CouponFace } from '@/ui/lib/members/coupons'
import { chainFullReductions, couponValue, offTenths } from './promotionMatches'
import type { FullReduceActivity } from './promotions'
import { stackReductions } from './stacking'

export interface SimulatedOrder {
  orderAmount: number | null
  memberLevel?: { discount: number | null }
  coupon?: Pick<CouponFace, 'type' | 'discount_value' | 'stackable'>
  /** In any order, and also those that are off. */
  fullReduceActivities?: (FullReduceActivity & { status: number })[]
}

/**
 * Runs the chain twice, the second time with the dish limits lifted; a hit that is new in the
 * second run was skipped for its dishes. Hits are compared by id, so ids must be unique.
 */
function reductionsOf(activities: FullReduceActivity[], eligibleAmount: number) {
  const noDishes = { eligibleAmount, openLines: [] }
  const hits = chainFullReductions(activities, noDishes)
  const withoutLimits = activities.map((activity) => ({ ...activity, dish_ids: null }))
  const skippedDishLimited = chainFullReductions(withoutLimits, noDishes).some(
    ({ id }) => !hits.some((hit) => hit.id === id),
  )
  return { hits, skippedDishLimited }
}

const byThreshold = (a: FullReduceActivity, b: FullReduceActivity) =>
  Number(b.condition_amount) - Number(a.condition_amount)

/** A simple model of the cashier's pricing: the whole amount counts, and it has no dishes. */
export function simulateDiscountStack(order: SimulatedOrder) {
  const { coupon, fullReduceActivities = [] } = order
  const eligible = Math.max(0, Number(order.orderAmount) || 0)
  const rate = Number(order.memberLevel?.discount)
  // The rate is the share still paid: 0.9 on 200 takes 20 off. A missing rate, 0, or 1 and above
  // gives no discount.
  const orderDiscount = rate > 0 && rate < 1 ? offTenths(eligible, rate * 10) : 0
  const running = fullReduceActivities.filter(({ status }) => status === 1).toSorted(byThreshold)
  const { hits, skippedDishLimited } = reductionsOf(running, eligible)
  const couponDiscount = (coupon && couponValue(coupon, eligible)) || 0
  const stacked = stackReductions({
    orderDiscount,
    fullReductions: hits,
    coupon,
    couponValue: couponDiscount,
  })
  const totalDiscount = Math.min(eligible, stacked.total)

  const verdicts: string[] = []
  const { couponLoses, fullReductionLoses, promotionsLose, orderDiscountLoses } = stacked
  const winner = couponLoses ? '满减' : fullReductionLoses ? '优惠券' : '营销优惠'
  if (couponLoses || fullReductionLoses) {
    verdicts.push(`满减 × 券：非双方可叠加，取高者——${winner}生效`)
  }
  // An order discount is exclusive only if neither side may stack; with both present one has then
  // already lost, and this names the one left.
  const rival = coupon && !couponLoses ? '券' : '满减'
  if (promotionsLose) {
    verdicts.push(`整单折扣 × ${rival}：${rival}不可叠加且不高于整单折扣，${rival}落败`)
  } else if (orderDiscountLoses) {
    verdicts.push(`整单折扣 × ${rival}：${rival}不可叠加但高于整单折扣，整单折扣落败`)
  } else if (coupon && orderDiscount > 0) {
    // The loser may be what lets the order discount stay: a stackable reduction of 10 loses to a
    // plain coupon of 30, yet 20 and 30 both come off 200.
    const stacking = coupon.stackable === 1 ? '券' : '满减'
    verdicts.push(`${stacking}可叠加：整单折扣与${winner}全部生效`)
  }
  if (skippedDishLimited) verdicts.push('有限定菜品的满减活动未计入（模拟器无菜品明细）')

  return {
    eligible,
    orderDiscount,
    matchedReduceList: hits,
    fullReduceDiscount: stacked.fullReduction,
    couponDiscount,
    verdicts,
    totalDiscount,
    finalAmount: eligible - totalDiscount,
    skippedDishLimited,
  }
}
