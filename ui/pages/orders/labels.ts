import { fenText } from '@/common/money'
import { formatPayMethod } from '@/ui/lib/payMethods'
import type { AppliedDeposit } from '@/ui/lib/refunds/orderRefund'

/** A deposit never passed the relay, so somebody has to hand it back. */
export const depositAdvice = ({ pay_method }: AppliedDeposit, fen: number): string =>
  `押金 ${fenText(fen)} 请按原收取方式（${formatPayMethod(pay_method)}）另行退还`
