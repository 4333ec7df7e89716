import { messageOf } from '@/common/error'
import type { PaymentResult } from '@/host/bridge/events'
import { sendToAll } from '@/host/bridge/server'

const POLL_INTERVAL = 3000
const POLL_LIMIT = 300_000

const pollingTimers = new Map<string, { tick: NodeJS.Timeout; limit: NodeJS.Timeout }>()
const paymentCallbacks = new Map<string, (result: PaymentResult) => void>()

/** Polls at once and then at every tick, until the order's result is announced or time is up. */
export function startPoller(orderNo: string, poll: () => Promise<void>): void {
  if (pollingTimers.has(orderNo)) return
  const pollOnce = () =>
    void poll().catch((error) => console.error('[PaymentGateway] 轮询失败:', messageOf(error)))
  pollingTimers.set(orderNo, {
    tick: setInterval(pollOnce, POLL_INTERVAL),
    limit: setTimeout(stopPolling, POLL_LIMIT, orderNo),
  })
  pollOnce()
}

export function stopPolling(orderNo: string): void {
  const timers = pollingTimers.get(orderNo)
  clearInterval(timers?.tick)
  clearTimeout(timers?.limit)
  pollingTimers.delete(orderNo)
}

export function stopAllPolling(): void {
  for (const orderNo of pollingTimers.keys()) stopPolling(orderNo)
}

/** Calls back once, inside the host; pages listen to the event. */
export function onPaymentResult(orderNo: string, callback: (result: PaymentResult) => void): void {
  paymentCallbacks.set(orderNo, callback)
}

export function offPaymentResult(orderNo: string): void {
  paymentCallbacks.delete(orderNo)
}

/** Ends the wait for an order, whether a poll or the socket brought the result. */
export function announceResult(orderNo: string, result: PaymentResult): void {
  stopPolling(orderNo)
  sendToAll('payment-gateway:payment-result', result)
  const callback = paymentCallbacks.get(orderNo)
  offPaymentResult(orderNo)
  callback?.(result)
}
