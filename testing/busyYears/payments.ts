/*
 * Writes one row of `payment_transactions` for a payment, a recharge or a refund, turning fen into
 * yuan on the way.
 */
import { toYuan } from '@/common/money'
import type { House } from './house'

export interface Payment {
  no: string
  orderNo: string
  method: string
  type: 'pay' | 'recharge' | 'refund'
  fen: number
  /** What a refund gives back of it. */
  back?: number
  extra?: object
}

export function bookPayment({ add, local, utc, staff }: House, time: number, payment: Payment) {
  // `back`, not `type`, decides which side is filled: above zero the row gets a refund number and
  // refund time and no `pay_time`; at 0 it is the other way round.
  const { no, back = 0, extra } = payment
  add('payment_transactions', time, {
    transaction_no: no,
    out_trade_no: no,
    order_no: payment.orderNo,
    pay_method: payment.method,
    trade_type: payment.type,
    amount: toYuan(payment.fen),
    status: 'success',
    pay_time: back ? null : local(time),
    refund_amount: toYuan(back),
    refund_no: back ? no : null,
    refund_time: back ? local(time) : null,
    extra_data: extra ? JSON.stringify(extra) : null,
    operator_id: staff[0].id,
    created_at: utc(time),
    updated_at: utc(time),
  })
}
