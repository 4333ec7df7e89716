import { toFen, toYuan } from '@/common/money'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { readCartMember } from '@/ui/lib/members/members'
import { chargeFees, roomFee, sumFees } from '@/ui/lib/orders/fees'
import { isOnlineOrder } from '@/ui/lib/orders/openOrder'
import { toTenths, writeOrderFees } from '@/ui/lib/orders/orderRows'
import { updateRows } from '@/ui/lib/sql'
import { readCharges, type Charges } from './charges'
import {
  buildOrderAmountUpdate,
  isLeft,
  orderDiscountFen,
  sumLines,
  type AmountLine,
  type AmountOrder,
} from './orderAmounts'
import { reduceDishes } from './priceCart'
import { beginningOf } from './pricedCart'
import { loadAllActivities } from './pricingRules'

/** What the cashier would take off these dishes, were the order taken back. */
async function cashierReductionFen(query: QueryRows, order: AmountOrder, lines: AmountLine[]) {
  const orderTime = order.order_time ?? null
  const [promotions, currentMember] = await Promise.all([
    loadAllActivities(query, beginningOf({ orderTime })),
    readCartMember(query, order.member_id ?? null),
  ])
  const { discountAmount } = reduceDishes(
    {
      cartItems: lines.map((line) => ({
        ...line,
        id: line.dish_id ?? 0,
        category_id: line.category_id ?? null,
      })),
      currentMember,
      discountRate: toTenths(order.discount_rate),
      selectedCoupon: null,
      orderTime,
    },
    promotions,
  )
  return toFen(discountAmount)
}

interface Repricing {
  /** As the statements before will leave them. */
  lines: AmountLine[]
  /** What the order keeps of its promotions; it gets more where the cashier would give more. */
  marketingFen: number
  /** Where it takes over others than it has stored. */
  charges?: Charges
  now: string
  errorMessage: string
}

/**
 * Follows every change of an open order's lines, and tells what it costs then. The fees are stored
 * with the amount that holds them: at other rates, the next change would take the difference for a
 * promotion.
 */
export async function repriceOrder(
  query: QueryRows,
  order: AmountOrder,
  { lines, marketingFen: kept, charges, ...update }: Repricing,
): Promise<{ dueFen: number; statements: GuardedStatement[] }> {
  const { order_no, guest_count } = order
  const left = lines.filter(isLeft)
  const { originalFen, eligibleFen, hasCombo } = sumLines(left)
  const discountRate = order.discount_rate || 1
  const discountFen = orderDiscountFen(eligibleFen, discountRate)
  const wipeZeroFen = toFen(order.wipe_zero_amount)
  const marketingFen = Math.min(
    originalFen,
    Math.max(kept, (await cashierReductionFen(query, order, left)) - discountFen),
  )
  const dishesFen = Math.max(0, originalFen - discountFen - wipeZeroFen - marketingFen)

  const { table, fees: rates } = charges ?? (await readCharges(query, order))
  const basis = { subtotal: toYuan(originalFen), peopleCount: guest_count || 1 }
  const fees = hasCombo ? [] : chargeFees(rates, basis)
  const feesFen = toFen(sumFees(fees))
  const serviceFeeFen = isOnlineOrder(order)
    ? toFen(order.service_fee)
    : toFen(roomFee(table, hasCombo, toYuan(dishesFen)))
  return {
    dueFen: dishesFen + serviceFeeFen + feesFen,
    statements: [
      buildOrderAmountUpdate({
        ...update,
        orderNo: order_no,
        updatedAt: order.updated_at,
        originalFromDb: true,
        discountRate,
        wipeZeroFen,
        marketingFen,
        serviceFeeFen,
        feesFen,
      }),
      ...(charges?.fees ?? []).map(({ fee_config_id, config_amount }) =>
        updateRows(
          'order_additional_fees',
          { config_amount },
          { sql: 'order_no = ? AND fee_config_id = ?', params: [order_no, fee_config_id] },
        ),
      ),
      ...writeOrderFees(order_no, left, fees),
    ],
  }
}
