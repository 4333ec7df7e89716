import type { GuardedStatement, QueryRows } from '@/common/sql'
import type { OpenOrder } from '@/ui/lib/orders/openOrder'
import { computeGrownMarketingFen, queryOrderAmountsFen } from '@/ui/lib/pricing/orderAmounts'
import { closeEmptiedOrder, repriceOrder } from './tableOrders'

/** The target's guests, member, rate and fees hold for all; those of the sources end with them. */
export async function buildMergeStatements(
  query: QueryRows,
  target: OpenOrder,
  sources: OpenOrder[],
  now: string,
): Promise<GuardedStatement[]> {
  const orderNos = [target, ...sources].map((order) => order.order_no)
  return [
    ...sources.flatMap(({ order_no }) => [
      {
        sql: 'UPDATE order_items SET order_no = ?, order_id = ? WHERE order_no = ?',
        params: [target.order_no, target.id, order_no],
      },
      ...closeEmptiedOrder(
        order_no,
        'merged',
        now,
        `源订单 ${order_no} 状态已变化（可能已结账），并台失败`,
      ),
    ]),
    ...(await repriceOrder(query, target, {
      sums: await queryOrderAmountsFen(query, orderNos),
      marketingFen: await computeGrownMarketingFen(query, target, { orderNos }),
      now,
      errorMessage: '目标订单状态已变化（可能已结账），并台失败',
    })),
  ]
}
