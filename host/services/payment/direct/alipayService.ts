import { sign, verify } from 'node:crypto'
import { messageOf } from '@/common/error'
import { isRecord, readRecord } from '@/common/json'
import { formatAmount } from '@/common/money'
import { formatLocalDateTime } from '@/common/time'
import {
  PaymentService,
  type CreatedOrder,
  type Fields,
  type FoundOrder,
  type OrderRequest,
  type PaymentState,
  type Refund,
  type RefundRequest,
  type Result,
} from './paymentService'

interface AlipayConfig {
  appId: string
  privateKey: string
  alipayPublicKey: string
  notifyUrl: string
  signType: string
  sandbox: boolean
  gatewayUrl: string
  sandboxGatewayUrl: string
}

type Reply = Record<string, string>

const GRANTED = '10000'
const NO_SUCH_TRADE = '40004'

const states = new Map<string | undefined, PaymentState>([
  ['WAIT_BUYER_PAY', 'pending'],
  ['TRADE_CLOSED', 'closed'],
  ['TRADE_SUCCESS', 'success'],
  ['TRADE_FINISHED', 'success'],
])

function amountText(yuan: number): string {
  if (!Number.isFinite(yuan)) throw new Error('金额必须是数字')
  return formatAmount(yuan)
}

function granted(reply: Reply, failure: string): Reply {
  if (reply.code === GRANTED) return reply
  throw new Error(reply.sub_msg || reply.msg || failure)
}

/** Alipay's face-to-face payments by QR code. */
export class AlipayService extends PaymentService<AlipayConfig> {
  private readonly appId = this.config.appId ?? ''
  private readonly privateKey = this.config.privateKey ?? ''
  private readonly alipayPublicKey = this.config.alipayPublicKey ?? ''
  private readonly notifyUrl = this.config.notifyUrl ?? ''
  private readonly signType = this.config.signType || 'RSA2'
  private readonly digest = this.signType === 'RSA2' ? 'sha256' : 'sha1'
  private readonly gatewayUrl = this.config.sandbox
    ? this.config.sandboxGatewayUrl || 'https://openapi-sandbox.dl.alipaydev.com/gateway.do'
    : this.config.gatewayUrl || 'https://openapi.alipay.com/gateway.do'
  private readonly version = '1.0'
  private readonly format = 'JSON'
  private readonly charset = 'utf-8'

  override init(): Result {
    return this.attempt('初始化', () => {
      this.checkConfig(['appId', 'privateKey', 'alipayPublicKey'])
      this.initialized = true
      this.log('info', '支付宝支付服务初始化成功', { appId: this.appId })
    })
  }

  override createOrder(order: OrderRequest): Result<CreatedOrder> {
    return this.attempt('创建订单', async () => {
      const { orderNo, amount, subject, body } = order
      const trade = {
        out_trade_no: orderNo,
        total_amount: amountText(amount),
        subject: subject || '餐饮订单',
        body: body || '',
        timeout_express: '10m',
      }
      const reply = await this.call('alipay.trade.precreate', trade, { notify_url: this.notifyUrl })
      const { qr_code, out_trade_no } = granted(reply, '创建订单失败')
      this.log('info', '创建支付宝订单成功', { orderNo, amount })
      return { orderNo, qrcodeUrl: qr_code, tradeNo: out_trade_no }
    })
  }

  override queryOrder(orderNo: string): Result<FoundOrder> {
    return this.attempt<FoundOrder>('查询订单', async () => {
      const reply = await this.call('alipay.trade.query', { out_trade_no: orderNo })
      if (reply.code === NO_SUCH_TRADE) return { orderNo, status: 'not_exist' }
      const trade = granted(reply, '查询订单失败')
      return {
        orderNo,
        tradeNo: trade.trade_no,
        status: this.mapTradeStatus(trade.trade_status),
        paidAmount: Number(trade.total_amount),
        payTime: trade.send_pay_date,
      }
    })
  }

  override closeOrder(orderNo: string): Result {
    return this.attempt('关闭订单', async () => {
      granted(await this.call('alipay.trade.close', { out_trade_no: orderNo }), '关闭订单失败')
      this.log('info', '关闭订单成功', { orderNo })
    })
  }

  override async refund(request: RefundRequest): Result<Refund> {
    const { orderNo, refundNo, refundAmount, reason } = request
    return this.attempt('申请退款', async () => {
      const reply = await this.call('alipay.trade.refund', {
        out_trade_no: orderNo,
        refund_amount: amountText(refundAmount),
        out_request_no: refundNo,
        refund_reason: reason || '用户退款',
      })
      const { refund_fee, trade_no } = granted(reply, '退款失败')
      this.log('info', '申请退款成功', { orderNo, refundAmount })
      return { refundNo, refundAmount: Number(refund_fee), tradeNo: trade_no }
    })
  }

  override queryRefund(refundNo: string): Result<Refund> {
    return this.attempt('查询退款', async () => {
      const reply = await this.call('alipay.trade.fastpay.refund.query', {
        out_request_no: refundNo,
      })
      const { refund_amount, refund_status } = granted(reply, '查询退款失败')
      return { refundNo, refundAmount: Number(refund_amount), status: refund_status }
    })
  }

  override verifyCallback(notification: Fields, signature: string): boolean {
    try {
      const text = Buffer.from(this.sortAndJoin({ ...notification, sign: '', sign_type: '' }))
      const result = verify(
        this.digest,
        text,
        this.alipayPublicKey,
        Buffer.from(signature, 'base64'),
      )
      this.log('info', '验证回调签名', { result })
      return result
    } catch (error) {
      this.log('error', '验证签名失败', { error: messageOf(error) })
      return false
    }
  }

  generateSign(parameters: Fields): string {
    const text = Buffer.from(this.sortAndJoin(parameters))
    return sign(this.digest, text, this.privateKey).toString('base64')
  }

  readonly formatDate = formatLocalDateTime

  mapTradeStatus(status?: string): PaymentState {
    return states.get(status) ?? 'unknown'
  }

  private async call(method: string, content: object, further: Reply = {}): Promise<Reply> {
    const parameters = {
      app_id: this.appId,
      method,
      format: this.format,
      charset: this.charset,
      sign_type: this.signType,
      timestamp: this.formatDate(new Date()),
      version: this.version,
      ...further,
      biz_content: JSON.stringify(content),
    }
    const query = new URLSearchParams({ ...parameters, sign: this.generateSign(parameters) })
    const { text } = await this.exchange(`${this.gatewayUrl}?${query}`, { method: 'POST' })
    const key = `${method.replaceAll('.', '_')}_response`
    const reply = readRecord(text)[key]
    if (!isRecord(reply)) throw new Error(`应答中缺少 ${key}`)
    return reply as Reply
  }
}
