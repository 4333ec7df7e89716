/*
 * Moves the member's account for a sale: balance, points, total consumption, visits and level,
 * with a ledger row for each movement. `buildMemberSqls` chooses between paying from the balance
 * and merely recording the consumption; `buildPointsDeductSqls` then spends points. Ledger rows
 * are inserted by selecting from `members`, so they take the values stored at that moment and come
 * to nothing when the condition fails. Whether the ledger row or the update goes first therefore
 * matters, and it differs between the paths.
 */
import { roundTo } from '@/common/money'
import type { GuardedStatement } from '@/common/sql'
import { levelColumns } from '@/ui/lib/members/accounts'
import { principalSql } from '@/ui/lib/members/balance'
import {
  insertInto,
  moneySql,
  mustChangeRow,
  orderIdOf,
  updateRows,
  type SqlExpression,
  type SqlRow,
} from '@/ui/lib/sql'
import { enoughPoints, pointsSpent } from './obstacles'
import { presentMember, type Sale, type SaleMember } from './sale'

/** `balance` and `points` of a ledger row are those after the movement. */
export const bookMemberMovement = (sale: Sale, row: SqlRow, source: SqlExpression) =>
  insertInto(
    'member_transactions',
    {
      member_id: { sql: 'id' },
      balance: { sql: moneySql('balance') },
      points: { sql: 'COALESCE(points, 0)' },
      gift_amount: 0,
      order_id: orderIdOf(sale.orderNo),
      employee_id: sale.operatorId,
      created_at: sale.now,
      ...row,
    },
    { sql: `FROM members WHERE ${source.sql}`, params: source.params },
  )

/**
 * The deposit is only mentioned when some of it was applied: 50 adds （含押金抵扣¥50）, 0 adds nothing.
 */
function consumeRemark({ orderNo, deposit }: Sale): string {
  const applied = roundTo(deposit?.applied)
  return `消费-订单${orderNo}${applied > 0 ? `（含押金抵扣¥${applied}）` : ''}`
}

/** Members from head office may hold a level that is unknown here, so only a new one is written. */
const gains = (sale: Sale, { earnedPoints, newLevel }: SaleMember): SqlRow => ({
  points: { sql: 'COALESCE(points, 0) + ?', params: [earnedPoints] },
  total_consume: { sql: moneySql('total_consume', '+ ?'), params: [roundTo(sale.finalAmount)] },
  visit_count: { sql: 'COALESCE(visit_count, 0) + 1' },
  ...(newLevel != null && levelColumns(newLevel)),
})

/** The gift balance is spent first, as it stands when the transaction runs. */
function payFromBalance(sale: Sale, member: SaleMember): GuardedStatement[] {
  const due = roundTo(sale.amountDue)
  // This fragment holds one placeholder for the amount due, so an expression that uses it beside
  // another `?` binds `due` twice. It must read `balance_gift` as it was before the payment.
  const giftPart = `MIN(${moneySql('balance_gift')}, ?)`
  // An amount due of 0 still needs the member's row to exist.
  const covered = { sql: `id = ? AND ${moneySql('balance')} >= ?`, params: [member.id, due] }
  const notCovered = '会员余额不足，扣款失败'
  const balance = { sql: moneySql('balance', '- ?'), params: [due] }
  // The ledger row goes first and works out the values after the movement itself. With a balance
  // of 100, 30 of it gift, and 80 due, it records amount -50, gift amount -30 and balance 20; the
  // update then takes 30 from the gift balance and 50 from the principal. After the update,
  // `covered` would compare 20 with 80 and fail, and the gift part would be 0.
  return [
    mustChangeRow(
      bookMemberMovement(
        sale,
        {
          type: 'consume',
          amount: { sql: `ROUND(${giftPart} - ?, 2)`, params: [due, due] },
          balance,
          points: { sql: 'COALESCE(points, 0) + ?', params: [member.earnedPoints] },
          gift_amount: { sql: `-${giftPart}`, params: [due] },
          remark: consumeRemark(sale),
        },
        covered,
      ),
      notCovered,
    ),
    mustChangeRow(
      updateRows(
        'members',
        {
          balance,
          balance_gift: { sql: moneySql('balance_gift', `- ${giftPart}`), params: [due] },
          balance_principal: { sql: principalSql(`+ ${giftPart} - ?`), params: [due, due] },
          ...gains(sale, member),
        },
        covered,
      ),
      notCovered,
    ),
  ]
}

/**
 * Here the update goes first, so the ledger row copies points that already include those earned.
 * The update may match no row; the ledger insert is what makes the checkout fail then. The balance
 * stays as it is, and the amount booked is the whole final amount, not what is left after a
 * deposit.
 */
const payOtherwise = (sale: Sale, member: SaleMember): GuardedStatement[] => [
  updateRows('members', gains(sale, member), { sql: 'id = ?', params: [member.id] }),
  mustChangeRow(
    bookMemberMovement(
      sale,
      { type: 'consume', amount: -roundTo(sale.finalAmount), remark: consumeRemark(sale) },
      { sql: 'id = ?', params: [member.id] },
    ),
    '会员状态已变化（可能被删除），结账失败',
  ),
]

export function buildMemberSqls(sale: Sale): GuardedStatement[] {
  // A member who is gone still has to fail at paying from the balance.
  if (sale.paymentMethod === 'balance') {
    return payFromBalance(sale, sale.member ?? { id: 0, earnedPoints: 0, newLevel: null })
  }
  // With other payment methods a sale without a member, or with one whose row is gone, goes
  // through and books no consumption.
  const member = presentMember(sale)
  return member ? payOtherwise(sale, member) : []
}

/** Points that this sale earned were credited before and may be spent here. */
export function buildPointsDeductSqls(sale: Sale): GuardedStatement[] {
  const member = presentMember(sale)
  const used = pointsSpent(sale)
  const amount = roundTo(sale.pointsDeduction?.amount)
  if (!member || used <= 0) return []

  // Again the ledger row precedes the update, since both test `covered`: of 120 points 100 are
  // spent and 20 recorded, while a test after the update would find only 20. A null `points` can't
  // reach the subtraction, because `used` is above 0 and null counts as 0 in the test.
  const { where: covered, message: notCovered } = enoughPoints(member.id, used)
  return [
    mustChangeRow(
      bookMemberMovement(
        sale,
        {
          type: 'points_deduct',
          amount: 0,
          points: { sql: 'points - ?', params: [used] },
          remark: `积分抵扣-订单${sale.orderNo}（抵¥${amount}）`,
        },
        covered,
      ),
      notCovered,
    ),
    mustChangeRow(
      updateRows('members', { points: { sql: 'points - ?', params: [used] } }, covered),
      notCovered,
    ),
  ]
}
