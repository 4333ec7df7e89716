import { readRecord } from '@/common/json'
import { fenText, toFen, toYuan } from '@/common/money'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import type { Signature } from '@/ui/lib/menu/stock'
import { isUnreturned, readOrderLines } from '@/ui/lib/orders/openOrder'
import type { StoredOrder } from '@/ui/lib/orders/orderList'
import { readRow } from '@/ui/lib/read'
import { moneySql, mustChangeRow, updateRows } from '@/ui/lib/sql'
import { depositNumber, DepositState, moveDeposit } from '@/ui/lib/tables/deposits'
import {
  lacksAccount,
  pointsEarnedBy,
  readAccount,
  refundBalance,
  returnCoupons,
  returnSpentPoints,
  takeBackGains,
} from './member'
import { bookRefund, isPaidOnline, refundedBy, unchangedOrder, type Reversal } from './refundRows'
import { buildStockRestoreOps, planRestock } from './stock'

const changedMessage = '订单状态或已退金额已变化（可能有并发退款），请刷新后重试'

export const isRefundable = ({ status, pay_method }: StoredOrder): boolean =>
  (status === 'completed' || status === 'partial_refunded') && pay_method !== 'free'

export const refundableFen = (order: StoredOrder): number =>
  Math.max(0, toFen(order.final_amount) - toFen(order.refunded_amount))

/** The part of the bill that a reservation's deposit paid. */
export interface AppliedDeposit {
  amount: number
  pay_method: string
}

export const readAppliedDeposit = (query: QueryRows, order: StoredOrder) =>
  readRow<AppliedDeposit>(
    query,
    // The checkout notes "deposit" where the reservation does not say how it was paid.
    `SELECT p.amount, IIF(p.pay_method IN ('', 'deposit'), 'cash', p.pay_method) AS pay_method
     FROM table_reservations r JOIN payment_transactions p ON p.transaction_no = 'DEPAPPLY' || r.id
     WHERE r.id = ? AND r.deposit_paid = ${DepositState.APPLIED} AND p.amount > 0`,
    [order.reservation_id],
  )

/** How the amount of one refund goes back. */
interface Payout {
  /** By the order's pay method. */
  paidFen: number
  depositFen: number
}

export const totalFen = ({ paidFen, depositFen }: Payout): number => paidFen + depositFen

export const completes = (order: StoredOrder, payout: Payout): boolean =>
  totalFen(payout) >= refundableFen(order)

/** The deposit is a part of the refund that completes the order, and does not come on top of it. */
export function planPayout(order: StoredOrder, fen: number, deposit?: AppliedDeposit): Payout {
  const depositFen = fen >= refundableFen(order) ? Math.min(toFen(deposit?.amount), fen) : 0
  return { paidFen: fen - depositFen, depositFen }
}

/** What the pay method took and has not given back; the deposit came another way. */
export const paidLeftFen = (order: StoredOrder, deposit?: AppliedDeposit): number =>
  Math.max(0, refundableFen(order) - toFen(deposit?.amount))

/** Why the pay method can't give this much back, or null. */
export function refuseExcess(
  order: StoredOrder,
  paidFen: number,
  deposit?: AppliedDeposit,
): string | null {
  const most = paidLeftFen(order, deposit)
  if (!deposit || paidFen <= most) return null
  return `账单含押金 ${fenText(toFen(deposit.amount))}，部分退款最多 ${fenText(most)}；押金随「全额退款」退还`
}

/** Under a number that it has had before, the relay names what it paid then. */
export const payoutAsNamed = (asked: Payout, paidFen: number): Payout => ({
  paidFen,
  depositFen: paidFen < asked.paidFen ? 0 : Math.max(0, totalFen(asked) - paidFen),
})

/** The same until a refund is booked, so that the relay knows a second try for the first. */
async function readRefundNo(query: QueryRows, order: StoredOrder): Promise<string> {
  const first = `RF${order.order_no}`
  if (toFen(order.refunded_amount) === 0) return (isPaidOnline(order) && order.refund_no) || first
  const { count } = (await readRow<{ count: number }>(
    query,
    `SELECT COUNT(*) AS count FROM payment_transactions WHERE order_no = ? AND trade_type = 'refund'`,
    [order.order_no],
  ))!
  return count ? `${first}_${count + 1}` : first
}

/** The payment as the relay knows it; one against the store's own QR picture has no number. */
async function readPayment(query: QueryRows, order: StoredOrder) {
  const row = await readRow<{ amount: number; extra_data: string | null }>(
    query,
    'SELECT amount, extra_data FROM payment_transactions WHERE transaction_no = ?',
    [`PAY${order.order_no}`],
  )
  const { out_trade_no: number } = readRecord(row?.extra_data)
  return { outTradeNo: number ? String(number) : null, amount: row?.amount ?? order.final_amount }
}

/** All that a refund of any amount has to know: no read may fail once the money has gone. */
export async function prepareRefund(query: QueryRows, order: StoredOrder) {
  const [refundNo, payment, deposit, account, lines] = await Promise.all([
    readRefundNo(query, order),
    readPayment(query, order),
    readAppliedDeposit(query, order),
    readAccount(query, order),
    readOrderLines(query, order.order_no),
  ])
  const restock = await planRestock(
    query,
    lines.filter(isUnreturned).map((line) => ({ line, quantity: Infinity })),
  )
  return { order, refundNo, payment, deposit, account, restock }
}

export type PreparedRefund = Awaited<ReturnType<typeof prepareRefund>>

/** Asked right before money moves that a refused transaction could not fetch back. */
export async function ensureUnchanged(query: QueryRows, order: StoredOrder): Promise<void> {
  const { sql, params } = unchangedOrder(order)
  if (!(await readRow(query, `SELECT 1 FROM orders WHERE ${sql}`, params))) {
    throw new Error(changedMessage)
  }
}

export interface OrderRefund extends Payout {
  reason: string
  /** "processing" while the channel has not paid yet. */
  status: string
}

export const reasonSuffix = (reason: string): string => reason && `，原因：${reason}`

function returnDeposit(reversal: Reversal, deposit: AppliedDeposit, fen: number) {
  const id = reversal.order.reservation_id
  return [
    mustChangeRow(
      moveDeposit(id, 'APPLIED', 'REFUNDED'),
      '押金状态已变化（可能已处理），请刷新后重试',
    ),
    bookRefund(reversal, depositNumber('DEPREF', id), {
      pay_method: deposit.pay_method,
      trade_type: 'deposit_refund',
      amount: 0,
      refund_amount: toYuan(fen),
    }),
  ]
}

export function buildRefundStatements(
  { order, refundNo, deposit, account, restock }: PreparedRefund,
  refund: OrderRefund,
  by: Signature,
): GuardedStatement[] {
  const reversal = { order, by }
  const { paidFen, depositFen } = refund
  const fen = totalFen(refund)
  const before = toFen(order.refunded_amount)
  // The difference of two floors, so that the parts add up however the refunds are split.
  const points = pointsEarnedBy(order, before + fen) - pointsEarnedBy(order, before)
  const isLast = completes(order, refund)

  const statements = [
    mustChangeRow(
      updateRows(
        'orders',
        {
          status: isLast ? 'refunded' : 'partial_refunded',
          refunded_amount: { sql: moneySql('refunded_amount', '+ ?'), params: [toYuan(fen)] },
          ...refundedBy(reversal),
          refund_no: { sql: `COALESCE(NULLIF(refund_no, ''), ?)`, params: [refundNo] },
          remark: {
            sql: `COALESCE(NULLIF(remark, '') || '; ', '') || ?`,
            params: [`退款¥${toYuan(fen)}${reasonSuffix(refund.reason)}`],
          },
          updated_at: by.created_at,
        },
        unchangedOrder(order),
      ),
      changedMessage,
    ),
    bookRefund(reversal, refundNo, {
      refund_amount: toYuan(fen),
      status: refund.status,
      extra_data: depositFen ? JSON.stringify({ deposit_amount: toYuan(depositFen) }) : null,
    }),
    ...refundBalance(reversal, account, paidFen, {
      remark: '退款',
      errorMessage: '会员退款记账失败',
    }),
    // First, since what is taken back ends at 0.
    ...(isLast && account && !lacksAccount(order, account) ? returnSpentPoints(reversal) : []),
    ...(account ? takeBackGains(reversal, { fen, points }, '退款积分回扣') : []),
  ]
  if (!isLast) return statements
  return [
    ...statements,
    ...(deposit && depositFen ? returnDeposit(reversal, deposit, depositFen) : []),
    returnCoupons(reversal),
    ...buildStockRestoreOps(reversal, restock, '反结账回填'),
  ]
}
