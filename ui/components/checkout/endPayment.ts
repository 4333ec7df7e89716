import { yuanText } from '@/common/money'
import { leaveToStaff } from '@/ui/core/actions'
import { closeGatewayPaymentOrder, queryGatewayPaymentOrder } from '@/ui/core/paymentGateway'
import type { OnlinePayment } from '@/ui/lib/checkout/sale'

/**
 * Ends a payment that nobody waits for any more, and says whether the guest has made it after all.
 * What nobody knows is left to the staff, with the warning given.
 */
export async function endPayment(
  { outTradeNo, platformOrderNo }: OnlinePayment,
  amount: number,
  warning: string,
  leave: (warning: string) => void = leaveToStaff,
): Promise<'paid' | 'closed' | 'unknown'> {
  if (platformOrderNo) {
    if ((await closeGatewayPaymentOrder(platformOrderNo)).success) return 'closed'
    // Most often it can't be closed because it was paid a moment ago.
    const reply = await queryGatewayPaymentOrder(platformOrderNo)
    const status = reply.success && reply.data.status
    if (status === 'success') return 'paid'
    if (status === 'closed' || status === 'failed') return 'closed'
  }
  leave(`${warning}。商户订单号：${outTradeNo}，金额：${yuanText(amount)}`)
  return 'unknown'
}
