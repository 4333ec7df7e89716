import { ElMessage } from 'element-plus'
import { ref } from 'vue'
import { messageOf } from '@/common/error'
import { fail, refuse, succeed } from '@/ui/core/actions'
import { generateOrderNo } from '@/ui/core/orderNo'
import {
  closeGatewayPaymentOrder,
  gatewayMicropay,
  queryGatewayPaymentOrder,
  type PaymentChannel,
} from '@/ui/core/paymentGateway'
import type { PaidOnline } from './useCheckout'

const rounds = 10
const roundTime = 2000

const uncertain = '支付超时，请务必核实该笔支付状态后再手动结账'

/** A charge whose answer was lost may well have taken the money. */
const isLostReply = (message: string) =>
  /^(请求超时|请求失败|解析响应失败|与主程序的连接已中断)/.test(message)

const pause = (time: number) => new Promise((resolve) => setTimeout(resolve, time))

const warn = (message: string) => ElMessage.warning({ message, duration: 10_000, showClose: true })

/** Charges the customer's pay code, as the scan box reads it. */
export function useBarcodePayment(
  chosen: PaymentChannel,
  amount: number,
  body: string,
  onPaid: (paid: PaidOnline) => void,
) {
  const barcodeInput = ref('')
  const barcodeSubmitting = ref(false)

  async function charge(authCode: string) {
    const outTradeNo = generateOrderNo()
    const reply = await gatewayMicropay(outTradeNo, authCode, amount, body)
    if (!reply.success) {
      const message = reply.message || '付款码支付失败'
      return void (isLostReply(message) ? warn(uncertain) : fail('', message))
    }
    const { orderNo, channel = chosen, paySuccess, needQuery } = reply.data
    const report = (paidBy: PaymentChannel = channel) => {
      succeed('支付成功')
      onPaid({ channel: paidBy, amount, payment: { outTradeNo, platformOrderNo: orderNo } })
    }
    if (paySuccess) return report()
    if (!needQuery) return fail('', '支付失败，请重试')

    ElMessage.info('正在处理支付...')
    for (let round = 0; round <= rounds; round++) {
      if (round < rounds) await pause(roundTime)
      const state = await queryGatewayPaymentOrder(orderNo)
      if (!state.success) continue
      if (state.data.status === 'success') return report(state.data.channel)
      if (round < rounds && ['failed', 'closed'].includes(state.data.status)) {
        return fail('', '支付失败')
      }
    }
    const closed = await closeGatewayPaymentOrder(orderNo)
    warn(closed.success ? '支付超时，订单已关闭，请确认未扣款后重新收款' : uncertain)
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
      await charge(code)
    } catch (error) {
      fail('付款码支付失败: ', messageOf(error))
    } finally {
      barcodeInput.value = ''
      barcodeSubmitting.value = false
    }
  }

  return { barcodeInput, barcodeSubmitting, handleBarcodeSubmit }
}
