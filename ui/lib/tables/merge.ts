import type { QueryRows } from '@/common/sql'
import type { CartTable } from '@/ui/lib/orders/cartTable'
import { notePlaced } from '@/ui/lib/orders/kitchenRecord'
import { isFreeOrder, isPlaced, readOrderLines, type OpenOrder } from '@/ui/lib/orders/openOrder'
import { readCharges, takeOver } from '@/ui/lib/pricing/charges'
import { repriceOrder } from '@/ui/lib/pricing/repriceOrder'
import { closeEmptiedOrder, mustBeAsRead, sumDue } from './tableOrders'

/**
 * Into the newest of the target's orders, whose guests, member, rate and fees hold for all; those of
 * the sources end with them.
 */
export async function buildMergeStatements(
  query: QueryRows,
  [target, ...others]: OpenOrder[],
  table: CartTable,
  sources: OpenOrder[],
  now: string,
) {
  const orders = [target, ...sources]
  const lines = await Promise.all(orders.map(({ order_no }) => readOrderLines(query, order_no)))
  const [own, ...ended] = await Promise.all(orders.map((order) => readCharges(query, order)))
  const { dueFen, statements } = await repriceOrder(query, target, {
    stored: lines[0],
    lines: lines.flat(),
    charges: ended.reduce((charges, source) => takeOver(charges, source, table), own),
    isFree: orders.every(isFreeOrder),
    now,
    errorMessage: '目标订单状态已变化（可能已结账），并台失败',
  })
  return {
    dueBefore: sumDue(orders),
    dueAfter: dueFen,
    statements: [
      mustBeAsRead([...sources, ...others, target]),
      ...sources.flatMap((source) => [
        {
          sql: 'UPDATE order_items SET order_no = ?, order_id = ? WHERE order_no = ?',
          params: [target.order_no, target.id, source.order_no],
        },
        ...closeEmptiedOrder(
          source,
          'merged',
          now,
          `源订单 ${source.order_no} 状态已变化（可能已结账），并台失败`,
        ),
      ]),
      ...statements,
      ...(sources.some(isPlaced) ? [notePlaced(target.order_no)] : []),
    ],
  }
}
