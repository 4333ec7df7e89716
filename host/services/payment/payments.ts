/*
 * Takes payments through a remote gateway, keeps a local record of each, and follows open orders
 * until their outcome is known. `createOrder` records an order and starts its poller; the poller
 * repeats `queryOrder`, which updates the record, and announces the result once it is no longer
 * pending. `micropay` charges a customer's code directly and starts no poller. Without an enabled
 * account the operations return a failure, and no polling starts.
 */
import { messageOf } from '@/common/error'
import type { Id } from '@/common/id'
import { isRecord } from '@/common/json'
import type { PaymentChannel, PaymentResult } from '@/host/bridge/events'
import { enabledAccount } from './config'
import { addRecord, readPending, recordClosed, recordResult, tryToRecord } from './records'
import { sendRequest } from './relay'
import { announceResult, startPoller, stopPolling } from './results'

interface Payment {
  /**
   * Chosen on this side; the gateway answers with an `orderNo`, by which the order is then
   * queried, closed and polled.
   */
  outTradeNo: string
  amount: number
  subject?: string
  body?: string
  deviceId?: string
  localOrderId?: Id
}

interface QrOrder extends Payment {
  channel: PaymentChannel
}

interface PayCodeCharge extends Payment {
  authCode: string
}

interface QrCode {
  orderNo: string
  qrcodeUrl: string
  expireTime?: string
}

interface Charge {
  orderNo: string
  channel?: PaymentChannel
  tradeNo?: string
  /**
   * Tells whether the charge was paid, whereas the reply's own `success` tells whether the request
   * was accepted.
   */
  success?: boolean
  needQuery?: boolean
}

const LOWEST_AMOUNT = 0.01

const failure = (message: string) => ({ success: false as const, message })
const disabled = failure('在线支付未启用')

const descriptionOf = ({ subject, body, deviceId }: Payment) => ({
  subject: subject || '餐饮消费',
  body: body || '',
  deviceId: deviceId || 'POS001',
})

export async function createOrder(order: QrOrder) {
  const account = enabledAccount()
  if (!account) return disabled
  const { outTradeNo, channel, localOrderId } = order
  let { amount } = order
  // An amount of 0.004 becomes 0.01, and the raised amount goes into both the request and the
  // record.
  if (amount < LOWEST_AMOUNT) {
    console.log(`[PaymentGateway] 金额 ${amount} 低于下限，已调整为 ${LOWEST_AMOUNT}`)
    amount = LOWEST_AMOUNT
  }
  const body = { outTradeNo, channel, amount, ...descriptionOf(order) }
  const reply = await sendRequest<QrCode>(account, 'POST', '/payment/create', body)
  if (!reply.success || !reply.data) return failure(reply.message || '创建订单失败')
  const { orderNo, qrcodeUrl, expireTime } = reply.data
  // Recorded before the poller starts, so the record precedes any result. If this throws, the
  // caller gets no QR code, and nobody has paid yet.
  addRecord({ outTradeNo, orderNo, localOrderId, channel, amount, status: 'pending', qrcodeUrl })
  startPolling(orderNo)
  return { success: true as const, data: { orderNo, qrcodeUrl, expireTime } }
}

/** A proxy's JSON error must not pass for a refusal: the money may have been taken. */
const tellsOutcome = ({ success, data }: Record<string, unknown>) =>
  success === false || (success === true && isRecord(data))

/**
 * Masks the customer's code in failure messages. An empty code is left alone, because `replaceAll`
 * would match between all characters and turn `ab` into `***a***b***`.
 */
export async function micropay(charge: PayCodeCharge) {
  const account = enabledAccount()
  if (!account) return disabled
  const { outTradeNo, authCode, amount, localOrderId } = charge
  // Error pages quote the request, and failures are logged and shown.
  const withoutCode = (text: string) => (authCode ? text.replaceAll(authCode, '***') : text)
  const body = { outTradeNo, authCode, amount, ...descriptionOf(charge) }
  const reply = await sendRequest<Charge>(
    account,
    'POST',
    '/payment/micropay',
    body,
    tellsOutcome,
  ).catch((error: unknown) => {
    throw new Error(withoutCode(messageOf(error)))
  })
  if (!reply.success) return failure(withoutCode(String(reply.message || '付款码支付失败')))
  // `data!` relies on `tellsOutcome`, which accepts a success only when it comes with a record.
  const { orderNo, channel, tradeNo, success, needQuery } = reply.data!
  // Anything but true counts as pending, not as failed: the customer may still be confirming.
  // Following such an order is left to the caller.
  const paySuccess = success === true
  const status = paySuccess ? 'success' : 'pending'
  const payTime = paySuccess ? new Date().toISOString() : null
  tryToRecord(() =>
    addRecord({ outTradeNo, orderNo, localOrderId, channel, amount, status, tradeNo, payTime }),
  )
  const data = { orderNo, channel, tradeNo, paySuccess, needQuery: Boolean(needQuery) }
  return { success: true as const, data }
}

export async function queryOrder(orderNo: string) {
  const account = enabledAccount()
  if (!account) return disabled
  const path = `/payment/query/${encodeURIComponent(orderNo)}`
  const reply = await sendRequest<PaymentResult>(account, 'GET', path)
  if (!reply.success) return reply
  const { data } = reply
  if (!isRecord(data)) return failure('查询结果中没有订单数据')
  // `orderNo` is spread last, so the number that was asked for wins over any in the reply.
  tryToRecord(() => recordResult({ ...data, orderNo }))
  return { success: true as const, data }
}

/** The order's poller goes on, and announces the closed status at its next query. */
export async function closeOrder(orderNo: string) {
  const account = enabledAccount()
  if (!account) return disabled
  const reply = await sendRequest(account, 'POST', `/payment/close/${encodeURIComponent(orderNo)}`)
  // A refused closing leaves the record as it was, since the order can still be paid.
  if (reply.success) recordClosed(orderNo)
  return reply
}

/**
 * A failed query changes nothing, and the poller goes on. An expired order is still queried once,
 * so a payment made while the host was down is announced; only if it is pending does polling stop.
 */
function followPayment(orderNo: string, isExpired: boolean): void {
  startPoller(orderNo, async () => {
    const reply = await queryOrder(orderNo)
    if (!reply.success) return
    if (reply.data.status !== 'pending') announceResult(orderNo, reply.data)
    else if (isExpired) stopPolling(orderNo)
  })
}

export function startPolling(orderNo: string): void {
  if (enabledAccount()) followPayment(orderNo, false)
}

/** Asks what became of the payments that the host left behind when it ended, as in a power cut. */
export async function followPendingPayments(): Promise<void> {
  if (!enabledAccount()) return
  // The record holds the flag as a number, and the comparison makes it a boolean.
  for (const { orderNo, isExpired } of readPending()) followPayment(orderNo, isExpired === 1)
}
