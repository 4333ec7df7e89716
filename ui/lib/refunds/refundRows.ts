import { toFen } from '@/common/money'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import type { Signature } from '@/ui/lib/menu/stock'
import type { StoredOrder } from '@/ui/lib/orders/orderList'
import { insertPayment } from '@/ui/lib/payments'
import { isOnlinePayMethod } from '@/ui/lib/payMethods'
import { readRow } from '@/ui/lib/read'
import type { SqlExpression, SqlRow } from '@/ui/lib/sql'

/** The order as it was read, and who gives its money back when. */
export interface Reversal {
  order: StoredOrder
  by: Signature
}

export const isPaidOnline = ({ pay_method }: StoredOrder): boolean => isOnlinePayMethod(pay_method)

const amounts = ['original_amount', 'final_amount', 'refunded_amount'] as const

/** The condition on `orders` that no refund, returned dish or checkout has come between. */
export const unchangedOrder = (order: StoredOrder): SqlExpression => ({
  sql: `id = ? AND status = ?
        AND ${amounts.map((column) => `ROUND(COALESCE(${column}, 0) * 100) = ?`).join(' AND ')}`,
  params: [order.id, order.status, ...amounts.map((column) => toFen(order[column]))],
})

/** Whether the order's amounts have changed since they were read, at this very reversal's time. */
export async function isReversed(query: QueryRows, { order, by }: Reversal): Promise<boolean> {
  const { sql, params = [] } = unchangedOrder(order)
  const changed = `SELECT 1 FROM orders WHERE id = ? AND updated_at = ? AND NOT (${sql})`
  return !!(await readRow(query, changed, [order.id, by.created_at, ...params]))
}

export const refundedBy = ({ by }: Reversal): SqlRow => ({
  refund_time: by.created_at,
  refund_operator: by.operator_name,
})

/** A payment row for money that goes back; a number that is in the books changes nothing. */
export const bookRefund = (
  { order, by }: Reversal,
  no: string | SqlExpression,
  row: SqlRow,
): GuardedStatement =>
  insertPayment(no, {
    refund_no: no,
    order_no: order.order_no,
    pay_method: order.pay_method || 'cash',
    trade_type: 'refund',
    amount: order.final_amount ?? 0,
    refund_time: by.created_at,
    operator_id: by.operator_id ?? 1,
    ...row,
  })
