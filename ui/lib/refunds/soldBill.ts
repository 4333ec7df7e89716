import { sameId, type Id } from '@/common/id'
import { roundQuantity, toFen, toYuan } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { isOpenToPromotions } from '@/ui/lib/marketing/promotionMatches'
import { noPromotions, type Attribution, type Promotions } from '@/ui/lib/marketing/promotions'
import { readRuleRows } from '@/ui/lib/marketing/ruleRows'
import { isOnlineOrder, isUnreturned, type StoredLine } from '@/ui/lib/orders/openOrder'
import type { StoredOrder } from '@/ui/lib/orders/orderList'
import { noteSql } from '@/ui/lib/payments'
import {
  computeItemsOriginalFen,
  computeOrderFeesFen,
  orderDiscountFen,
} from '@/ui/lib/pricing/orderAmounts'
import { asCartLine, readReductions } from '@/ui/lib/pricing/orderReductions'
import type { DishReduction } from '@/ui/lib/pricing/priceCart'
import { readRow, readRows } from '@/ui/lib/read'
import { returnedSql } from '@/ui/lib/reports/revenue'

const sum = (amounts: number[]): number => amounts.reduce((total, amount) => total + amount, 0)

/** In whole fen that add up. */
function shareOut(fen: number, weights: number[]): number[] {
  let [left, weight] = [fen, sum(weights)]
  return weights.map((own) => {
    const share = own > 0 ? Math.min(left, Math.round((left * own) / weight)) : 0
    left -= share
    weight -= own
    return share
  })
}

/**
 * The lines as they were paid. A line keeps its row when a part of it goes back; what left it before
 * the payment was never sold. A refund has the very time of its dishes, whatever the clock did since.
 */
async function readSoldLines(query: QueryRows, order: StoredOrder, lines: StoredLine[]) {
  const returned = await readRows<{ id: Id; quantity: number }>(
    query,
    `SELECT order_item_id AS id, SUM(quantity) AS quantity FROM order_item_refunds
     WHERE order_id = ? AND (refund_time > ? OR refund_time IN (
       SELECT refund_time FROM payment_transactions
       WHERE order_no = ? AND ${noteSql('source')} = 'dish_refund'))
     GROUP BY order_item_id`,
    [order.id, order.pay_time, order.order_no],
  )
  return lines.flatMap((line) => {
    const left = isUnreturned(line) ? line.quantity : 0
    const back = returned.find(({ id }) => sameId(id, line.id))?.quantity ?? 0
    const quantity = roundQuantity(left + back)
    if (line.is_gift || quantity <= 0) return []
    return [{ ...line, quantity, subtotal: null, status: 0, is_returned: 0 }]
  })
}

const dishPromotions: Record<DishReduction['type'], { rules: keyof Promotions; table: string }> = {
  timediscount: { rules: 'timeDiscounts', table: 'time_discounts' },
  secondhalf: { rules: 'secondHalfActivities', table: 'second_half_price' },
}

/** Those that a sale named. Its guest met their conditions, whatever has become of either since. */
async function readNamedPromotions(query: QueryRows, orderNo: string): Promise<Promotions> {
  const named = Object.entries(dishPromotions).map(async ([type, { rules, table }]) => {
    const activities = await readRuleRows(
      query,
      `SELECT *, 0 AS member_only, NULL AS member_levels, NULL AS weekdays FROM ${table}
       WHERE id IN (SELECT activity_id FROM order_activities
                    WHERE order_no = ? AND activity_type = ?)
       ORDER BY discount_rate, id`,
      [orderNo, type],
    )
    return [rules, activities]
  })
  return { ...noPromotions(), ...Object.fromEntries(await Promise.all(named)) }
}

type Given = Pick<Attribution, 'activity_type' | 'activity_id' | 'discount_amount'>

/**
 * What each line got for itself, in fen, of all that was taken off the dishes. A table's payment
 * names no promotions: there they are those of the order's time, if they fit into the reduction.
 */
async function readOwnReductions(
  query: QueryRows,
  order: StoredOrder,
  lines: StoredLine[],
  reducedFen: number,
): Promise<number[]> {
  const named = await readRows<Given>(
    query,
    'SELECT activity_type, activity_id, discount_amount FROM order_activities WHERE order_no = ?',
    [order.order_no],
  )
  const rules = named.length ? await readNamedPromotions(query, order.order_no) : undefined
  const cartItems = lines.map(asCartLine)
  const reduced = (await readReductions(query, order, rules))(cartItems)
  const sumGiven = (shares: Given[]) => toFen(sum(shares.map((share) => share.discount_amount)))
  // Each line was rounded.
  const fits = (fen: number) => fen <= reducedFen + lines.length
  const found = fits(sumGiven(reduced.activityAttribution)) ? reduced.activityAttribution : []
  const given: Given[] = named.length ? named : found

  const ofRate = lines.map((line) =>
    isOpenToPromotions(line)
      ? orderDiscountFen(computeItemsOriginalFen([line]), order.discount_rate)
      : 0,
  )
  const own = fits(sumGiven(given) + sum(ofRate)) ? ofRate : lines.map(() => 0)
  for (const { activity_type, activity_id, discount_amount } of given) {
    const reductions = reduced.dishReductions.filter(
      ({ type, activity, amount }) =>
        amount > 0 && type === activity_type && sameId(activity.id, activity_id),
    )
    const whole = sum(reductions.map(({ amount }) => amount))
    for (const { amount, lines: sharing } of reductions) {
      const fen = (toFen(discount_amount) * amount) / whole
      const worth = sum(sharing.map((part) => part.worth))
      for (const part of sharing) {
        own[cartItems.findIndex((line) => line === part.line)] += (fen * part.worth) / worth
      }
    }
  }
  return own
}

/**
 * A paid order's bill as it was sold, whatever has gone back since: answers what it comes to, in
 * fen, with only some lines left. Each dish costs its price less its own reductions and, by price,
 * its part of what the whole order got.
 */
export async function readSoldBill(query: QueryRows, order: StoredOrder, lines: StoredLine[]) {
  const sold = await readSoldLines(query, order, lines)
  const prices = sold.map((line) => computeItemsOriginalFen([line]))
  const originalFen = sum(prices)
  // The guest of an order from outside pays what head office charged.
  const chargesFen = async (dishesFen: number) =>
    toFen(order.service_fee) +
    (isOnlineOrder(order) ? 0 : await computeOrderFeesFen(query, order, toYuan(dishesFen)))

  const { returned } = (await readRow<{ returned: number }>(
    query,
    `SELECT ${returnedSql()} AS returned FROM orders o WHERE id = ?`,
    [order.id],
  ))!
  const soldFen = toFen(order.final_amount) + toFen(returned)
  const dishesFen = Math.max(0, soldFen - (await chargesFen(originalFen)))
  const reducedFen = originalFen - dishesFen
  const promotedFen =
    reducedFen - toFen(order.wipe_zero_amount) - toFen(order.points_deduction_amount)
  const own = await readOwnReductions(query, order, sold, promotedFen)
  const sharedFen = reducedFen - sum(own)
  const costs = shareOut(
    dishesFen,
    prices.map((price, index) =>
      Math.max(0, price - own[index] - (sharedFen * price) / originalFen),
    ),
  )

  return async function dueFor(left: StoredLine[]): Promise<number> {
    const dishes = sold.map(({ id, quantity }, index) => {
      const kept = left.find((line) => sameId(line.id, id))?.quantity ?? 0
      return costs[index] - Math.round((costs[index] * roundQuantity(quantity - kept)) / quantity)
    })
    return Math.min(soldFen, sum(dishes) + (await chargesFen(computeItemsOriginalFen(left))))
  }
}
