import { fenText } from '@/common/money'
import { formatPayMethod } from '@/ui/lib/payMethods'
import type { AppliedDeposit } from '@/ui/lib/refunds/orderRefund'

/** A deposit never passed the relay, so somebody has to hand it back. */
export const depositAdvice = ({ pay_method }: AppliedDeposit, fen: number): string =>
  `押金 ${fenText(fen)} 请按原收取方式（${formatPayMethod(pay_method)}）另行退还`

/** What stands in place of the bill of an order whose dishes have left it, by its status. */
export const amountMoved: Record<string, string | undefined> = {
  merged: '金额已并入目标订单，见目标单',
  split: '金额已转出到目标订单，见目标单',
}
