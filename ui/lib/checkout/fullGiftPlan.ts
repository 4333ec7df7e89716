/*
 * Decides what a full-gift activity gives with a sale, without reading or writing the database
 * itself. `planFullGift` takes a coupon template that was read before and returns the gift to
 * book, a text for the order's remark, a notice for the cashier and whether the activity must stay
 * unnamed. Most outcomes go through the inner `plan`, which derives that last flag from the other
 * parts. A gift planned here becomes statements in `buildFullGiftSqls`.
 */
import { readRecord } from '@/common/json'
import type { FullGiftActivity } from '@/ui/lib/marketing/promotions'
import { expiryAfter, type CouponTemplate } from '@/ui/lib/members/coupons'
import type { FullGift } from './sale'

interface FullGiftPlan {
  gift: FullGift | null
  /** Joins the order's remark. */
  remark: string
  notice: { type: 'success' | 'warning'; text: string } | null
  /** The guest gets nothing, and neither receipt nor statistics may name it. */
  isWithheld: boolean
}

/**
 * Which field counts depends on `gift_type`. All are optional and numbers may come as text, so
 * each case checks or converts its own.
 */
interface GiftValue {
  coupon_id?: string | number
  points?: number | string
  gift_name?: string
}

export const giftValue = (activity: FullGiftActivity): GiftValue => readRecord(activity.gift_value)

/** What a full-gift activity gives with this sale, and what the cashier is told of it. */
export function planFullGift(
  activity: FullGiftActivity,
  hasMember: boolean,
  template: CouponTemplate | null,
  now = new Date(),
): FullGiftPlan {
  const { name } = activity
  const value = giftValue(activity)
  // A quantity of 0 counts as one, like an absent one.
  const quantity = activity.gift_quantity || 1
  // Withheld means neither a gift to book nor a remark. An item handed out by hand has no `gift`
  // but does have a remark, so its activity is still named.
  const plan = (
    type: 'success' | 'warning',
    text: string,
    gift: Omit<FullGift, 'name'> | null = null,
    remark = '',
  ): FullGiftPlan => ({
    gift: gift && { name, ...gift },
    remark,
    notice: { type, text: `满赠活动「${name}」${text}` },
    isWithheld: !gift && !remark,
  })

  switch (activity.gift_type) {
    case 'coupon': {
      if (!hasMember || !value.coupon_id) {
        return plan('warning', '赠券需关联会员才能发放，本单未发券')
      }
      // This also turns away a null template, which the lines below rely on when they read its
      // name and `valid_days`; 0 or absent days become 30.
      if (template?.status !== 1) {
        return plan('warning', '的赠券模板已停用或不存在，本单未发券，请人工处理')
      }
      const coupon = { template, quantity, expireAt: expiryAfter(template.valid_days || 30, now) }
      return plan('success', `：已发券「${template.name}」×${quantity}`, { coupon })
    }
    case 'points': {
      // Fractions are cut off and unreadable text becomes 0: '12.9' gives 12, 'abc' gives 0.
      // Negative values pass this line and are stopped by the next.
      const points = Math.trunc(Number(value.points ?? 0)) || 0
      if (points <= 0) return { gift: null, remark: '', notice: null, isWithheld: true }
      return hasMember
        ? plan('success', `：已赠送积分 +${points}`, { points })
        : plan('warning', '赠积分需关联会员才能入账，本单未赠送')
    }
    case 'gift': {
      const item = { name: value.gift_name || '礼品', quantity }
      const text = `满赠礼品：${item.name}×${quantity}`
      return hasMember
        ? plan(
            'success',
            `：礼品「${item.name}」×${quantity} 已登记到会员名下，请在会员礼品中核销发放`,
            { item },
            `${text}（已登记会员礼品，待核销发放）`,
          )
        : plan(
            'warning',
            `：请手动发放礼品「${item.name}」×${quantity}（散单未关联会员，未登记）`,
            null,
            `${text}（需手动发放）`,
          )
    }
    // An unknown gift type books nothing and tells the cashier nothing, yet the activity isn't
    // withheld, so its name may still appear.
    default:
      return { gift: null, remark: '', notice: null, isWithheld: false }
  }
}
