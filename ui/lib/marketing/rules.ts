import { ARCHIVED_COUPON } from '@/common/couponNo'
import type { Id } from '@/common/id'
import { readList } from '@/common/json'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { getTodayLocalDate } from '@/common/time'
import type { CouponTemplate } from '@/ui/lib/members/coupons'
import { couponOfItemSql } from '@/ui/lib/members/pointsExchange'
import type { RechargeGiftRule } from '@/ui/lib/members/recharge'
import { readRow, readRows } from '@/ui/lib/read'
import { insertInto, updateById, type SqlExpression, type SqlRow } from '@/ui/lib/sql'
import {
  giftNameSql,
  giftSql,
  type FullGiftActivity,
  type FullReduceActivity,
  type MemberDayActivity,
  type SecondHalfActivity,
  type TimeDiscount,
} from './promotions'
import { readRuleRows } from './ruleRows'

export interface Dated {
  start_date: string | null
  end_date: string | null
}

/** A daily window "HH:mm"; on a full reduction, the moments at which it begins and ends. */
export interface Timed {
  start_time: string | null
  end_time: string | null
}

export interface Described {
  stackable: number | null
  priority: number | null
  description: string | null
}

interface Columns {
  coupons: CouponTemplate
  recharge: RechargeGiftRule
  fullreduce: FullReduceActivity & Timed
  timediscount: TimeDiscount & Dated & Timed & Described
  secondhalf: SecondHalfActivity & Dated & Timed & Described & { weekdays: string | null }
  memberday: MemberDayActivity & Described
  fullgift: FullGiftActivity & Dated & Described
}

export type RuleKind = keyof Columns

/** A row of the kind's table; one with a `server_id` came from head office. */
export type Rule<Kind extends RuleKind = RuleKind> = Columns[Kind] & {
  status: number
  server_id: Id | null
  created_at: string | null
}

/** `stamp` is the column that gets the local time; the defaults of the others are right. */
const tables: Record<RuleKind, { table: string; stamp?: 'created_at' | 'updated_at' }> = {
  coupons: { table: 'coupons', stamp: 'created_at' },
  recharge: { table: 'recharge_gifts', stamp: 'created_at' },
  fullreduce: { table: 'full_reduce_activities' },
  timediscount: { table: 'time_discounts', stamp: 'updated_at' },
  secondhalf: { table: 'second_half_price', stamp: 'updated_at' },
  memberday: { table: 'member_day_activities', stamp: 'updated_at' },
  fullgift: { table: 'full_gift_activities', stamp: 'updated_at' },
}

/** The kinds that `order_activities` knows by these names, in the order in which they are shown. */
export const activityKinds = [
  'fullreduce',
  'timediscount',
  'secondhalf',
  'memberday',
  'fullgift',
] as const satisfies RuleKind[]

export type ActivityKind = (typeof activityKinds)[number]
export type Activity = { [Kind in ActivityKind]: Rule<Kind> & { type: Kind } }[ActivityKind]

export const isActivityKind = (kind: RuleKind): kind is ActivityKind =>
  activityKinds.includes(kind as ActivityKind)

/** Newest first, without the templates that nobody can grant from. */
export const readRules = <Kind extends RuleKind>(query: QueryRows, kind: Kind) =>
  readRuleRows<Rule<Kind>>(
    query,
    `SELECT *${kind === 'fullgift' ? `, ${giftNameSql}` : ''} FROM ${tables[kind].table}
     ${kind === 'coupons' ? `WHERE name NOT GLOB '${ARCHIVED_COUPON}*'` : ''}
     ORDER BY ${isActivityKind(kind) ? '' : 'created_at DESC,'} id DESC`,
  )

export async function readEnabledActivities(query: QueryRows): Promise<Activity[]> {
  const read = (kind: ActivityKind) =>
    readRuleRows<Activity>(
      query,
      `SELECT *, ? AS type FROM ${tables[kind].table} WHERE status = 1 ORDER BY id`,
      [kind],
    )
  return (await Promise.all(activityKinds.map(read))).flat()
}

export const readEnabledCoupons = (query: QueryRows) =>
  readRows<CouponTemplate>(query, 'SELECT * FROM coupons WHERE status = 1 ORDER BY id')

/** The first and the last day; null for one that goes on and on. */
export function periodOf(activity: Activity): [first: string, last: string] | null {
  if (activity.type === 'memberday') return null
  const [first, last] =
    activity.type === 'fullreduce'
      ? [activity.start_time?.slice(0, 10), activity.end_time?.slice(0, 10)]
      : [activity.start_date, activity.end_date]
  return first && last ? [first, last] : null
}

/** A stored list, with its ids in the form that rows have them; anything else is an empty one. */
export const readIds = (text: string | null | undefined): Id[] =>
  readList(text).map((id) => (Number.isSafeInteger(Number(id)) ? Number(id) : String(id)))

/** Without an id it adds a rule. */
export function saveRule(kind: RuleKind, id: Id | undefined, row: SqlRow, now: string) {
  const { table, stamp } = tables[kind]
  return id === undefined
    ? insertInto(table, { ...row, ...(stamp === 'created_at' && { created_at: now }) })
    : updateById(table, id, { ...row, ...(stamp === 'updated_at' && { updated_at: now }) })
}

export const switchRule = (kind: RuleKind, id: Id, status: number) =>
  updateById(tables[kind].table, id, { status })

/** What would be lost or broken with the rule: issued coupons, orders, or a recharge under way. */
function usesOf(kind: RuleKind, id: Id): SqlExpression {
  if (kind === 'coupons') return { sql: 'member_coupons WHERE coupon_id = ?', params: [id] }
  if (kind === 'recharge')
    return { sql: 'recharge_gifts WHERE id = ? AND status = 1', params: [id] }
  return { sql: 'order_activities WHERE activity_type = ? AND activity_id = ?', params: [kind, id] }
}

/** The promotion or the offer that hands out the coupon, or will. */
export async function giverOf(query: QueryRows, couponId: Id): Promise<string | undefined> {
  const today = getTodayLocalDate()
  const found = await readRow<{ giver: string }>(
    query,
    `SELECT '满赠活动「' || name || '」' AS giver FROM full_gift_activities
     WHERE status = 1 AND (end_date IS NULL OR end_date >= ?) AND gift_type = 'coupon'
       AND CASE WHEN json_valid(gift_value) THEN ${giftSql('id', 'coupons', 'coupon_id')} = ? END
     UNION ALL
     SELECT '积分兑换「' || name || '」' FROM points_exchange_items
     WHERE status = 1 AND (COALESCE(end_date, '') = '' OR date(end_date) >= ?)
       AND type = 'coupon' AND ${couponOfItemSql} = ? AND local_modified IS NOT -2
     LIMIT 1`,
    [today, couponId, today, couponId],
  )
  return found?.giver
}

export async function countUses(query: QueryRows, kind: RuleKind, id: Id): Promise<number> {
  const { sql, params } = usesOf(kind, id)
  return (await readRow<{ uses: number }>(query, `SELECT COUNT(*) AS uses FROM ${sql}`, params))!
    .uses
}

export function deleteUnusedRule(kind: RuleKind, id: Id): GuardedStatement {
  const { sql, params = [] } = usesOf(kind, id)
  return {
    sql: `DELETE FROM ${tables[kind].table} WHERE id = ? AND NOT EXISTS (SELECT 1 FROM ${sql})`,
    params: [id, ...params],
    errorMessage: '该记录已在其他窗口被使用或删除',
  }
}
