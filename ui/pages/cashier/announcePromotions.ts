import { watch, type Ref } from 'vue'
import { yuanText } from '@/common/money'
import { succeed } from '@/ui/core/actions'
import type { CartPrice } from '@/ui/lib/cart/pricing'

/** Tells the cashier of each promotion as the cart reaches it. */
export function announcePromotions(price: Readonly<Ref<CartPrice>>) {
  const announce = (notice: () => string | false | null | undefined) =>
    watch(notice, (text) => text && succeed(text))
  const announceFirst = (amount: () => number, label: string) =>
    watch(amount, (now, before) => {
      if (now > 0 && !before) succeed(`${label}：-${yuanText(now)}`)
    })

  announce(() => {
    const reduction = price.value.matchedFullReduce
    return reduction && `满减优惠：满${reduction.condition_amount}减${reduction.reduce_amount}`
  })
  announce(() => {
    const activity = price.value.matchedMemberDayActivity
    return activity && `会员日优惠：${activity.name}`
  })
  announceFirst(() => price.value.timeDiscountAmount, '限时折扣优惠')
  announceFirst(() => price.value.secondHalfDiscountAmount, '第二份半价优惠')
}
