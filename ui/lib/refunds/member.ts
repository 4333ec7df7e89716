import { toFen, toYuan } from '@/common/money'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { ledgerEntry, principalSql } from '@/ui/lib/members/balance'
import type { StoredOrder } from '@/ui/lib/orders/orderList'
import { readRow } from '@/ui/lib/read'
import { moneySql, mustChangeRow, updateRows, type SqlRow } from '@/ui/lib/sql'
import type { Reversal } from './refundRows'

/*
 * Rows that came from other stores keep the ids of those stores' orders, so whatever is found by
 * the order's id has to be its member's too.
 */

/** The account of an order's member. */
export interface Account {
  active: number
  /** Yuan of gift money that the order took and has not given back. */
  giftLeft: number
}

const isActiveSql = 'status IS NOT 0'

export const readAccount = (query: QueryRows, order: StoredOrder) =>
  readRow<Account>(
    query,
    `SELECT ${isActiveSql} AS active,
       (SELECT -TOTAL(gift_amount) FROM member_transactions
        WHERE member_id = m.id AND order_id = ?
          AND IIF(gift_amount < 0, type = 'consume', type = 'order_refund')) AS giftLeft
     FROM members m WHERE id = ?`,
    [order.id, order.member_id],
  )

/** Money put into a deactivated account would reach nobody. */
export const lacksAccount = (order: StoredOrder, account: Account | undefined): boolean =>
  order.pay_method === 'balance' && !account?.active

/** The gift money goes back first, so that a refund never turns it into money that is paid out. */
function splitBalanceRefund({ giftLeft }: Account, fen: number) {
  const gift = Math.min(Math.max(0, toFen(giftLeft)), fen)
  return { giftBack: toYuan(gift), principalBack: toYuan(fen - gift) }
}

const theMember = ({ order }: Reversal) => ({ sql: 'id = ?', params: [order.member_id] })

const updateMember = (reversal: Reversal, row: SqlRow) =>
  updateRows('members', row, theMember(reversal))

/** The remark follows the order's number. */
function note(reversal: Reversal, remark: string, row: SqlRow, errorMessage: string) {
  const { order, by } = reversal
  return ledgerEntry(
    { at: new Date(by.created_at), operatorId: by.operator_id },
    { amount: 0, remark: `订单${order.order_no}${remark}`, ...row },
    theMember(reversal),
    errorMessage,
  )
}

/** Nothing for an order that was paid in another way. */
export function refundBalance(
  reversal: Reversal,
  account: Account | undefined,
  fen: number,
  { remark, errorMessage }: { remark: string; errorMessage: string },
): GuardedStatement[] {
  const { order } = reversal
  if (order.pay_method !== 'balance' || !account?.active || fen <= 0) return []
  const { giftBack, principalBack } = splitBalanceRefund(account, fen)
  return [
    mustChangeRow(
      updateRows(
        'members',
        {
          balance: { sql: moneySql('balance', '+ ?'), params: [toYuan(fen)] },
          balance_gift: { sql: moneySql('balance_gift', '+ ?'), params: [giftBack] },
          balance_principal: { sql: principalSql('+ ?'), params: [principalBack] },
        },
        { sql: `id = ? AND ${isActiveSql}`, params: [order.member_id] },
      ),
      '会员余额回补失败（会员可能已被删除）',
    ),
    note(
      reversal,
      remark,
      {
        type: 'order_refund',
        amount: principalBack,
        gift_amount: giftBack,
        points: { sql: 'COALESCE(points, 0)' },
        order_id: order.id,
      },
      errorMessage,
    ),
  ]
}

/** The points that the order earned with this much of its final amount. */
export function pointsEarnedBy({ points_earned, final_amount }: StoredOrder, fen: number): number {
  const whole = toFen(final_amount)
  return whole > 0 ? Math.floor(((points_earned ?? 0) * fen) / whole) : 0
}

/** Undoes what the refunded money earned: its points, and its part of the member's total. */
export function takeBackGains(
  reversal: Reversal,
  { fen, points }: { fen: number; points: number },
  remark: string,
): GuardedStatement[] {
  const update = updateMember(reversal, {
    points: { sql: 'MAX(0, COALESCE(points, 0) - ?)', params: [points] },
    total_consume: { sql: `MAX(0, ${moneySql('total_consume', '- ?')})`, params: [toYuan(fen)] },
  })
  const entry = { type: 'points_deduct', points: -points }
  return points > 0 ? [update, note(reversal, remark, entry, '积分回扣记账失败')] : [update]
}

export function returnSpentPoints(reversal: Reversal): GuardedStatement[] {
  const points = reversal.order.points_used ?? 0
  if (points <= 0) return []
  return [
    mustChangeRow(
      updateMember(reversal, { points: { sql: 'COALESCE(points, 0) + ?', params: [points] } }),
      '积分抵扣返还失败（会员不存在）',
    ),
    note(
      reversal,
      '全额退款返还抵扣积分',
      { type: 'points_return', points },
      '积分抵扣返还记账失败',
    ),
  ]
}

export const returnCoupons = ({ order }: Reversal): GuardedStatement => ({
  sql: `UPDATE member_coupons SET status = 0, used_at = NULL, order_id = NULL
        WHERE member_id = ? AND order_id = ? AND status = 1`,
  params: [order.member_id, order.id],
})
