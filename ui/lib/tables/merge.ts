/*
 * Builds the statements that move the dishes of the source tables' orders into the target order
 * and close the emptied ones. The lines and charges of each are read first and repriced together
 * as one bill. The sums due before and after are returned beside the statements.
 */
import type { QueryRows } from '@/common/sql'
import type { CartTable } from '@/ui/lib/orders/cartTable'
import { isFreeOrder, isPlaced, type OpenOrder } from '@/ui/lib/orders/openOrder'
import { takeOver } from '@/ui/lib/pricing/charges'
import { repriceOrder } from '@/ui/lib/pricing/repriceOrder'
import { readToJoin } from './freeOrder'
import { closeEmptiedOrder, countAsPlaced, mustBeAsRead, sumDue } from './tableOrders'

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
  // The target's other orders stay as they are; they are only checked for changes.
  const orders = [target, ...sources]
  // The bill stays free only if every order on it is free; otherwise the dishes of the free ones
  // become gifts.
  const joined = await Promise.all(
    orders.map((order) => readToJoin(query, order, orders.every(isFreeOrder))),
  )
  const [into, ...ended] = joined
  const { dueFen, statements } = await repriceOrder(query, into.order, {
    stored: into.lines,
    lines: joined.flatMap(({ lines }) => lines),
    charges: ended.reduce((own, { charges }) => takeOver(own, charges, table), into.charges),
    now,
    errorMessage: '目标订单状态已变化（可能已结账），并台失败',
  })
  // The gift updates find lines by order number, so they must run before the lines move.
  // Afterwards a free source's update would find nothing, and a free target's would also give away
  // the dishes that came from paying orders.
  return {
    dueBefore: sumDue(orders),
    dueAfter: dueFen,
    statements: [
      mustBeAsRead([...sources, ...others, target]),
      ...(orders.some(isPlaced) ? countAsPlaced(target.order_no, orders) : []),
      ...joined.flatMap((each) => each.statements),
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
    ],
  }
}
