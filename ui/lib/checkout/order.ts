/*
 * Writes the order's own row as completed, either as a new row or by closing one stored earlier,
 * with the paid columns shared by both ways. Closing succeeds only while the order is open and
 * unchanged since it was taken into the cart. `findOrderChange` asks the same two questions ahead
 * of the transaction and answers with the same messages, so a cashier can be stopped before money
 * moves. The statements still decide, as the order may change in between.
 */
import { roundTo } from '@/common/money'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { deleteMissingLines, takenMessage, toStoredRate } from '@/ui/lib/orders/orderRows'
import { readRow } from '@/ui/lib/read'
import {
  insertInto,
  isOpenSql,
  mustChangeRow,
  presentMemberId,
  updateRows,
  type SqlRow,
} from '@/ui/lib/sql'
import { presentMember, type Sale } from './sale'

const closedMessage = '订单状态已变化（可能已结账或已取消），请重新操作'

/**
 * These overwrite whatever a resumed order had stored. `updated_at` must stay out of them, because
 * `completeOrder` compares the stored value after this update has run.
 */
const paidColumns = (sale: Sale): SqlRow => ({
  original_amount: roundTo(sale.originalAmount),
  discount_rate: toStoredRate(sale.discountRate),
  discount_amount: roundTo(sale.discountAmount),
  wipe_zero_amount: roundTo(sale.wipeZero),
  final_amount: roundTo(sale.finalAmount),
  pay_method: sale.paymentMethod,
  received_amount: roundTo(sale.finalReceived),
  change_amount: roundTo(sale.finalChange),
  status: 'completed',
  pay_time: sale.now,
  points_earned: presentMember(sale)?.earnedPoints ?? 0,
  points_deduction_amount: roundTo(sale.pointsDeduction?.amount),
  points_used: sale.pointsDeduction?.points ?? 0,
})

/**
 * An empty remark is stored as null, and an unknown guest count as 1. Order time, payment time and
 * `updated_at` are all the sale's `now`.
 */
const insertOrder = (sale: Sale): GuardedStatement =>
  insertInto('orders', {
    order_no: sale.orderNo,
    // The guest may have paid already: a table that was deleted meanwhile must not stop the sale.
    table_id: { sql: '(SELECT id FROM tables WHERE id = ?)', params: [sale.tableId] },
    member_id: presentMemberId(sale.member?.id),
    customer_no: sale.customerNo,
    guest_count: sale.guestCount ?? 1,
    service_fee: roundTo(sale.serviceFee),
    ...paidColumns(sale),
    remark: sale.finalRemarkText || null,
    order_time: sale.now,
    updated_at: sale.now,
    operator_id: sale.operatorId,
    employee_id: sale.operatorId,
  })

/**
 * The first statement closes the order if it is open, the second compares `updated_at` with the
 * time known to the cart and renews it. They are apart so that each failure has its own message:
 * closed meanwhile, or changed by someone else. A new remark is added behind the stored one, as in
 * 少辣；免葱, and stands alone if that was empty.
 */
function completeOrder(sale: Sale): GuardedStatement[] {
  // An undefined time becomes null, which turns the comparison in the second statement off; the
  // order's row must still be found.
  const { orderNo, now, resumedUpdatedAt = null } = sale
  const memberId = presentMemberId(sale.member?.id)
  // Null keeps the stored fee through `COALESCE`, while 0 is a real value and replaces it.
  const serviceFee = sale.serviceFee == null ? null : roundTo(sale.serviceFee)
  return [
    mustChangeRow(
      updateRows(
        'orders',
        {
          member_id: { sql: `COALESCE(${memberId.sql}, member_id)`, params: memberId.params },
          customer_no: {
            sql: `COALESCE(NULLIF(customer_no, ''), ?)`,
            params: [sale.customerNo],
          },
          guest_count: { sql: 'COALESCE(?, guest_count)', params: [sale.guestCount ?? null] },
          service_fee: { sql: 'COALESCE(?, service_fee)', params: [serviceFee] },
          ...paidColumns(sale),
          // Orders from outside hold the guest's phone and address there.
          remark: sale.finalRemarkText
            ? {
                sql: `COALESCE(NULLIF(remark, '') || '；', '') || ?`,
                params: [sale.finalRemarkText],
              }
            : { sql: 'remark' },
        },
        { sql: `order_no = ? AND ${isOpenSql}`, params: [orderNo] },
      ),
      closedMessage,
    ),
    {
      sql: 'UPDATE orders SET updated_at = ? WHERE order_no = ? AND (? IS NULL OR updated_at = ?)',
      params: [now, orderNo, resumedUpdatedAt, resumedUpdatedAt],
      minChanges: 1,
      errorMessage: takenMessage,
    },
    deleteMissingLines(orderNo, sale.cartItems),
  ]
}

export const buildOrderSqls = (sale: Sale): GuardedStatement[] =>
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
  // Only an open order is found, so a closed one and an unknown number both end in
  // `closedMessage`.
  const order = await readRow<{ updated_at: string | null }>(
    query,
    `SELECT updated_at FROM orders WHERE order_no = ? AND ${isOpenSql}`,
    [orderNo],
  )
  if (!order) return closedMessage
  // Any difference counts, not just a later time. Null means the cart knows no time, and then
  // being open is enough.
  return updatedAt === null || order.updated_at === updatedAt ? null : takenMessage
}
