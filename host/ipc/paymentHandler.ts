/*
 * Answers the refund channels and the transaction list. Both refund channels turn a throw into a
 * `RefundFailure` through `failure`, with a code that depends on the channel and not on the error.
 */
import { messageOf } from '@/common/error'
import { getDb } from '@/host/db'
import {
  queryRefund,
  refund,
  type RefundFailure,
  type RefundRequest,
} from '@/host/services/payment/refunds'
import { getTransactions, type TransactionFilter } from '@/host/services/payment/transactions'
import { answerData } from './answer'

function failure(action: string, error: unknown, code: RefundFailure['code']): RefundFailure {
  console.error(`[PaymentGateway] ${action}失败:`, error)
  return { success: false, error: messageOf(error), code }
}

export const paymentHandlers = {
  'payment:refund': async (request: RefundRequest) => {
    try {
      // Unpacked inside the `try`, so a missing request is answered as `LOCAL_ERROR` before
      // `refund` is called.
      const { payMethod, orderNo, refundNo, refundAmount } = request
      console.log('[PaymentGateway] 退款请求:', { payMethod, orderNo, refundNo, refundAmount })
      const reply = await refund(request)
      console.log('[PaymentGateway] 退款结果:', reply)
      return reply
    } catch (error) {
      return failure('退款', error, 'LOCAL_ERROR')
    }
  },
  'payment:query-refund': async (request: { refundNo: string }) => {
    try {
      // Without `await` a rejection would miss the catch and lose its `OFFLINE` code.
      return await queryRefund(request.refundNo)
    } catch (error) {
      return failure('查询退款', error, 'OFFLINE')
    }
  },
  'payment:get-transactions': async (filter?: TransactionFilter) => {
    // Stands outside `answerData`, so without a database the call rejects.
    if (!getDb()) throw new Error('数据库未初始化')
    return answerData('查询支付流水失败', () => getTransactions(filter))
  },
}
