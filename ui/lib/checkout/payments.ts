/*
 * Books the money of a sale as payment rows: one for what is collected now, and up to two more for
 * a deposit. The `pay` row is written even when the deposit leaves nothing due. Payment numbers
 * are built from the order number or the reservation id, so the same sale yields the same numbers
 * when built again.
 */
import { roundTo } from '@/common/money'
import type { GuardedStatement } from '@/common/sql'
import { insertPayment } from '@/ui/lib/payments'
import { mustChangeRow, type SqlRow } from '@/ui/lib/sql'
import { moveDeposit } from '@/ui/lib/tables/deposits'
import type { AppliedDeposit, OnlinePayment, Sale } from './sale'

/**
 * `row` is spread last, so a caller's column would win over the order number and operator set
 * here. Without an operator the row is booked under id 1.
 */
const bookPayment = (sale: Sale, no: string, row: SqlRow) =>
  insertPayment(no, { order_no: sale.orderNo, operator_id: sale.operatorId ?? 1, ...row })

const describePayment = ({ outTradeNo, platformOrderNo }: OnlinePayment) =>
  JSON.stringify({ out_trade_no: outTradeNo, platform_order_no: platformOrderNo })

/**
 * A deposit of 200 on a final amount of 150 has 150 applied and 50 in excess: the first becomes a
 * `deposit_apply` row, the second a `deposit_refund` row.
 */
function depositStatements(sale: Sale, deposit: AppliedDeposit): GuardedStatement[] {
  const applied = roundTo(deposit.applied)
  const excess = roundTo(deposit.excess)
  // If there is nothing to apply or return, the deposit isn't touched and keeps its state.
  if (applied <= 0 && excess <= 0) return []

  // Leaving `HELD` comes first and must change a row, so a deposit that was returned or applied
  // meanwhile fails the checkout instead of counting twice.
  const statements: GuardedStatement[] = [
    mustChangeRow(
      moveDeposit(deposit.reservationId, 'HELD', 'APPLIED'),
      '押金状态已变化（可能已退或已抵扣），请刷新后重新结账',
    ),
  ]
  if (applied > 0) {
    statements.push(
      bookPayment(sale, `DEPAPPLY${deposit.reservationId}`, {
        pay_method: deposit.payMethod || 'deposit',
        trade_type: 'deposit_apply',
        amount: applied,
        pay_time: sale.now,
      }),
    )
  }
  // The amount is 0 and the money stands in `refund_amount`. `readBilledOrder` sums
  // `deposit_apply` rows only, so this one doesn't alter the deposit shown on the bill.
  if (excess > 0) {
    const refundNo = `DEPDIFF${deposit.reservationId}`
    statements.push(
      bookPayment(sale, refundNo, {
        pay_method: deposit.payMethod || 'cash',
        trade_type: 'deposit_refund',
        amount: 0,
        refund_amount: excess,
        refund_no: refundNo,
        refund_time: sale.now,
      }),
    )
  }
  return statements
}

export const buildPaymentSqls = (sale: Sale): GuardedStatement[] => [
  bookPayment(sale, `PAY${sale.orderNo}`, {
    pay_method: sale.paymentMethod,
    trade_type: 'pay',
    amount: roundTo(sale.amountDue),
    pay_time: sale.now,
    extra_data: sale.onlinePayment ? describePayment(sale.onlinePayment) : null,
  }),
  ...(sale.deposit ? depositStatements(sale, sale.deposit) : []),
]
