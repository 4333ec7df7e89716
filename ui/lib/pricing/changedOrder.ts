import { toFen, toYuan } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { stackReductions } from '@/ui/lib/marketing/stacking'
import { readCartMember } from '@/ui/lib/members/members'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import { isOnlineOrder } from '@/ui/lib/orders/openOrder'
import { toTenths } from '@/ui/lib/orders/orderRows'
import {
  isLeft,
  orderDiscountFen,
  storedDiscountFen,
  storedMarketingFen,
  sumLines,
  type AmountLine,
  type AmountOrder,
} from './orderAmounts'
import { reduceDishes } from './priceCart'
import { beginningOf } from './pricedCart'
import { loadAllActivities } from './pricingRules'

/** An order's amounts were rounded one by one, the cashier's reduction once. */
const ROUNDING = 2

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

/** Whether an order was sold elsewhere, or before these promotions were made. */
const hasOtherPromotions = (order: AmountOrder, unexplainedFen: number): boolean =>
  isOnlineOrder(order) || unexplainedFen < -ROUNDING

/** What each line of an open order got for itself; none where the order had other promotions. */
export async function readLineReductions(
  query: QueryRows,
  order: AmountOrder,
  lines: CartLine[],
): Promise<number[]> {
  const [reduce, marketingFen] = await Promise.all([
    readReductions(query, order),
    storedMarketingFen(query, order),
  ])
  const { discountAmount, lineReductions } = reduce(lines)
  const unexplainedFen = storedDiscountFen(order) + marketingFen - toFen(discountAmount)
  return hasOtherPromotions(order, unexplainedFen) ? [] : lineReductions
}

/**
 * The promotion reduction of an open order whose dishes become others, in fen. Reductions of single
 * dishes follow these. What the order earned as a whole, and what today's promotions don't explain,
 * is shared by price, so that who returns one small dish doesn't lose it all.
 */
export async function reduceChangedOrder(
  query: QueryRows,
  order: AmountOrder,
  stored: AmountLine[],
  lines: AmountLine[],
) {
  const reduceCart = await readReductions(query, order)
  const reduce = (lines: AmountLine[]) => reduceCart(lines.filter(isLeft).map(asCartLine))
  const had = reduce(stored)
  const has = reduce(lines)
  const { originalFen, eligibleFen } = sumLines(lines)
  const discountFen = orderDiscountFen(eligibleFen, order.discount_rate)
  const cashierFen = toFen(has.discountAmount) - discountFen

  const oldFen = toFen(order.original_amount)
  const share = oldFen > 0 ? Math.min(1, originalFen / oldFen) : 0
  const marketingFen = await storedMarketingFen(query, order)
  const unexplainedFen = storedDiscountFen(order) + marketingFen - toFen(had.discountAmount)
  if (hasOtherPromotions(order, unexplainedFen)) {
    const keptFen = Math.round(marketingFen * share)
    return { keptFen, leavingFen: marketingFen - keptFen, cashierFen }
  }

  const wholeFen = toFen(had.ofWholeOrder)
  const otherFen = unexplainedFen > ROUNDING ? unexplainedFen : 0
  const keptWholeFen = Math.round(wholeFen * share)
  const keptOtherFen = Math.round(otherFen * share)
  const { stackable = 0 } = has.matchedFullReduce ?? had.matchedFullReduce ?? {}
  const { total } = stackReductions({
    orderDiscount: has.orderDiscountAmount,
    ofDishes: has.ofDishes,
    fullReductions: [{ reduce_amount: toYuan(keptWholeFen), stackable }],
    couponValue: 0,
  })
  return {
    keptFen: Math.max(0, toFen(total) - discountFen) + keptOtherFen,
    /** What goes along with the dishes that leave. */
    leavingFen: wholeFen - keptWholeFen + otherFen - keptOtherFen,
    /** What the cashier would give for the dishes: an open order never gets less. */
    cashierFen,
  }
}
