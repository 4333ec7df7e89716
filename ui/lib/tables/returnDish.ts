/*
 * Builds the database statements that take dishes back off an open order and hands them to the
 * caller together with the lines that remain and the new sum due. Each returned part yields a row
 * for the statistics and a change to its stored line, and a partial return also yields a separate
 * returned row. Repricing works on the lines left over, and its statements come last.
 */
import { toYuan } from '@/common/money'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { lineSubtotalFen } from '@/ui/lib/orders/lineAmounts'
import { readOrderLines, type OpenOrder } from '@/ui/lib/orders/openOrder'
import { repriceOrder } from '@/ui/lib/pricing/repriceOrder'
import { insertInto } from '@/ui/lib/sql'
import {
  asLine,
  linesLeft,
  servingState,
  takeFromLine,
  valueFen,
  type LinePart,
} from './tableOrders'

export const RETURN_REASONS = ['顾客要求退菜', '菜品质量问题', '上错菜', '等待时间过长', '其他原因']

interface Cause {
  reason: string
  operator: string | null
  now: string
}

/**
 * Shared by a line returned whole and by the row split off for a partial return, so both carry the
 * same marks.
 */
export const returnedColumns = ({ reason, operator, now }: Cause) => ({
  status: 2,
  serving_status: 2,
  is_returned: 1,
  refund_reason: reason,
  refund_time: now,
  refund_operator: operator,
})

/** The row by which the statistics count a returned dish. */
export function recordReturn(order: OpenOrder, part: LinePart, cause: Cause): GuardedStatement {
  const { line, quantity } = part
  // Gives 0 when the dish is gone or has no cost. The text is used twice below, so the dish id is
  // passed once for each use.
  const cost = 'COALESCE((SELECT cost_price FROM dishes WHERE id = ?), 0)'
  return insertInto('order_item_refunds', {
    order_id: order.id,
    order_no: order.order_no,
    order_item_id: line.id,
    dish_name: line.dish_name,
    quantity,
    refund_amount: toYuan(valueFen([part])),
    refund_reason: cause.reason,
    refund_time: cause.now,
    is_served: Number(servingState(line) === 'served'),
    operator: cause.operator,
    cost_price: { sql: cost, params: [line.dish_id] },
    cost_amount: { sql: `ROUND(${cost} * ?, 2)`, params: [line.dish_id, quantity] },
  })
}

/** Nothing is paid back and no stock moves: an open order has taken neither. */
export async function buildReturnStatements(
  query: QueryRows,
  order: OpenOrder,
  parts: LinePart[],
  cause: Cause,
) {
  const { now } = cause
  const returned = returnedColumns(cause)
  const stored = await readOrderLines(query, order.order_no)
  // Give each line at most one part: only the first part with a line's id is subtracted here.
  const lines = linesLeft(stored, parts)
  const { dueFen, statements } = await repriceOrder(query, order, {
    stored,
    lines,
    now,
    errorMessage: '订单状态已变化（可能已结账），无法退菜',
  })
  const returnPart = (part: LinePart): GuardedStatement[] => {
    const { line, quantity } = part
    // Needed only for a partial return. Taking 1 of 3 leaves 2 on the stored line and adds this
    // row of 1 with a negated subtotal; a whole line is marked in place instead.
    const returnedLine = insertInto('order_items', {
      order_id: order.id,
      order_no: order.order_no,
      dish_id: line.dish_id,
      dish_name: line.dish_name,
      price: line.price,
      quantity,
      subtotal: toYuan(-lineSubtotalFen(asLine(part))),
      ...returned,
      kitchen_printed: line.kitchen_printed ?? 0,
      created_at: now,
    })
    return [
      recordReturn(order, part, cause),
      takeFromLine(part, returned),
      ...(quantity < line.quantity ? [returnedLine] : []),
    ]
  }
  return { lines, dueFen, statements: [...parts.flatMap(returnPart), ...statements] }
}
