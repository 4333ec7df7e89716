import { watch, type Ref } from 'vue'
import { yuanText } from '@/common/money'
import { succeed } from '@/ui/core/actions'
import type { CartPrice } from '@/ui/lib/pricing/priceCart'

type Notice = () => string | false | null | undefined

/**
 * Tells the cashier of each promotion as the cart reaches it. The first dish may only reach one of
 * the last order, until the promotions are read again: `settled` waits for that.
 */
export function announcePromotions(
  price: Readonly<Ref<CartPrice>>,
  settled: () => Promise<unknown>,
) {
  async function tell(notice: Notice) {
    await settled().catch(() => {})
    const text = notice()
    if (text) succeed(text)
  }
  const announce = (notice: Notice) =>
    watch(notice, (text) => text && tell(() => notice() === text && text))
  const announceFirst = (amount: () => number, label: string) =>
    watch(amount, (now, before) => {
      if (now > 0 && !before) void tell(() => amount() > 0 && `${label}：-${yuanText(amount())}`)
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
