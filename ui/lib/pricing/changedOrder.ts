import { toFen, toYuan } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { stackReductions } from '@/ui/lib/marketing/stacking'
import { readCartMember } from '@/ui/lib/members/members'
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

/** What the cashier would take off some dishes of this order, were it taken back with them. */
async function readReductions(query: QueryRows, order: AmountOrder) {
  const orderTime = order.order_time ?? null
  const [promotions, currentMember] = await Promise.all([
    loadAllActivities(query, beginningOf({ orderTime })),
    readCartMember(query, order.member_id ?? null),
  ])
  const discountRate = toTenths(order.discount_rate)
  return (lines: AmountLine[]) =>
    reduceDishes(
      {
        cartItems: lines.filter(isLeft).map((line) => ({
          ...line,
          id: line.dish_id ?? 0,
          category_id: line.category_id ?? null,
        })),
        currentMember,
        discountRate,
        selectedCoupon: null,
        orderTime,
      },
      promotions,
    )
}

type Reductions = ReturnType<typeof reduceDishes>

/** In yuan; nothing where the order discount was better. */
const givenToWholeOrder = ({ activityAttribution }: Reductions): number =>
  activityAttribution
    .filter(({ activity_type }) => ['fullreduce', 'memberday'].includes(activity_type))
    .reduce((sum, { discount_amount }) => sum + discount_amount, 0)

/** An order's amounts were rounded one by one, the cashier's reduction once. */
const ROUNDING = 2

/**
 * The promotion reduction of a stored order whose dishes become others, in fen. Reductions of single
 * dishes follow these. What the order earned as a whole, and what today's promotions don't explain,
 * is shared by price, so that who returns one small dish doesn't lose it all.
 */
export async function reduceChangedOrder(
  query: QueryRows,
  order: AmountOrder,
  stored: AmountLine[],
  lines: AmountLine[],
) {
  const reduce = await readReductions(query, order)
  const had = reduce(stored)
  const has = reduce(lines)
  const { originalFen, eligibleFen } = sumLines(lines)
  const discountFen = orderDiscountFen(eligibleFen, order.discount_rate)
  const cashierFen = toFen(has.discountAmount) - discountFen

  const oldFen = toFen(order.original_amount)
  const share = oldFen > 0 ? Math.min(1, originalFen / oldFen) : 0
  const marketingFen = await storedMarketingFen(query, order)
  const unexplainedFen = storedDiscountFen(order) + marketingFen - toFen(had.discountAmount)
  // Sold elsewhere, or before these promotions were made.
  if (isOnlineOrder(order) || unexplainedFen < -ROUNDING) {
    const keptFen = Math.round(marketingFen * share)
    return { keptFen, leavingFen: marketingFen - keptFen, cashierFen }
  }

  const wholeFen = toFen(givenToWholeOrder(had))
  const otherFen = unexplainedFen > ROUNDING ? unexplainedFen : 0
  const keptWholeFen = Math.round(wholeFen * share)
  const keptOtherFen = Math.round(otherFen * share)
  const { stackable = 0 } = has.matchedFullReduce ?? had.matchedFullReduce ?? {}
  const { total } = stackReductions({
    orderDiscount: has.orderDiscountAmount,
    ofDishes: has.timeDiscountAmount + has.secondHalfDiscountAmount,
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
