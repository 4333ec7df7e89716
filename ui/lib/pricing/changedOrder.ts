import { toFen, toYuan } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { stackReductions } from '@/ui/lib/marketing/stacking'
import { isOnlineOrder } from '@/ui/lib/orders/openOrder'
import {
  isLeft,
  orderDiscountFen,
  storedDiscountFen,
  storedMarketingFen,
  sumLines,
  type AmountLine,
  type AmountOrder,
} from './orderAmounts'
import { asCartLine, readReductions } from './orderReductions'

/** An order's amounts were rounded one by one, the cashier's reduction once. */
const ROUNDING = 2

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
  // Sold elsewhere, or before these promotions were made.
  if (isOnlineOrder(order) || unexplainedFen < -ROUNDING) {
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
