/*
 * Creates, queries, closes and refunds payments, and checks the signatures of notifications. Each
 * public operation picks its version by `useV3`, then works inside `attempt`, where a thrown error
 * becomes a failed result that carries the operation's label. Version 3 calls go through
 * `requestV3`, as JSON with an RSA signature; version 2 calls go through `requestV2`, as XML with
 * an MD5 signature. The one piece of state that changes the checks is the platform's key: unless
 * it is configured, `init` has to download it before a version 3 notification can pass.
 */
import { timingSafeEqual } from 'node:crypto'
import { messageOf } from '@/common/error'
import { readRecord } from '@/common/json'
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
import { WechatPayV3Signer, type Pem } from './wechatPayV3Signer'
import { objectToXml, xmlToObject } from './wechatXml'

interface WechatPayConfig {
  appId: string
  mchId: string
  /** Signs in version 2. */
  apiKey: string
  /** Decrypts the platform's certificates in version 3. */
  apiV3Key: string
  /**
   * Sent with each version 3 request, to tell the platform which of the merchant's certificates
   * fits the signature.
   */
  serialNo: string
  /**
   * Text must contain a PEM header, or `init` fails; a Buffer is not looked into there.
   */
  privateKey: Pem
  /**
   * When this is given, `init` skips the download.
   */
  platformPublicKey: string
  notifyUrl: string
  apiBaseUrl: string
  /**
   * Only an explicit false selects version 2; leaving it out means version 3.
   */
  useV3: boolean
}

interface Transaction {
  transaction_id?: string
  trade_state?: string
  success_time?: string
  /**
   * Both in fen, the hundredth part of a yuan.
   */
  amount: { total: number; payer_total?: number }
}

interface Certificate {
  serial_no: string
  /**
   * The ciphertext is base64, with the authentication tag as its last 16 bytes.
   */
  encrypt_certificate: { associated_data: string; nonce: string; ciphertext: string }
}

type Headers = Record<string, string | string[] | undefined>

/**
 * Both versions share these states. A state that is absent here, or a reply without one, is mapped
 * to `unknown`.
 */
const states = new Map<string | undefined, PaymentState>([
  ['SUCCESS', 'success'],
  ['REFUND', 'refunded'],
  ['NOTPAY', 'pending'],
  ['USERPAYING', 'pending'],
  ['CLOSED', 'closed'],
  ['REVOKED', 'closed'],
  ['PAYERROR', 'failed'],
])

/**
 * Encoding keeps the number within one segment of the path: `S|1/` becomes `S%7C1%2F`.
 */
const orderPath = (orderNo: string) =>
  `/v3/pay/transactions/out-trade-no/${encodeURIComponent(orderNo)}`

/**
 * Gives all three values or nothing, so that callers have one test for whether a message is
 * signed. The names are looked up in lower case, as Node delivers them.
 */
function signatureIn(headers: Headers) {
  const [signature, timestamp, nonce] = ['signature', 'timestamp', 'nonce'].map((name) =>
    String(headers[`wechatpay-${name}`] ?? ''),
  )
  return signature && timestamp && nonce ? { signature, timestamp, nonce } : undefined
}

/**
 * Prefers the message to the code: `{"code":"PARAM_ERROR","message":"参数错误"}` gives 参数错误, while an
 * HTML error page gives the default.
 */
function reasonOf(body: string): string {
  const { message, code } = readRecord(body)
  return String(message || code || 'V3请求失败')
}

/** WeChat Pay's payments by QR code, in version 3 of its API or in version 2. */
export class WechatPayService extends PaymentService<WechatPayConfig> {
  /**
   * These initialisers run after the base constructor, which must have set `config` by then.
   */
  private readonly appId = this.config.appId ?? ''
  private readonly mchId = this.config.mchId ?? ''
  private readonly apiKey = this.config.apiKey ?? ''
  private readonly apiV3Key = this.config.apiV3Key ?? ''
  private readonly serialNo = this.config.serialNo ?? ''
  private readonly privateKey = this.config.privateKey ?? ''
  /**
   * The only one of these that is not readonly, since `downloadPlatformCertificates` fills it in
   * later.
   */
  private platformPublicKey = this.config.platformPublicKey ?? ''
  private readonly notifyUrl = this.config.notifyUrl ?? ''
  /**
   * With `||` an empty address falls back to the public host too, which `??` would not do.
   */
  private readonly apiBaseUrl = this.config.apiBaseUrl || 'https://api.mch.weixin.qq.com'
  private readonly useV3 = this.config.useV3 !== false

  override init(): Result {
    return this.attempt('初始化', async () => {
      if (this.useV3) {
        this.checkConfig(['appId', 'mchId', 'apiV3Key', 'serialNo', 'privateKey'])
        if (typeof this.privateKey === 'string' && !this.privateKey.includes('-----BEGIN'))
          throw new Error('私钥格式不正确，需要PEM格式')
        // The download logs its own errors, so `init` can succeed without a platform key;
        // `verifyCallbackV3` then answers false.
        if (!this.platformPublicKey) await this.downloadPlatformCertificates()
      } else {
        this.checkConfig(['appId', 'mchId', 'apiKey'])
      }
      // Reached only when the checks above have passed, so a bad configuration leaves the flag
      // unset.
      this.initialized = true
      this.log('info', '微信支付服务初始化成功', {
        mchId: this.mchId,
        version: this.useV3 ? 'V3' : 'V2',
      })
    })
  }

  override createOrder(order: OrderRequest): Result<CreatedOrder> {
    return this.useV3 ? this.createOrderV3(order) : this.createOrderV2(order)
  }

  override queryOrder(orderNo: string): Result<FoundOrder> {
    return this.useV3 ? this.queryOrderV3(orderNo) : this.queryOrderV2(orderNo)
  }

  override closeOrder(orderNo: string): Result {
    if (this.useV3) return this.closeOrderV3(orderNo)
    return this.attempt('关闭订单(V2)', async () => {
      await this.requestV2('/pay/closeorder', this.aboutOrder(orderNo), '关闭订单失败')
      this.log('info', '关闭订单成功(V2)', { orderNo })
    })
  }

  override refund(request: RefundRequest): Result<Refund> {
    if (this.useV3) return this.refundV3(request)
    // Thrown inside `attempt`, so the caller gets a failed result like any other, and no request
    // is sent.
    return this.attempt('申请退款(V2)', () => {
      throw new Error('V2退款需要商户证书，请使用V3版本')
    })
  }

  override queryRefund(refundNo: string): Result<Refund> {
    if (this.useV3) return this.queryRefundV3(refundNo)
    return this.attempt('查询退款(V2)', () => {
      throw new Error('请使用V3版本查询退款')
    })
  }

  /**
   * A version 3 client that is given no headers falls through to the version 2 check, which
   * refuses when no apiKey is configured.
   */
  override verifyCallback(notification: object, headers?: Headers): boolean {
    return this.useV3 && headers
      ? this.verifyCallbackV3(headers, JSON.stringify(notification))
      : this.verifyCallbackV2(notification as Fields)
  }

  /**
   * Serves notifications and the replies in `requestV3` alike. A missing header or an unusable key
   * gives false, not an exception.
   */
  verifyCallbackV3(headers: Headers, body: string): boolean {
    try {
      const signed = signatureIn(headers)
      const { platformPublicKey } = this
      return !!signed && WechatPayV3Signer.verifySignature({ ...signed, body, platformPublicKey })
    } catch (error) {
      this.log('error', 'V3回调验签失败', { error: messageOf(error) })
      return false
    }
  }

  /** Takes `sign` out of the notification. */
  verifyCallbackV2(notification: Fields): boolean {
    // Read before the deletion, since a signature does not cover itself. A missing `sign` becomes
    // the text `undefined`, 9 bytes against the 32 of an MD5 in hex, and is refused.
    const given = Buffer.from(String(notification.sign))
    delete notification.sign
    // Anybody can sign with an empty key.
    if (!this.apiKey) return false
    const expected = Buffer.from(this.generateSignV2(notification))
    // `timingSafeEqual` throws on unequal lengths, so they are compared first.
    return given.length === expected.length && timingSafeEqual(given, expected)
  }

  mapTradeState(state?: string): PaymentState {
    return states.get(state) ?? 'unknown'
  }

  createOrderV3(order: OrderRequest): Result<CreatedOrder> {
    return this.attempt('创建订单(V3)', async () => {
      const { orderNo, amount, subject } = order
      const reply = await this.requestV3<{ code_url?: string }>(
        '/v3/pay/transactions/native',
        'POST',
        {
          appid: this.appId,
          mchid: this.mchId,
          description: subject || '餐饮订单',
          out_trade_no: orderNo,
          notify_url: this.notifyUrl,
          amount: { total: this.yuanToFen(amount), currency: 'CNY' },
        },
      )
      // A reply can succeed and still hold no code, and without one the customer has nothing to
      // scan.
      if (!reply.code_url) throw new Error('未获取到支付二维码')
      this.log('info', '创建微信支付订单成功(V3)', { orderNo, amount })
      return { orderNo, qrcodeUrl: reply.code_url }
    })
  }

  queryOrderV3(orderNo: string): Result<FoundOrder> {
    return this.attempt('查询订单(V3)', async () => {
      const path = `${orderPath(orderNo)}?mchid=${encodeURIComponent(this.mchId)}`
      const reply = await this.requestV3<Transaction>(path, 'GET')
      // `||` passes over a payer_total of 0 as well as a missing one: 0 with a total of 1999 gives
      // 19.99.
      return {
        orderNo,
        tradeNo: reply.transaction_id,
        status: this.mapTradeState(reply.trade_state),
        paidAmount: this.fenToYuan(reply.amount.payer_total || reply.amount.total),
        payTime: reply.success_time,
      }
    })
  }

  closeOrderV3(orderNo: string): Result {
    return this.attempt('关闭订单(V3)', async () => {
      await this.requestV3(`${orderPath(orderNo)}/close`, 'POST', { mchid: this.mchId })
      this.log('info', '关闭订单成功(V3)', { orderNo })
    })
  }

  /**
   * The request is taken apart outside `attempt`, so a missing one rejects the promise; `async`
   * keeps that from being a synchronous throw.
   */
  async refundV3(request: RefundRequest): Result<Refund> {
    const { orderNo, refundNo, refundAmount, totalAmount, reason } = request
    return this.attempt('申请退款(V3)', async () => {
      // The API counts in whole fen: a refund of 5 from 19.99 is sent as 500 and 1999.
      const [refund, total] = [this.yuanToFen(refundAmount), this.yuanToFen(totalAmount)]
      const reply = await this.requestV3<{ status: string; refund_id: string }>(
        '/v3/refund/domestic/refunds',
        'POST',
        {
          out_trade_no: orderNo,
          out_refund_no: refundNo,
          reason: reason || '用户退款',
          amount: { refund, total, currency: 'CNY' },
        },
      )
      return { refundNo, status: reply.status, refundId: reply.refund_id }
    })
  }

  queryRefundV3(refundNo: string): Result<Refund> {
    return this.attempt('查询退款(V3)', async () => {
      const path = `/v3/refund/domestic/refunds/${encodeURIComponent(refundNo)}`
      const reply = await this.requestV3<{ status: string; amount: { refund: number } }>(
        path,
        'GET',
      )
      return { refundNo, status: reply.status, refundAmount: this.fenToYuan(reply.amount.refund) }
    })
  }

  async requestV3<Reply>(path: string, method: string, record?: object): Promise<Reply> {
    const address = new URL(this.apiBaseUrl + path)
    // The signature covers the path and query as `URL` writes them, including any path in the base
    // address, so they are taken from the same object that is sent.
    const url = address.pathname + address.search
    // Serialised once, so that the signed text and the sent text are the same. Without a record it
    // stays undefined, and the signer signs an empty body.
    const body = record && JSON.stringify(record)
    const { mchId, serialNo, privateKey } = this
    const request = { method, url, mchId, serialNo, privateKey, body }
    const headers = {
      'Content-Type': 'application/json',
      Accept: 'application/json',
      Authorization: WechatPayV3Signer.generateAuthorization(request).authorization,
      'User-Agent': 'Mensaro-System/1.0',
    }
    const reply = await this.exchange(address, { method, headers, body }, reasonOf)
    // The certificate download itself runs before any key is known, so its reply skips this check.
    const canVerify = this.platformPublicKey && signatureIn(reply.headers)
    if (canVerify && !this.verifyCallbackV3(reply.headers, reply.text))
      this.log('warn', 'V3应答验签失败', { url })
    // Closing an order is answered with no body, which `JSON.parse` would reject.
    return reply.text ? JSON.parse(reply.text) : ({} as Reply)
  }

  /**
   * Errors end here in the log. The key then stays empty, and the next `init` tries again.
   */
  async downloadPlatformCertificates(): Promise<void> {
    try {
      const reply = await this.requestV3<{ data?: Certificate[] }>('/v3/certificates', 'GET')
      const [first] = reply.data ?? []
      if (!first) return
      const { associated_data, nonce, ciphertext } = first.encrypt_certificate
      // What comes out is a certificate, which `verify` takes in place of a bare public key.
      this.platformPublicKey = WechatPayV3Signer.decryptAES256GCM(
        associated_data,
        nonce,
        ciphertext,
        this.apiV3Key,
      )
      this.log('info', '下载平台证书成功', { serialNo: first.serial_no })
    } catch (error) {
      this.log('error', '下载平台证书失败', { error: messageOf(error) })
    }
  }

  createOrderV2(order: OrderRequest): Result<CreatedOrder> {
    return this.attempt('创建订单(V2)', async () => {
      const { orderNo, amount, subject, body } = order
      const fields = {
        nonce_str: this.generateNonce(),
        body: subject || body || '餐饮订单',
        out_trade_no: orderNo,
        total_fee: this.yuanToFen(amount),
        spbill_create_ip: '127.0.0.1',
        notify_url: this.notifyUrl,
        trade_type: 'NATIVE',
      }
      const reply = await this.requestV2('/pay/unifiedorder', fields, '创建订单失败')
      this.log('info', '创建微信支付订单成功(V2)', { orderNo, amount })
      return { orderNo, qrcodeUrl: reply.code_url, tradeNo: reply.prepay_id }
    })
  }

  queryOrderV2(orderNo: string): Result<FoundOrder> {
    return this.attempt('查询订单(V2)', async () => {
      const fields = this.aboutOrder(orderNo)
      const reply = await this.requestV2('/pay/orderquery', fields, '查询订单失败')
      // XML values arrive as text, so the total is converted first: `1999` becomes 19.99, and a
      // missing total counts as 0.
      return {
        orderNo,
        tradeNo: reply.transaction_id,
        status: this.mapTradeState(reply.trade_state),
        paidAmount: this.fenToYuan(Number(reply.total_fee ?? 0)),
        payTime: reply.time_end,
      }
    })
  }

  private aboutOrder(orderNo: string): Fields {
    return { out_trade_no: orderNo, nonce_str: this.generateNonce() }
  }

  /**
   * Signs the complete record and only then adds `sign`, so the fields signed are the fields sent.
   * A reply must report success twice, for the exchange and for the operation; otherwise the most
   * specific reason it offers is thrown, with `failure` as the last resort.
   */
  private async requestV2(path: string, fields: Fields, failure: string) {
    const record = { appid: this.appId, mch_id: this.mchId, ...fields }
    const { text } = await this.exchange(this.apiBaseUrl + path, {
      method: 'POST',
      headers: { 'Content-Type': 'application/xml' },
      body: objectToXml({ ...record, sign: this.generateSignV2(record) }),
    })
    const reply = xmlToObject(text)
    if (reply.return_code === 'SUCCESS' && reply.result_code === 'SUCCESS') return reply
    throw new Error(reply.err_code_des || reply.return_msg || failure)
  }

  /**
   * The key goes behind the sorted fields, never among them: `appid=wx1&total_fee=1999&key=v2-key`
   * is hashed and put in capitals.
   */
  generateSignV2(fields: Fields): string {
    return this.md5(`${this.sortAndJoin(fields)}&key=${this.apiKey}`).toUpperCase()
  }

  readonly objectToXml = objectToXml
  readonly xmlToObject = xmlToObject
}
