/* eslint @typescript-eslint/no-unused-vars: ["error", { "argsIgnorePattern": "^_" }] */
import { createHash } from 'node:crypto'
import { messageOf } from '@/common/error'
import { toFen, toYuan } from '@/common/money'
import { httpRequest, type HttpReply, type HttpRequest } from '@/host/utils/http'
import { generateNonce, generateTimestamp } from './nonce'

export interface OrderRequest {
  orderNo: string
  amount: number
  subject?: string
  body?: string
}

export interface RefundRequest {
  orderNo: string
  refundNo: string
  totalAmount: number
  refundAmount: number
  reason?: string
}

export type PaymentState =
  'pending' | 'success' | 'closed' | 'refunded' | 'failed' | 'not_exist' | 'unknown'

export interface CreatedOrder {
  orderNo: string
  qrcodeUrl: string
  tradeNo?: string
}

export interface FoundOrder {
  orderNo: string
  status: PaymentState
  tradeNo?: string
  paidAmount?: number
  payTime?: string
}

export interface Refund {
  refundNo: string
  refundAmount?: number
  /** In the provider's own words. */
  status?: string
  tradeNo?: string
  refundId?: string
}

interface Failure {
  success: false
  error: string
  action: string
}

export type Result<Data = void> = Promise<{ success: true; data: Data } | Failure>

export type Fields = Record<string, string | number | boolean | null | undefined>

const TIME_LIMIT = 10_000

const missing = (operation: string) => new Error(`子类必须实现 ${operation} 方法`)

/**
 * What the clients share that talk straight to a provider, with the merchant's own credentials.
 * The till's payments go through the relay: nothing creates one of these yet. Amounts are yuan.
 */
export class PaymentService<Config extends object = object> {
  initialized = false

  constructor(readonly config: Partial<Config> = {}) {}

  async init(): Result {
    throw missing('init')
  }

  async createOrder(_order: OrderRequest): Result<CreatedOrder> {
    throw missing('createOrder')
  }

  async queryOrder(_orderNo: string): Result<FoundOrder> {
    throw missing('queryOrder')
  }

  async closeOrder(_orderNo: string): Result {
    throw missing('closeOrder')
  }

  /** Called without its request it fails outright: no record could say which refund has failed. */
  async refund(_request: RefundRequest): Result<Refund> {
    throw missing('refund')
  }

  async queryRefund(_refundNo: string): Result<Refund> {
    throw missing('queryRefund')
  }

  verifyCallback(_notification: object, _signature?: unknown): boolean {
    throw missing('verifyCallback')
  }

  readonly generateNonce = generateNonce
  readonly generateTimestamp = generateTimestamp
  readonly yuanToFen = toFen
  readonly fenToYuan = toYuan

  md5(text: string): string {
    return createHash('md5').update(text).digest('hex')
  }

  sha256(text: string): string {
    return createHash('sha256').update(text).digest('hex')
  }

  /** The text that a signature covers: sorted by character code, and not escaped. */
  sortAndJoin(fields: Fields, filterEmpty = true): string {
    return Object.keys(fields)
      .sort()
      .filter((name) => !filterEmpty || (fields[name] ?? '') !== '')
      .map((name) => `${name}=${fields[name]}`)
      .join('&')
  }

  log(level: 'info' | 'warn' | 'error', message: string, data: object = {}): void {
    const time = new Date().toISOString()
    console.log(`[${time}] [${level.toUpperCase()}] [${this.constructor.name}] ${message}`, data)
  }

  checkConfig(required: (keyof Config)[]): void {
    const absent = required.filter((name) => !this.config[name])
    if (absent.length) throw new Error(`缺少必需的配置字段: ${absent.join(', ')}`)
  }

  handleError(failure: unknown, action: string): Failure {
    const error = messageOf(failure)
    this.log('error', `${action}失败`, { error, stack: (failure as Error | undefined)?.stack })
    return { success: false, error, action }
  }

  /** Completes with what `work` gives, or with the failure record of the action. */
  protected async attempt<Data>(action: string, work: () => Data | Promise<Data>): Result<Data> {
    try {
      const data = await work()
      return { success: true, ...(data !== undefined && { data }) } as { success: true; data: Data }
    } catch (error) {
      return this.handleError(error, action)
    }
  }

  /** A status outside 2xx fails, with what `reasonOf` finds in the reply's body. */
  protected async exchange(
    url: string | URL,
    request: Omit<HttpRequest, 'idleTimeout'>,
    reasonOf?: (body: string) => string,
  ): Promise<HttpReply> {
    const reply = await httpRequest(url, { ...request, idleTimeout: TIME_LIMIT })
    if (reply.status >= 200 && reply.status < 300) return reply
    throw new Error((reply.text && reasonOf?.(reply.text)) || `请求失败: HTTP ${reply.status}`)
  }
}
