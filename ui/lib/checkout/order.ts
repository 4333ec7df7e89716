import type { Id } from '../../../common/id'
import { roundTo } from '../../../common/money'
import type { GuardedStatement, QueryRows } from '../../../common/sql'
import { deleteLiveLines } from '../orderRows'
import { insertInto, isOpenSql, updateRows, type SqlRow } from '../sql'
import { presentMember, type Sale } from './sale'

const closedMessage = '订单状态已变化（可能已结账或已取消），请重新操作'
export const takenMessage = '该订单已在其他窗口被取用或修改，请刷新后重新取单'

const paidColumns = (sale: Sale): SqlRow => ({
  original_amount: roundTo(sale.originalAmount),
  discount_rate: roundTo(sale.discountRate / 10, 3),
  discount_amount: roundTo(sale.discountAmount),
  wipe_zero_amount: roundTo(sale.wipeZero),
  final_amount: roundTo(sale.finalAmount),
  pay_method: sale.paymentMethod,
  received_amount: roundTo(sale.received),
  change_amount: roundTo(sale.change),
  status: 'completed',
  pay_time: sale.now,
  points_earned: presentMember(sale)?.earnedPoints ?? 0,
  points_deduction_amount: roundTo(sale.pointsDeduction?.amount),
  points_used: sale.pointsDeduction?.points ?? 0,
})

/** A member deleted meanwhile is told by a guard further on, not by a broken reference here. */
const existingMember = '(SELECT id FROM members WHERE id = ?)'

const insertOrder = (sale: Sale): GuardedStatement =>
  insertInto('orders', {
    order_no: sale.orderNo,
    table_id: sale.tableId,
    member_id: { sql: existingMember, params: [sale.member?.id ?? null] },
    customer_no: sale.customerNo,
    guest_count: sale.guestCount ?? 1,
    service_fee: roundTo(sale.serviceFee),
    ...paidColumns(sale),
    remark: sale.remark || null,
    order_time: sale.now,
    updated_at: sale.now,
    operator_id: sale.operatorId,
    employee_id: sale.operatorId,
  })

function completeOrder(sale: Sale): GuardedStatement[] {
  const { orderNo, now, resumedUpdatedAt = null } = sale
  const unlessGiven = (column: string, value: Id | null | undefined, given = '?') => ({
    sql: `COALESCE(${given}, ${column})`,
    params: [value ?? null],
  })
  return [
    {
      ...updateRows(
        'orders',
        {
          member_id: unlessGiven('member_id', sale.member?.id, existingMember),
          guest_count: unlessGiven('guest_count', sale.guestCount),
          service_fee: unlessGiven(
            'service_fee',
            sale.serviceFee == null ? null : roundTo(sale.serviceFee),
          ),
          ...paidColumns(sale),
          // Orders from outside hold the guest's phone and address there.
          remark: sale.remark
            ? { sql: `COALESCE(NULLIF(remark, '') || '；', '') || ?`, params: [sale.remark] }
            : { sql: 'remark' },
        },
        { sql: `order_no = ? AND ${isOpenSql}`, params: [orderNo] },
      ),
      minChanges: 1,
      errorMessage: closedMessage,
    },
    {
      sql: 'UPDATE orders SET updated_at = ? WHERE order_no = ? AND (? IS NULL OR updated_at = ?)',
      params: [now, orderNo, resumedUpdatedAt, resumedUpdatedAt],
      minChanges: 1,
      errorMessage: takenMessage,
    },
    deleteLiveLines(orderNo),
  ]
}

export const orderStatements = (sale: Sale): GuardedStatement[] =>
  sale.isResume ? completeOrder(sale) : [insertOrder(sale)]

/**
 * Why an order taken into a cart can no longer be paid from there, or null. Asked before money
 * moves that the transaction could not give back.
 */
export async function findOrderChange(
  query: QueryRows,
  orderNo: string,
  updatedAt: string | null,
): Promise<string | null> {
  const reply = await query<{ updated_at: string | null }>(
    `SELECT updated_at FROM orders WHERE order_no = ? AND ${isOpenSql}`,
    [orderNo],
  )
  if (!reply.success) return reply.error || '读取订单失败'
  const order = reply.data?.[0]
  if (!order) return closedMessage
  return updatedAt === null || order.updated_at === updatedAt ? null : takenMessage
}
