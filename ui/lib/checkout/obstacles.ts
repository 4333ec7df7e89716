import type { Id } from '@/common/id'
import { roundQuantity, roundTo } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { readRow } from '@/ui/lib/read'
import { quantitySql, type SqlExpression } from '@/ui/lib/sql'
import type { Claims } from './claims'
import { presentMember, type StockDeduction } from './sale'

/** A row that has to be found, and what is said when it is not. */
interface Need {
  table: string
  where: SqlExpression
  message: string
}

/** A dish on several lines takes its stock once, or the lines' shares would not add up to it. */
export function mergeDishes(deductions: StockDeduction[]): StockDeduction[] {
  const dishes = new Map<string, StockDeduction>()
  for (const { id, name, quantity } of deductions) {
    const earlier = dishes.get(String(id))?.quantity ?? 0
    dishes.set(String(id), { id, name, quantity: roundQuantity(earlier + quantity) })
  }
  return [...dishes.values()]
}

export const enoughStock = ({ id, name, quantity }: StockDeduction): Need => ({
  table: 'dishes',
  where: { sql: `id = ? AND ${quantitySql('stock')} >= ?`, params: [id, quantity] },
  message: `「${name}」库存不足，无法结账`,
})

export const enoughPoints = (memberId: Id, points: number): Need => ({
  table: 'members',
  where: { sql: 'id = ? AND COALESCE(points, 0) >= ?', params: [memberId, points] },
  message: '会员积分不足，积分抵扣失败',
})

export const usableCoupon = (couponId: Id, memberId: Id, now: string): Need => ({
  table: 'member_coupons',
  where: {
    sql: `id = ? AND status = 0 AND member_id = ?
          AND (expire_at IS NULL OR expire_at = '' OR expire_at >= ?)`,
    params: [couponId, memberId, now],
  },
  message: '优惠券已被使用、已过期或不属于当前会员',
})

export const pointsSpent = ({ pointsDeduction }: Claims): number =>
  roundTo(pointsDeduction?.amount) > 0 ? (pointsDeduction?.points ?? 0) : 0

/** Why the transaction would refuse the sale now, or null; asked before a guest pays online. */
export async function findObstacle(query: QueryRows, sale: Claims): Promise<string | null> {
  const { selectedCoupon, member, now } = sale
  const holder = presentMember(sale)
  const points = pointsSpent(sale)
  const needs = [
    ...(holder && points > 0 ? [enoughPoints(holder.id, points - holder.earnedPoints)] : []),
    ...(sale.stockForbid ? mergeDishes(sale.stockDeductions).map(enoughStock) : []),
    ...(selectedCoupon && member ? [usableCoupon(selectedCoupon.id, member.id, now)] : []),
  ]
  for (const { table, where, message } of needs) {
    const found = await readRow(query, `SELECT 1 FROM ${table} WHERE ${where.sql}`, where.params)
    if (!found) return message
  }
  return null
}
