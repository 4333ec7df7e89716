import { toFen } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { readCartMember } from '@/ui/lib/members/members'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import { isOnlineOrder } from '@/ui/lib/orders/openOrder'
import { toTenths } from '@/ui/lib/orders/orderRows'
import {
  isLeft,
  orderDiscountFen,
  storedReduction,
  sumLines,
  type AmountLine,
  type AmountOrder,
} from './orderAmounts'
import { hasOtherPromotions, keepReduction, reduceDishes, ROUNDING } from './priceCart'
import { beginningOf } from './pricedCart'
import { loadAllActivities } from './pricingRules'

/** A stored line as the cashier's cart holds it. */
const asCartLine = (line: AmountLine) => ({
  ...line,
  id: line.dish_id ?? 0,
  category_id: line.category_id ?? null,
})

/** What the cashier would take off some dishes of this order, were it taken back with them. */
async function readReductions(query: QueryRows, order: AmountOrder) {
  const orderTime = order.order_time ?? null
  const [promotions, currentMember] = await Promise.all([
    loadAllActivities(query, beginningOf({ orderTime })),
    readCartMember(query, order.member_id ?? null),
  ])
  const discountRate = toTenths(order.discount_rate)
  return (cartItems: Parameters<typeof reduceDishes>[0]['cartItems']) =>
    reduceDishes(
      { cartItems, currentMember, discountRate, selectedCoupon: null, orderTime },
      promotions,
    )
}

/** What each line of an open order got for itself; none where the order had other promotions. */
export async function readLineReductions(
  query: QueryRows,
  order: AmountOrder,
  lines: CartLine[],
): Promise<number[]> {
  const [reduce, told] = await Promise.all([
    readReductions(query, order),
    storedReduction(query, order),
  ])
  const had = reduce(lines)
  return hasOtherPromotions(told, had, isOnlineOrder(order)) ? [] : had.lineReductions
}

/** The promotion reduction of an open order whose dishes become others, in fen. */
export async function reduceChangedOrder(
  query: QueryRows,
  order: AmountOrder,
  stored: AmountLine[],
  lines: AmountLine[],
) {
  const [reduceCart, told] = await Promise.all([
    readReductions(query, order),
    storedReduction(query, order),
  ])
  const [had, has] = [stored, lines].map((each) => reduceCart(each.filter(isLeft).map(asCartLine)))
  const isExplained = Math.abs(toFen(told) - toFen(had.discountAmount)) <= ROUNDING
  const { kept, leaving } = keepReduction(
    isExplained ? had.discountAmount : told,
    had,
    has,
    isOnlineOrder(order),
  )
  const discountFen = orderDiscountFen(sumLines(lines).eligibleFen, order.discount_rate)
  return {
    keptFen: Math.max(0, toFen(kept) - discountFen),
    leavingFen: toFen(leaving),
    /** What the cashier would give for the dishes: an open order never gets less. */
    cashierFen: toFen(has.discountAmount) - discountFen,
  }
}
