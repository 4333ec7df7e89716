import type { Id } from '@/common/id'
import { roundTo, yuanText } from '@/common/money'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { formatLocalDateTime } from '@/common/time'
import { insertPayment } from '@/ui/lib/payments'
import { readRow } from '@/ui/lib/read'
import {
  insertInto,
  moneySql,
  mustChangeRow,
  updateRows,
  type SqlExpression,
  type SqlRow,
} from '@/ui/lib/sql'

/** `balance` is the principal, which was paid in, plus the gift money, which is never paid out. */
export interface StoredMoney {
  balance: number | null
  balance_principal: number | null
  balance_gift: number | null
}

/** `moneySql` for the principal; head office may send a member without one. */
export const principalSql = (change = '') =>
  moneySql('COALESCE(balance_principal, COALESCE(balance, 0) - COALESCE(balance_gift, 0))', change)

export function moneyOf(member: StoredMoney) {
  const balance = roundTo(member.balance)
  const gift = roundTo(member.balance_gift)
  return { balance, gift, principal: roundTo(member.balance_principal ?? balance - gift) }
}

/** The ledger holds the label, the payment record the code. */
export const counterPayMethods = { 现金: 'cash', 微信: 'wechat', 支付宝: 'alipay', 银行卡: 'card' }
export type CounterPayMethod = keyof typeof counterPayMethods

/** One movement on a member's account. */
export interface Booking {
  memberId: Id
  no: string
  at: Date
  operatorId: Id | null
}

export const bookingNo = (prefix: 'RCG' | 'BRF' | 'PXG', memberId: Id): string =>
  `${prefix}${memberId}${Date.now().toString(36).toUpperCase()}`

export async function isBooked(query: QueryRows, no: string): Promise<boolean> {
  return !!(await readRow(query, 'SELECT 1 FROM member_transactions WHERE transaction_no = ?', [
    no,
  ]))
}

/** `row` may refer to the member's columns; nothing is written where `member` finds nobody. */
export const ledgerEntry = (
  { at, operatorId }: Pick<Booking, 'at' | 'operatorId'>,
  row: SqlRow,
  member: SqlExpression,
  errorMessage: string,
): GuardedStatement =>
  mustChangeRow(
    insertInto(
      'member_transactions',
      {
        member_id: { sql: 'id' },
        balance: { sql: moneySql('balance') },
        employee_id: operatorId,
        created_at: formatLocalDateTime(at),
        ...row,
      },
      { sql: `FROM members WHERE ${member.sql}`, params: member.params },
    ),
    errorMessage,
  )

export const paymentRecord = (
  { no, operatorId }: Booking,
  row: SqlRow,
  errorMessage: string,
): GuardedStatement =>
  mustChangeRow(insertPayment(no, { operator_id: operatorId, ...row }), errorMessage)

export interface BalanceRefund {
  amount: number
  reason: string
  remark: string
  refundMethod: CounterPayMethod
}

/** Pays principal out and voids all gift money; `shownGift` is what the operator was told of it. */
export function balanceRefundStatements(
  booking: Booking,
  { amount, reason, remark, refundMethod }: BalanceRefund,
  shownGift: number,
): GuardedStatement[] {
  const { memberId, no } = booking
  const now = formatLocalDateTime(booking.at)
  const covered = {
    sql: `id = ? AND ${principalSql()} >= ? AND ${moneySql('balance_gift')} = ?`,
    params: [memberId, amount, shownGift],
  }
  const notCovered = '本金余额不足或会员状态已变化（可能有并发操作），请刷新后重试'
  const left = { sql: principalSql('- ?'), params: [amount] }
  const voided = shownGift > 0 ? `；赠送金${yuanText(shownGift)}已作废` : ''
  return [
    // First, while the gift money is still there to be noted.
    ledgerEntry(
      booking,
      {
        type: 'balance_refund',
        amount: -amount,
        balance: left,
        points: { sql: 'COALESCE(points, 0)' },
        pay_method: refundMethod,
        gift_amount: { sql: `-${moneySql('balance_gift')}` },
        transaction_no: no,
        remark: `${reason}：${remark}（退款方式：${refundMethod}${voided}）`,
      },
      covered,
      notCovered,
    ),
    mustChangeRow(
      updateRows(
        'members',
        { balance_principal: left, balance_gift: 0, balance: left, updated_at: now },
        covered,
      ),
      notCovered,
    ),
    paymentRecord(
      booking,
      {
        order_no: `BRF-M${memberId}`,
        pay_method: counterPayMethods[refundMethod],
        trade_type: 'recharge_refund',
        amount: 0,
        refund_amount: amount,
        refund_no: no,
        refund_time: now,
        extra_data: JSON.stringify({ member_id: memberId, reason }),
      },
      '储值退款支付流水记账失败',
    ),
  ]
}
