import type { Id } from '@/common/id'
import type { PaymentChannel, PaymentResult } from '@/host/bridge/events'
import { get, query, run } from '@/host/db'

/** A payment that the relay accepted: `orderNo` is the relay's number, `outTradeNo` the store's. */
interface PaymentRecord {
  orderNo: string
  outTradeNo: string
  channel: PaymentChannel | null
  amount: number
  status: PaymentResult['status']
  qrcodeUrl: string | null
  tradeNo: string | null
  payTime: string | null
  /** UTC. */
  createdAt: string
}

export function addRecord(record: Partial<PaymentRecord> & { localOrderId?: Id }): void {
  run(
    `INSERT INTO online_payment_orders (order_no, platform_order_no, local_order_id, channel,
       amount, status, qrcode_url, trade_no, pay_time)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    [
      record.outTradeNo,
      record.orderNo,
      record.localOrderId,
      record.channel,
      record.amount,
      record.status,
      record.qrcodeUrl,
      record.tradeNo,
      record.payTime,
    ].map((value) => value ?? null),
  )
}

/** The first final status stays, whichever road brings it. */
export function recordResult({ orderNo, status, tradeNo, payTime }: PaymentResult): void {
  if (!orderNo || !status) return
  run(
    `UPDATE online_payment_orders
     SET status = ?, trade_no = ?, pay_time = ?, updated_at = CURRENT_TIMESTAMP
     WHERE platform_order_no = ? AND status = 'pending'`,
    [status, tradeNo ?? null, payTime ?? null, orderNo],
  )
}

export function recordClosed(orderNo: string): void {
  run(
    `UPDATE online_payment_orders SET status = 'closed', updated_at = CURRENT_TIMESTAMP
     WHERE platform_order_no = ? AND status = 'pending'`,
    [orderNo],
  )
}

/** The payments of the last days whose outcome the store does not know, and whether their codes are old. */
export const readPending = () =>
  query<{ orderNo: string; isExpired: number }>(
    `SELECT platform_order_no AS orderNo, created_at < datetime('now', '-5 minutes') AS isExpired
     FROM online_payment_orders
     WHERE status = 'pending' AND platform_order_no <> '' AND created_at >= datetime('now', '-3 days')`,
  )

/** For what holds with or without its record: a payment told as failed would be taken again. */
export function tryToRecord(write: () => void): void {
  try {
    write()
  } catch (error) {
    console.error('[PaymentGateway] 写入支付记录失败:', error)
  }
}

export const findPlatformOrderNo = (outTradeNo: string): string | null | undefined =>
  get<{ platform_order_no: string | null }>(
    'SELECT platform_order_no FROM online_payment_orders WHERE order_no = ?',
    [outTradeNo],
  )?.platform_order_no

export function getLocalOrders(paging: { page?: number; size?: number } = {}) {
  const page = paging.page || 1
  const size = paging.size || 10
  const records = query<PaymentRecord>(
    `SELECT platform_order_no AS orderNo, order_no AS outTradeNo, channel, amount, status,
            qrcode_url AS qrcodeUrl, trade_no AS tradeNo, pay_time AS payTime,
            created_at AS createdAt
     FROM online_payment_orders ORDER BY created_at DESC, id DESC LIMIT ? OFFSET ?`,
    [size, (page - 1) * size],
  )
  const { total } = get<{ total: number }>('SELECT COUNT(*) AS total FROM online_payment_orders')!
  return { success: true as const, data: { records, total } }
}
