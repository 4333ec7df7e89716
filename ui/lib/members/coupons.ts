import type { Id } from '@/common/id'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { formatLocalDateTime } from '@/common/time'
import { readRow } from '@/ui/lib/read'
import { insertInto, type SqlExpression, type SqlRow } from '@/ui/lib/sql'
import { couponNoAssignSql } from './couponNumbers'

/** What an issued coupon copies, so that later edits of its template leave it alone. */
export interface CouponFace {
  /** The template's. */
  id: Id
  name: string
  /** "discount" takes tenths in `discount_value`; any other type takes yuan. */
  type: string
  discount_value: number | null
  condition_amount: number | null
  stackable: number | null
}

/** A row of `coupons`. */
export interface CouponTemplate extends CouponFace {
  valid_days: number | null
  status: number
}

const voucherTemplateName = '充值赠送抵扣券'

/** Recharges give their vouchers from it, and know it by its name and type alone. */
export const isVoucherTemplate = ({ name, type }: Pick<CouponFace, 'name' | 'type'>): boolean =>
  name === voucherTemplateName && type === 'cash'

export const voucherTemplateId: SqlExpression = {
  sql: "(SELECT MIN(id) FROM coupons WHERE name = ? AND type = 'cash')",
  params: [voucherTemplateName],
}

/** For a store that has lost it. Disabled, since nobody is to hand it out otherwise. */
export const restoreVoucherTemplate = (now: string): GuardedStatement =>
  insertInto(
    'coupons',
    {
      name: voucherTemplateName,
      type: 'cash',
      condition_amount: 0,
      discount_value: 0,
      valid_days: 30,
      stackable: 0,
      status: 0,
      created_at: now,
    },
    { sql: `WHERE ${voucherTemplateId.sql} IS NULL`, params: voucherTemplateId.params },
  )

export const readCouponTemplate = (query: QueryRows, id: Id) =>
  readRow<CouponTemplate>(query, 'SELECT * FROM coupons WHERE id = ?', [id])

/** The same time of day, so many calendar days on. */
export function expiryAfter(days: number, from: Date): string {
  const expires = new Date(from)
  expires.setDate(expires.getDate() + days)
  return formatLocalDateTime(expires)
}

type Guard = Pick<GuardedStatement, 'minChanges' | 'errorMessage'>

/** Writes and numbers one coupon, or one for each row of `source`. */
export const issueCoupons = (
  face: Record<keyof CouponFace, SqlRow[string]>,
  row: SqlRow,
  { source, ...guard }: Guard & { source?: SqlExpression } = {},
): GuardedStatement[] => [
  {
    ...insertInto(
      'member_coupons',
      {
        coupon_id: face.id,
        status: 0,
        coupon_name: face.name,
        coupon_type: face.type,
        discount_value: face.discount_value,
        condition_amount: face.condition_amount,
        stackable: face.stackable ?? 0,
        ...row,
      },
      source,
    ),
    ...guard,
  },
  { sql: couponNoAssignSql },
]
