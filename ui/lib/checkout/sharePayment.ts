import { toFen, toYuan } from '@/common/money'
import { isOpenToPromotions } from '@/ui/lib/marketing/promotionMatches'
import { sumFees } from '@/ui/lib/orders/fees'
import { computeItemsOriginalFen } from '@/ui/lib/pricing/orderAmounts'
import type { Sale } from './sale'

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
 * What each line costs the guest, in yuan. What the order got as a whole goes by price over the
 * lines that promotions may touch; 抹零 and points, which take off the bill, by what all cost then.
 */
export function sharePayment(sale: Sale): number[] {
  const { cartItems: lines, lineReductions, pointsDeduction } = sale
  const chargesFen = toFen(sale.serviceFee) + toFen(sumFees(sale.additionalFees))
  const dishesFen = Math.max(0, toFen(sale.finalAmount) - chargesFen)

  const prices = lines.map((line) => computeItemsOriginalFen([line]))
  const openPrices = prices.map((price, place) => (isOpenToPromotions(lines[place]) ? price : 0))
  const ofBillFen = toFen(sale.wipeZero) + toFen(pointsDeduction?.amount)
  const reducedFen = Math.max(0, sum(prices) - dishesFen - ofBillFen)
  const ownFen = toFen(sum(lineReductions))
  // A reduction never exceeds the dishes, though its promotions may.
  const given = Math.min(1, reducedFen / (ownFen || 1))
  const rate = (reducedFen - ownFen * given) / (sum(openPrices) || 1)
  const costs = prices.map((price, place) =>
    Math.max(0, price - (lineReductions[place] ?? 0) * 100 * given - openPrices[place] * rate),
  )
  return shareOut(dishesFen, costs).map(toYuan)
}
