/*
 * Splits the discount of a sale among the promotions behind it. Entries are first collected at
 * their nominal amounts, leaving out or zeroing what lost to another promotion under the stacking
 * result, and then fitTo changes them in place so that they match the discount really given. It
 * has to run last, once every entry is in the list.
 */
import type { Id } from '@/common/id'
import { roundTo } from '@/common/money'
import { atLeast, getFullGiftDescription } from './promotionMatches'
import type { Attribution, FullGiftActivity, FullReduceActivity, MemberCoupon } from './promotions'
import type { StackedReductions } from './stacking'

interface Named {
  id: Id
  name: string
}

/** What one promotion takes off single dishes. */
export interface DishShare {
  kind: Attribution['activity_type']
  activity: Named
  amount: number
}

interface AppliedPromotions {
  dishShares: DishShare[]
  fullReductions: FullReduceActivity[]
  coupon: MemberCoupon | null
  couponValue: number
  fullGift: FullGiftActivity | null
  stacked: StackedReductions
  discountAmount: number
}

const entry = (
  activity_type: Attribution['activity_type'],
  activity: Named,
  discount_amount: number,
): Attribution => ({
  activity_type,
  activity_id: activity.id,
  activity_name: activity.name,
  discount_amount,
})

/**
 * Cuts the shares down to the discount that was given. In fen they still add up to it: the rounding
 * rest goes to the largest.
 */
function fitTo(discount: number, shares: Attribution[]) {
  const sum = () => shares.reduce((total, share) => total + share.discount_amount, 0)
  const total = sum()
  // With nothing to share out there is no scale, and the division below would be by zero.
  if (total <= 0) return
  // Shares are only ever scaled down. Three of 5 against a discount of 10 get 2/3 each: 3.33 three
  // times is 9.99, so one of them is raised to 3.34.
  const scale = atLeast(discount, total) ? 1 : discount / total
  const given = roundTo(Math.min(discount, total))
  for (const share of shares) share.discount_amount = roundTo(share.discount_amount * scale)
  // On a tie the earliest share wins.
  const largest = shares.reduce((a, b) => (b.discount_amount > a.discount_amount ? b : a))
  largest.discount_amount = roundTo(largest.discount_amount + given - sum())
}

/** Says which promotion gave which part of the discount, as the sale stores it. */
export function attributeDiscount(applied: AppliedPromotions): Attribution[] {
  const { coupon, couponValue, fullGift, stacked } = applied
  const couponEntry = (amount: number, detail?: string): Attribution => ({
    activity_type: 'coupon',
    activity_id: coupon?.coupon_id ?? null,
    activity_name: coupon?.name || '优惠券',
    discount_amount: amount,
    ...(detail && { detail }),
  })

  const shares: Attribution[] = []
  if (stacked.promotionsLose) {
    // The coupon keeps an entry of 0 because it has been used up although it gave nothing.
    if (coupon) shares.push(couponEntry(0, '与整单折扣互斥未生效（券已核销）'))
  } else {
    for (const { kind, activity, amount } of applied.dishShares) {
      // A member day that took nothing off is left out; other kinds stay with 0.
      if (amount > 0 || kind !== 'memberday') shares.push(entry(kind, activity, amount))
    }
    for (const activity of stacked.fullReductionLoses ? [] : applied.fullReductions) {
      shares.push(entry('fullreduce', activity, Number(activity.reduce_amount)))
    }
    if (coupon) {
      shares.push(
        stacked.couponLoses
          ? couponEntry(0, '与满减互斥未生效（券已核销）')
          : couponEntry(couponValue),
      )
    }
  }
  if (fullGift) {
    shares.push({
      ...entry('fullgift', fullGift, 0),
      detail: `赠品：${getFullGiftDescription(fullGift)}`,
    })
  }
  fitTo(applied.discountAmount, shares)
  return shares
}
