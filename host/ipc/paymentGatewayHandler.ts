/*
 * Serves the payment gateway channels by passing each call to a service function. `gateway` hands
 * the call to `answerWithMessage` with a log label, and `done` supplies a reply for the polling
 * functions, which return none. Reading the configuration has its own catch because it answers
 * `null` on failure, and the socket status is passed through unwrapped.
 */
import { getConfig, saveConfig, testConnection } from '@/host/services/payment/config'
import {
  closeOrder,
  createOrder,
  micropay,
  queryOrder,
  startPolling,
} from '@/host/services/payment/payments'
import { getLocalOrders } from '@/host/services/payment/records'
import { stopPolling } from '@/host/services/payment/results'
import {
  bindDevice,
  connectWebSocket,
  disconnectWebSocket,
  getWsStatus,
} from '@/host/services/payment/resultSocket'
import { answerWithMessage } from './answer'

/**
 * Calls `work` inside a closure, so a synchronous throw also happens under `answerWithMessage`.
 * The action becomes part of the label: `创建订单` gives `[PaymentGateway] 创建订单失败`.
 */
const gateway =
  <Args extends unknown[], Reply>(
    action: string,
    work: (...args: Args) => Reply | Promise<Reply>,
  ) =>
  (...args: Args) =>
    answerWithMessage(`[PaymentGateway] ${action}失败`, () => work(...args))

/**
 * Success here means that `work` returned without throwing, not that polling has found a result.
 */
const done = (work: (orderNo: string) => void) => (orderNo: string) => {
  work(orderNo)
  return { success: true as const }
}

export const paymentGatewayHandlers = {
  'payment-gateway:get-config': () => {
    try {
      // Returned without `await`, so the catch covers a synchronous throw; it relies on
      // `getConfig` not handing back a promise that rejects.
      return getConfig()
    } catch (error) {
      console.error('[PaymentGateway] 读取配置失败:', error)
      return null
    }
  },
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
}
