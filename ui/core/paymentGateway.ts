/*
 * Puts the host's payment gateway behind functions that the till's screens can call without
 * catching errors. The order calls go through one wrapper, which turns a rejected call into the
 * same failure object that a refusing gateway would give, so callers only look at `success`.
 * Reading the settings falls back to `false` or `null` instead, and `generateQRCode` alone throws
 * on to its caller. Querying and closing also race against a ten-second timer.
 */
import { lostReplies } from '@/common/lostReply'
import type { PaymentChannel, PaymentResult } from '@/host/bridge/events'
import { onHostEvent } from './events'

export type { PaymentChannel }

export const channelNames: Record<PaymentChannel, string> = { wechat: '微信', alipay: '支付宝' }

const subject = '餐饮消费'
const deviceId = 'POS001'

/** A call that never reached the gateway answers like one that it refused. */
async function answer<T>(failure: string, call: () => Promise<T>, logged = failure) {
  try {
    // The `await` matters: if the promise were returned as it is, its rejection would pass by the
    // `catch` below.
    return await call()
  } catch (error) {
    console.error(`${logged}:`, error)
    // An error with an empty message, or a thrown value that is no `Error`, falls back to
    // `failure`, so the caller has a text to show.
    const message = (error instanceof Error && error.message) || failure
    return { success: false as const, message }
  }
}

/** The host waits longer for a sign of life than a guest at the till can. */
const soon = <T>(call: Promise<T>): Promise<T> =>
  Promise.race([
    call,
    new Promise<never>((_, reject) => setTimeout(reject, 10_000, new Error(lostReplies.silence))),
  ])

export async function isCloudSyncEnabled(): Promise<boolean> {
  try {
    // Only a literal `true` counts, and a failing call reads as switched off.
    return (await window.mensaro.sync.getStatus()).enabled === true
  } catch {
    return false
  }
}

export async function getPaymentGatewayConfig() {
  try {
    return await window.mensaro.paymentGateway.getConfig()
  } catch (error) {
    console.error('获取在线支付配置失败:', error)
    return null
  }
}

/**
 * With cloud sync off, the gateway's settings are not even read. A failed read gives `null`, which
 * counts as disabled too.
 */
export const isPaymentGatewayEnabled = async (): Promise<boolean> =>
  (await isCloudSyncEnabled()) && (await getPaymentGatewayConfig())?.enabled === true

export const createGatewayPaymentOrder = (
  outTradeNo: string,
  channel: PaymentChannel,
  amount: number,
) =>
  answer(
    '创建支付订单失败',
    () =>
      window.mensaro.paymentGateway.createOrder({
        outTradeNo,
        channel,
        amount,
        subject,
        body: '',
        deviceId,
      }),
    '创建在线支付订单失败',
  )

/**
 * Has no time limit, as creating an order has none: giving up early would report a failure while
 * the host may still carry the payment through.
 */
export const gatewayMicropay = (
  outTradeNo: string,
  authCode: string,
  amount: number,
  body: string,
) =>
  answer('付款码支付失败', () =>
    window.mensaro.paymentGateway.micropay({
      outTradeNo,
      authCode,
      amount,
      subject,
      body,
      deviceId,
    }),
  )

/**
 * After ten seconds of silence the caller gets a failure with the text of `lostReplies.silence`.
 * The host's call is not cancelled by that, and its late answer is dropped.
 */
export const queryGatewayPaymentOrder = (platformOrderNo: string) =>
  answer('查询支付状态失败', () => soon(window.mensaro.paymentGateway.queryOrder(platformOrderNo)))

export const closeGatewayPaymentOrder = (platformOrderNo: string) =>
  answer('关闭订单失败', () => soon(window.mensaro.paymentGateway.closeOrder(platformOrderNo)))

/** Returns the function that ends the subscription. */
export const onGatewayPaymentResult = (listener: (result: PaymentResult) => void) =>
  onHostEvent('payment-gateway:payment-result', listener)

export async function generateQRCode(text: string, width = 300): Promise<string> {
  try {
    // Loaded on demand, so the library costs nothing until a code is drawn.
    const { toDataURL } = await import('qrcode')
    return await toDataURL(text, {
      width,
      margin: 2,
      errorCorrectionLevel: 'M',
      color: { dark: '#000000', light: '#FFFFFF' },
    })
  } catch (error) {
    console.error('生成二维码失败:', error)
    throw error
  }
}

/** The payment screen of the customers' display. */
export const paymentScreen = (channel: PaymentChannel, amount: number, qrCode: string) => ({
  amount,
  payMethod: channel,
  qrCode,
  message: `请使用${channelNames[channel]}扫码支付`,
})
