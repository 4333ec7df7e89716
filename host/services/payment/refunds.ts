import { messageOf } from '@/common/error'
import { enabledAccount } from './config'
import { findPlatformOrderNo } from './records'
import { sendRequest, type Envelope, type RelayAccount } from './relay'

export interface RefundRequest {
  /** The store's number under which the payment was made, which is not that of the sale. */
  orderNo: string
  /** The relay makes one refund for a number, however often it is asked. */
  refundNo: string
  /** What was paid. */
  totalAmount: number
  refundAmount: number
  reason?: string
  /** Only logged. */
  payMethod?: string
}

interface Refund {
  status: 'success' | 'processing' | 'failed'
  /** Under a number that was used before, the amount of that earlier refund. */
  refundAmount: number
  refundTradeNo?: string
}

type MadeRefund = Refund & { refundNo: string; message?: string }
type FoundRefund = Refund & { refundTime?: string }

export interface RefundFailure extends Partial<MadeRefund> {
  success: false
  error: string
  /** "OFFLINE": the relay was not asked, gave no answer, or does not know the payment. */
  code?: 'OFFLINE' | 'LOCAL_ERROR'
}

const refused = (message: string): RefundFailure => ({ success: false, message, error: message })
const offline = (message: string): RefundFailure => ({ ...refused(message), code: 'OFFLINE' })

/** The relay's reply as `read` takes it; without one the refund's fate is not known. */
async function askRelay<Data, Answer>(
  send: (account: RelayAccount) => Promise<Envelope<Data>>,
  read: (reply: Envelope<Data>) => Answer,
): Promise<Answer | RefundFailure> {
  const account = enabledAccount()
  if (!account) return offline('在线支付网关未启用')
  return send(account).then(read, (error) => offline(messageOf(error)))
}

/** Without its record the relay still knows a payment by the store's number. */
function paymentNumber(outTradeNo: string) {
  try {
    const orderNo = findPlatformOrderNo(outTradeNo)
    if (orderNo) return { orderNo }
  } catch (error) {
    console.warn('[PaymentGateway] 查找平台订单号失败:', messageOf(error))
  }
  return { outTradeNo }
}

function readRefund(reply: Envelope<MadeRefund>): ({ success: true } & MadeRefund) | RefundFailure {
  const data = reply.success ? reply.data : undefined
  const message = data?.message || reply.message
  const made = data && {
    refundNo: data.refundNo,
    status: data.status,
    refundAmount: data.refundAmount,
    refundTradeNo: data.refundTradeNo,
  }
  if (made?.status === 'success' || made?.status === 'processing')
    return { success: true, ...made, message }
  const error = String(message || '退款失败')
  if (error.includes('原支付单不存在')) return { success: false, code: 'OFFLINE', error }
  return { ...made, ...refused(error) }
}

export function refund({ orderNo, refundNo, refundAmount, totalAmount, reason }: RefundRequest) {
  const body = {
    refundNo,
    refundAmount,
    totalAmount,
    reason: reason ?? '',
    ...paymentNumber(orderNo),
  }
  return askRelay(
    (account) => sendRequest<MadeRefund>(account, 'POST', '/payment/refund', body),
    readRefund,
  )
}

export const queryRefund = (refundNo: string) =>
  askRelay(
    (account) =>
      sendRequest<FoundRefund>(account, 'GET', `/refund/${encodeURIComponent(refundNo)}`),
    (reply) => {
      if (!reply.success || !reply.data) return refused(reply.message || '退款查询失败')
      const { status, refundAmount, refundTradeNo, refundTime } = reply.data
      return { success: true as const, status, refundAmount, refundTradeNo, refundTime }
    },
  )
