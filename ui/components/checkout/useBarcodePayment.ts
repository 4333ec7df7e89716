/*
 * Takes one payment from a pay code: checks its length, registers the charge, sends it to the
 * gateway and follows it until the outcome is known or the wait is over. handleBarcodeSubmit
 * begins the charge before collect sends anything, and ends it unless the outcome is 'unknown'.
 * Each press that passes the checks generates its own outTradeNo, so a retry is a new charge. A
 * confirmed payment leaves through onPaid, an unclear one through onUnclear.
 */
import { ElMessage } from 'element-plus'
import { ref } from 'vue'
import { isLostReply } from '@/common/lostReply'
import { fail, failWithError, refuse, succeed } from '@/ui/core/actions'
import { generateOrderNo } from '@/ui/core/orderNo'
import {
  gatewayMicropay,
  queryGatewayPaymentOrder,
  type PaymentChannel,
} from '@/ui/core/paymentGateway'
import { beginCharge, endCharge, tellUnclear } from '@/ui/core/unbookedPayments'
import type { Charge } from '@/ui/lib/payments'
import { endPayment } from './endPayment'
import type { PaidOnline } from './useCheckout'

const pollTime = 20_000
const pollInterval = 2000

const uncertain = '支付超时，请务必核实该笔支付状态后再手动结账'

const pause = (time: number) => new Promise((resolve) => setTimeout(resolve, time))

interface Sale {
  orderNo: string
  channel: PaymentChannel
  amount: number
  body: string
}

/** Charges the customer's pay code, as the scan box reads it. */
export function useBarcodePayment(
  { orderNo: soldOrderNo, channel: chosen, amount, body }: Sale,
  onPaid: (paid: PaidOnline) => void,
  onUnclear: () => void,
) {
  const barcodeInput = ref('')
  const barcodeSubmitting = ref(false)

  async function collect(authCode: string, charge: Charge) {
    const { outTradeNo } = charge
    const leave = (warning: string) => tellUnclear(outTradeNo, warning)
    const reply = await gatewayMicropay(outTradeNo, authCode, amount, body)
    if (!reply.success) {
      const message = reply.message || '付款码支付失败'
      // The money may well have been taken.
      if (!isLostReply(message)) return fail('', message)
      // Without a reply there is no platform order number to poll, so endPayment has just our
      // outTradeNo to go by.
      return endPayment({ outTradeNo, platformOrderNo: null }, amount, uncertain, leave)
    }
    const { orderNo, channel = chosen, paySuccess, needQuery } = reply.data
    const payment = { outTradeNo, platformOrderNo: orderNo }
    // The channel named by a query wins over that of the first reply; the one chosen for the sale
    // is the last resort.
    const report = (paidBy: PaymentChannel = channel) => {
      succeed('支付成功')
      onPaid({ channel: paidBy, amount, payment })
    }
    if (paySuccess) return report()
    if (!needQuery) return fail('', '支付失败，请重试')

    ElMessage.info('正在处理支付...')
    const begun = performance.now()
    // The time spent on queries counts towards the 20 seconds, so with pauses of 2 seconds there
    // are at most about ten. A failed query proves nothing about the payment, so the loop goes on.
    while (performance.now() - begun < pollTime) {
      await pause(pollInterval)
      const state = await queryGatewayPaymentOrder(orderNo)
      if (!state.success) continue
      if (state.data.status === 'success') return report(state.data.channel)
      if (['failed', 'closed'].includes(state.data.status)) return fail('', '支付失败')
    }
    // The guest may have confirmed since the last poll, so the state is read once more before
    // endPayment.
    const last = await queryGatewayPaymentOrder(orderNo)
    if (last.success && last.data.status === 'success') return report(last.data.channel)
    const outcome = await endPayment(payment, amount, uncertain, leave)
    if (outcome === 'paid') report()
    if (outcome === 'closed') {
      const message = '支付超时，订单已关闭，请确认未扣款后重新收款'
      ElMessage.warning({ message, duration: 10_000, showClose: true })
    }
    return outcome
  }

  async function handleBarcodeSubmit() {
    if (barcodeSubmitting.value) return
    const code = barcodeInput.value.trim()
    if (!code) return refuse('请输入或扫描付款码')
    if (code.length < 16 || code.length > 24) {
      barcodeInput.value = ''
      return refuse('付款码格式不正确，请重新扫描')
    }
    barcodeSubmitting.value = true
    try {
      const charge = { outTradeNo: generateOrderNo(), orderNo: soldOrderNo, amount }
      await beginCharge(charge)
      // A known outcome ends the charge; an unknown one, or an error thrown by collect, leaves it
      // begun.
      if ((await collect(code, charge)) === 'unknown') onUnclear()
      else endCharge(charge.outTradeNo)
    } catch (error) {
      failWithError('付款码支付失败: ', error)
    } finally {
      barcodeInput.value = ''
      barcodeSubmitting.value = false
    }
  }

  return { barcodeInput, barcodeSubmitting, handleBarcodeSubmit }
}
