import type { GuardedStatement, QueryRows } from '@/common/sql'
import { givenAway } from '@/ui/lib/orders/cartLine'
import { isFreeOrder, readOrderLines, type StoredLine } from '@/ui/lib/orders/openOrder'
import { ofFurtherOrder, readCharges, type Charges } from '@/ui/lib/pricing/charges'
import type { AmountOrder } from '@/ui/lib/pricing/orderAmounts'
import { isUnreturnedSql, updateRows } from '@/ui/lib/sql'

interface JoinedOrder<Order> {
  order: Order
  lines: StoredLine[]
  charges: Charges
  /** Before others change the lines. */
  statements: GuardedStatement[]
}

/**
 * An order as it shares its bill with other dishes. Where these are paid for, those of a free order
 * become gifts, and its guests are spared the fixed fees that they were given too.
 */
export async function readToJoin<Order extends AmountOrder>(
  query: QueryRows,
  order: Order,
  staysFree = false,
): Promise<JoinedOrder<Order>> {
  const [lines, charges] = await Promise.all([
    readOrderLines(query, order.order_no),
    readCharges(query, order),
  ])
  if (staysFree || !isFreeOrder(order)) return { order, lines, charges, statements: [] }
  return {
    order: { ...order, pay_method: null, discount_amount: 0, final_amount: 0, original_amount: 0 },
    lines: lines.map((line) => ({ ...line, ...givenAway })),
    charges: ofFurtherOrder(charges),
    statements: [
      updateRows('order_items', givenAway, {
        sql: `order_no = ? AND ${isUnreturnedSql}
                AND (COALESCE(is_gift, 0) = 0 OR full_gift_activity_id IS NOT NULL)`,
        params: [order.order_no],
      }),
    ],
  }
}
