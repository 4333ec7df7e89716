/*
 * Gives coupons to many members at once, in one of two ways. For a stored template there is a
 * check, a count of the members meant, and an insert that selects its own targets and must write
 * `expected` rows. A coupon made up on the spot gets its own `coupons` row, whose id the
 * statements for the chosen members then carry. Both ways write through `issueCoupons`, which
 * numbers what it has just inserted.
 */
import type { Id } from '@/common/id'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { formatLocalDateTime } from '@/common/time'
import { readRow } from '@/ui/lib/read'
import { insertInto } from '@/ui/lib/sql'
import { expiryAfter, issueCoupons, type CouponTemplate } from './coupons'
import type { MemberFilter } from './memberList'

export function grantObstacle({ status, valid_days }: CouponTemplate): string | null {
  if (status !== 1) return '该优惠券已停用，不可再发放'
  // Null counts as 0 days, and so is refused: `grantStatements` works out the expiry from this
  // number without checking it again.
  return (valid_days ?? 0) > 0 ? null : '该优惠券未设置有效期，不可发放'
}

/**
 * Takes the template id, then the local time as text. A null or empty `expire_at` never runs out.
 * The outer query must call its rows `members`, hence the alias in `countTargets`.
 */
const holdsSql = `EXISTS (
  SELECT 1 FROM member_coupons
  WHERE member_id = members.id AND status = 0 AND coupon_id = ?
    AND (COALESCE(expire_at, '') = '' OR expire_at >= ?))`

const PIECE = 2000

/** How many members are meant, and how many of them hold a usable copy; read in pieces. */
export async function countTargets(
  query: QueryRows,
  templateId: Id,
  filter: MemberFilter,
  at: Date,
) {
  const total = { targets: 0, holders: 0 }
  // Pages by id: 4500 members are read as 2000, 2000 and 500, and the short piece ends the loop.
  // After exactly 2000 an empty piece follows, whose null `last` is never used.
  for (let after: Id = 0; ;) {
    const piece: typeof total & { last: Id } = (await readRow(
      query,
      `SELECT COUNT(*) AS targets, COUNT(*) FILTER (WHERE ${holdsSql}) AS holders, MAX(id) AS last
       FROM (SELECT id FROM members WHERE ${filter.sql} AND id > ? ORDER BY id LIMIT ${PIECE}) members`,
      [templateId, formatLocalDateTime(at), ...filter.params, after],
    ))!
    total.targets += piece.targets
    total.holders += piece.holders
    if (piece.targets < PIECE) return total
    after = piece.last
  }
}

/** One coupon for each member meant who holds none; all `expected` of them, or nothing. */
export const grantStatements = (
  template: CouponTemplate,
  filter: MemberFilter,
  expected: number,
  at: Date,
): GuardedStatement[] =>
  issueCoupons(
    template,
    { member_id: { sql: 'id' }, expire_at: expiryAfter(template.valid_days!, at) },
    {
      source: {
        sql: `FROM members WHERE ${filter.sql} AND NOT ${holdsSql}
                AND EXISTS (SELECT 1 FROM coupons WHERE id = ? AND status = 1)
              ORDER BY id`,
        params: [...filter.params, template.id, formatLocalDateTime(at), template.id],
      },
      minChanges: expected,
      errorMessage: '优惠券或会员已在其他窗口变更，请重试',
    },
  )

/** A coupon made up on the spot for chosen members. */
export interface BatchCoupon {
  type: 'amount' | 'discount'
  name: string
  condition_amount: number | null
  discount_value: number | null
  expire_date: string | null
}

const faceOf = ({ name, type, condition_amount, discount_value }: BatchCoupon) => ({
  name,
  type,
  condition_amount: type === 'amount' ? (condition_amount ?? 0) : 0,
  discount_value,
  stackable: 0,
})

/**
 * With `valid_days` null, `grantObstacle` refuses this coupon for any later grant by template.
 */
export const batchTemplate = (coupon: BatchCoupon, now: string) =>
  insertInto('coupons', { ...faceOf(coupon), valid_days: null, status: 1, created_at: now })

/**
 * Three members give six statements, an insert and its numbering in turn; the numbering finds its
 * row through the last insert, so the order must stay.
 */
export const batchStatements = (coupon: BatchCoupon, id: Id, memberIds: Id[], now: string) =>
  memberIds.flatMap((member_id) =>
    issueCoupons(
      { id, ...faceOf(coupon) },
      { member_id, expire_at: `${coupon.expire_date} 23:59:59`, created_at: now },
    ),
  )
