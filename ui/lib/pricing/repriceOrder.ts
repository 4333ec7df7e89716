import { toFen, toYuan } from '@/common/money'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { chargeFees, roomFee, sumFees } from '@/ui/lib/orders/fees'
import { isFreeOrder, isOnlineOrder } from '@/ui/lib/orders/openOrder'
import { writeOrderFees } from '@/ui/lib/orders/orderRows'
import { updateRows } from '@/ui/lib/sql'
import { reduceChangedOrder } from './changedOrder'
import { readCharges, type Charges } from './charges'
import {
  buildOrderAmountUpdate,
  isLeft,
  orderDiscountFen,
  sumLines,
  type AmountLine,
  type AmountOrder,
} from './orderAmounts'

interface Repricing {
  /** The order's lines as they are now. */
  stored: AmountLine[]
  /** As the statements before will leave them. */
  lines: AmountLine[]
  /** The reduction that other orders hand over with their dishes. */
  joiningFen?: number
  /** Where it takes over others than it has stored. */
  charges?: Charges
  /** Whether it was given away with all of these lines. */
  isFree?: boolean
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
  { stored, lines, joiningFen = 0, charges, isFree = isFreeOrder(order), ...update }: Repricing,
): Promise<{ dueFen: number; leavingFen: number; statements: GuardedStatement[] }> {
  const { order_no, guest_count } = order
  const left = lines.filter(isLeft)
  const { originalFen, eligibleFen, hasCombo } = sumLines(left)
  const discountRate = order.discount_rate || 1
  const discountFen = orderDiscountFen(eligibleFen, discountRate)
  const wipeZeroFen = toFen(order.wipe_zero_amount)
  const { keptFen, leavingFen, cashierFen } = await reduceChangedOrder(query, order, stored, lines)
  const marketingFen = Math.min(originalFen, Math.max(keptFen + joiningFen, cashierFen))
  const dishesFen = Math.max(0, originalFen - discountFen - wipeZeroFen - marketingFen)

  const { table, fees: rates } = charges ?? (await readCharges(query, order))
  const basis = { subtotal: toYuan(originalFen), peopleCount: guest_count || 1 }
  const fees = hasCombo ? [] : chargeFees(rates, basis)
  const serviceFeeFen = isOnlineOrder(order)
    ? toFen(order.service_fee)
    : toFen(roomFee(table, hasCombo, toYuan(dishesFen)))
  const feesFen = toFen(sumFees(fees))
  return {
    dueFen: isFree ? 0 : dishesFen + serviceFeeFen + feesFen,
    leavingFen,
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
        isFree,
      }),
      ...(charges?.fees ?? []).map(({ fee_config_id, config_amount }) =>
        updateRows(
          'order_additional_fees',
          { config_amount },
          {
            sql: 'order_no = ? AND fee_config_id = ? AND config_amount IS NOT ?',
            params: [order_no, fee_config_id, config_amount],
          },
        ),
      ),
      ...writeOrderFees(order_no, left, fees),
    ],
  }
}
