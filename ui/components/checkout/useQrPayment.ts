import { ElMessage, ElMessageBox } from 'element-plus'
import { onScopeDispose, ref } from 'vue'
import { messageOf } from '@/common/error'
import type { PaymentResult } from '@/host/bridge/events'
import { fail, succeed } from '@/ui/core/actions'
import { useCustomerScreen } from '@/ui/core/customerScreen'
import { confirmAction } from '@/ui/core/dialogs'
import { generateOrderNo } from '@/ui/core/orderNo'
import {
  closeGatewayPaymentOrder,
  createGatewayPaymentOrder,
  generateQRCode,
  onGatewayPaymentResult,
  paymentScreen,
  queryGatewayPaymentOrder,
  type PaymentChannel,
} from '@/ui/core/paymentGateway'
import { endPayment } from './endPayment'
import type { PaidOnline } from './useCheckout'

const lifetimeSeconds = 300
const pollInterval = 3000
const reportDelay = 1500

type Status = 'creating' | 'pending' | 'success' | 'failed' | 'closed' | 'refused'

/** One payment by the merchant's QR code, from the gateway order to its outcome. */
export function useQrPayment(
  channel: PaymentChannel,
  amount: number,
  onPaid: (paid: PaidOnline) => void,
) {
  const screen = useCustomerScreen()
  const status = ref<Status>('creating')
  const qrCode = ref('')
  const error = ref('')
  const secondsLeft = ref(lifetimeSeconds)

  let outTradeNo = ''
  let platformOrderNo: string | null = null
  let attempt = 0
  let reported = false
  let countdown = 0
  let poll = 0
  let report = 0

  function stop() {
    window.clearInterval(countdown)
    window.clearInterval(poll)
    // The question whether the customer has paid may still stand there.
    ElMessageBox.close()
  }

  /** A success that was seen once is reported once, whatever is pressed meanwhile. */
  function reportPaid(payment: PaidOnline['payment'] = { outTradeNo, platformOrderNo }) {
    window.clearTimeout(report)
    if (reported) return
    reported = true
    onPaid({ channel, amount, payment })
  }

  /** Takes the code back. One that was paid at the last moment still counts. */
  async function endCode(warning: string) {
    if (!platformOrderNo) return 'closed'
    void screen.showIdle()
    const outcome = await endPayment({ outTradeNo, platformOrderNo }, amount, warning)
    // Said here, a success would seem to be that of the next guest.
    if (outcome === 'paid') reportPaid()
    return outcome
  }

  function handleStatus(next: PaymentResult['status']) {
    if (status.value !== 'pending') return
    // Any other status leaves the code payable, so the wait goes on.
    if (next !== 'success' && next !== 'failed' && next !== 'closed') return
    const success = next === 'success'
    status.value = next
    stop()
    if (success) succeed('支付成功！')
    else fail('', next === 'failed' ? '支付失败' : '订单已关闭')
    void screen.showPaymentComplete({
      success,
      amount,
      payMethod: channel,
      message: success ? '支付成功，感谢惠顾！' : '支付失败，请重试',
    })
    if (success) report = window.setTimeout(reportPaid, reportDelay)
  }

  async function pollOnce() {
    const asked = platformOrderNo
    if (!asked) return
    const reply = await queryGatewayPaymentOrder(asked)
    if (reply.success && asked === platformOrderNo) handleStatus(reply.data.status)
  }

  async function tick() {
    secondsLeft.value--
    if (secondsLeft.value > 0) return
    stop()
    // The customer may have paid in the last moment.
    await pollOnce()
    if (status.value !== 'pending') return
    status.value = 'closed'
    ElMessage.warning('订单已超时')
    await endCode('超时关单失败，顾客二维码可能仍有效，请人工核对是否收到该笔付款')
  }

  async function create() {
    stop()
    const run = ++attempt
    if (platformOrderNo) void closeGatewayPaymentOrder(platformOrderNo)
    outTradeNo = generateOrderNo()
    platformOrderNo = null
    status.value = 'creating'
    error.value = ''
    qrCode.value = ''
    secondsLeft.value = lifetimeSeconds

    const reply = await createGatewayPaymentOrder(outTradeNo, channel, amount)
    if (run !== attempt) {
      // Nobody waits for this code any more, and it must not take money.
      if (reply.success) void closeGatewayPaymentOrder(reply.data.orderNo)
      return
    }
    try {
      if (!reply.success) throw new Error(reply.message || '创建支付订单失败')
      platformOrderNo = reply.data.orderNo
      if (!reply.data.qrcodeUrl) throw new Error('未获取到支付二维码')
      const picture = await generateQRCode(reply.data.qrcodeUrl, 280)
      if (run !== attempt) return
      qrCode.value = picture
    } catch (failure) {
      status.value = 'refused'
      error.value = messageOf(failure) || '创建支付订单失败，请检查在线支付配置'
      return fail('', error.value)
    }
    status.value = 'pending'
    void screen.showPayment(paymentScreen(channel, amount, qrCode.value))
    countdown = window.setInterval(tick, 1000)
    poll = window.setInterval(pollOnce, pollInterval)
  }

  // Anybody may have sent a pushed result: it is only a reason to ask at once.
  const unsubscribe = onGatewayPaymentResult(({ orderNo }) => {
    if (status.value === 'pending' && orderNo === platformOrderNo) void pollOnce()
  })

  async function confirmByHand() {
    const choice = { title: '手动确认', confirm: '已完成支付', autofocus: false }
    if (!(await confirmAction('请确认顾客已完成支付', choice)) || status.value !== 'pending') return
    stop()
    status.value = 'success'
    const outcome = await endCode(
      '网关订单关闭失败，顾客二维码可能仍有效，请提醒顾客勿再扫码并在平台侧核对',
    )
    // An order that could be closed was never paid: a refund must not look for money there.
    reportPaid(outcome === 'closed' ? null : undefined)
  }

  /** Ends the wait. A payment already seen is reported instead. */
  function leave() {
    if (status.value === 'success') return reportPaid()
    attempt++
    stop()
    if (status.value === 'pending' || status.value === 'refused') {
      void endCode('支付订单关闭失败，顾客二维码可能仍有效，请人工核对是否收到付款')
    }
    status.value = 'closed'
  }

  onScopeDispose(() => {
    unsubscribe()
    if (!reported) leave()
  })

  void create()
  return { status, qrCode, error, secondsLeft, create, confirmByHand, reportPaid, leave }
}
