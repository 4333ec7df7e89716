import type { QueryRows } from '@/common/sql'
import type { Promotions } from '@/ui/lib/marketing/promotions'
import { readCartMember } from '@/ui/lib/members/members'
import { toTenths } from '@/ui/lib/orders/orderRows'
import type { AmountLine, AmountOrder } from './orderAmounts'
import { reduceDishes } from './priceCart'
import { beginningOf } from './pricedCart'
import { loadAllActivities } from './pricingRules'

/** A stored line as the cashier's cart holds it. */
export const asCartLine = (line: AmountLine) => ({
  ...line,
  id: line.dish_id ?? 0,
  category_id: line.category_id ?? null,
})

/** What the cashier would take off some dishes of this order, were it taken back with them. */
export async function readReductions(query: QueryRows, order: AmountOrder, rules?: Promotions) {
  const orderTime = order.order_time ?? null
  const [promotions, currentMember] = await Promise.all([
    rules ?? loadAllActivities(query, beginningOf({ orderTime })),
    readCartMember(query, order.member_id ?? null),
  ])
  const discountRate = toTenths(order.discount_rate)
  return (cartItems: ReturnType<typeof asCartLine>[]) =>
    reduceDishes(
      { cartItems, currentMember, discountRate, selectedCoupon: null, orderTime },
      promotions,
    )
}
