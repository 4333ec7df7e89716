/*
 * Maps payment channels to service calls and settles what a caller gets when a call throws.
 * `caught` awaits the work, logs a throw and builds the reply; `gateway` fixes that reply to a
 * `message`, while the refund channels give an `error` with a `code`. Two entries bypass the
 * wrapper: the socket status is the service function itself, and the transaction list goes through
 * `answerData`.
 */
import { messageOf } from '@/common/error'
import { getDb } from '@/host/db'
import { getConfig, saveConfig, testConnection } from '@/host/services/payment/config'
import {
  closeOrder,
  createOrder,
  micropay,
  queryOrder,
  startPolling,
} from '@/host/services/payment/payments'
import { getLocalOrders } from '@/host/services/payment/records'
import {
  queryRefund,
  refund,
  type RefundFailure,
  type RefundRequest,
} from '@/host/services/payment/refunds'
import { stopPolling } from '@/host/services/payment/results'
import {
  bindDevice,
  connectWebSocket,
  disconnectWebSocket,
  getWsStatus,
} from '@/host/services/payment/resultSocket'
import { getTransactions, type TransactionFilter } from '@/host/services/payment/transactions'
import { answerData } from './answer'

/** A handler that logs what `work` throws, and answers it as `failure` says. */
const caught =
  <Args extends unknown[], Reply, Failure>(
    action: string,
    work: (...args: Args) => Reply,
    failure: (message: string) => Failure,
  ) =>
  async (...args: Args): Promise<Awaited<Reply> | Failure> => {
    try {
      // The `await` keeps a rejected promise inside this `try`; returned bare, it would pass the
      // catch and reach the caller as a rejection.
      return await work(...args)
    } catch (error) {
      console.error(`[PaymentGateway] ${action}失败:`, messageOf(error))
      return failure(messageOf(error))
    }
  }

/** Unlike the other channels, the gateway's tell a failure in `message`. */
const gateway = <Args extends unknown[], Reply>(action: string, work: (...args: Args) => Reply) =>
  caught(action, work, (message) => ({ success: false as const, message }))

/**
 * Gives work that returns nothing a success reply. A throw skips that reply and reaches `gateway`,
 * which answers the failure instead.
 */
const done = (work: (orderNo: string) => void) => (orderNo: string) => {
  work(orderNo)
  return { success: true as const }
}

/**
 * The code is fixed when the table is built, the text when a call fails:
 * `failedWith('OFFLINE')('x')` gives `{ success: false, error: 'x', code: 'OFFLINE' }`.
 */
const failedWith =
  (code: RefundFailure['code']) =>
  (error: string): RefundFailure => ({ success: false, error, code })

/**
 * Logs four picked fields, so whatever else the request carries stays out of the log, but logs the
 * reply whole. If `refund` throws, the second log is skipped and `caught` reports the error.
 */
async function loggedRefund(request: RefundRequest) {
  const { payMethod, orderNo, refundNo, refundAmount } = request
  console.log('[PaymentGateway] 退款请求:', { payMethod, orderNo, refundNo, refundAmount })
  const reply = await refund(request)
  console.log('[PaymentGateway] 退款结果:', reply)
  return reply
}

export const paymentHandlers = {
  'payment-gateway:get-config': caught('读取配置', getConfig, () => null),
  'payment-gateway:save-config': gateway('保存配置', saveConfig),
  'payment-gateway:test-connection': gateway('测试连接', testConnection),
  'payment-gateway:create-order': gateway('创建订单', createOrder),
  'payment-gateway:micropay': gateway('付款码支付', micropay),
  'payment-gateway:query-order': gateway('查询订单', queryOrder),
  'payment-gateway:close-order': gateway('关闭订单', closeOrder),
  'payment-gateway:get-orders': gateway('获取支付记录', getLocalOrders),
  'payment-gateway:start-polling': gateway('开始轮询', done(startPolling)),
  'payment-gateway:stop-polling': gateway('停止轮询', done(stopPolling)),
  'payment-gateway:ws-connect': gateway('连接 WebSocket ', connectWebSocket),
  'payment-gateway:ws-disconnect': gateway('断开 WebSocket ', disconnectWebSocket),
  'payment-gateway:ws-status': getWsStatus,
  'payment-gateway:ws-bind-device': gateway('绑定设备', bindDevice),

  'payment:refund': caught('退款', loggedRefund, failedWith('LOCAL_ERROR')),
  'payment:query-refund': caught(
    '查询退款',
    ({ refundNo }: { refundNo: string }) => queryRefund(refundNo),
    failedWith('OFFLINE'),
  ),
  'payment:get-transactions': async (filter?: TransactionFilter) => {
    // Thrown before `answerData` takes over, so the call rejects rather than answering with a
    // failure object.
    if (!getDb()) throw new Error('数据库未初始化')
    return answerData('查询支付流水失败', () => getTransactions(filter))
  },
}
