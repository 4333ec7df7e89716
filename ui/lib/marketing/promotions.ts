import type { Id } from '@/common/id'
import type { QueryRows } from '@/common/sql'
import { formatLocalDateTime } from '@/common/time'
import { namedSql } from '@/ui/lib/headOffice'
import type { LevelIds, LevelLimited } from '@/ui/lib/members/levels'
import { readRows } from '@/ui/lib/read'
import { pick, readSettings } from '@/ui/lib/settings/fields'
import { memberKeys } from '@/ui/lib/settings/keys'
import { readRuleRows } from './ruleRows'

/** An issued coupon with its face. */
export interface MemberCoupon {
  id: Id
  /** The template; null when it is gone. */
  coupon_id: Id | null
  coupon_no?: string | null
  member_id?: Id
  name: string | null
  /** "discount" takes tenths in `discount_value`; any other type takes yuan. */
  type: string | null
  discount_value: number
  condition_amount: number | null
  stackable: number | null
  expire_at?: string | null
}

export interface FullReduceActivity {
  id: Id
  name: string
  condition_amount: number | null
  reduce_amount: number | null
  /** JSON list; empty means any dish. */
  dish_ids: string | null
  stackable: number | null
}

export interface TimeDiscount extends LevelLimited {
  id: Id
  name: string
  /** Coefficient: 0.8 is 20 % off. */
  discount_rate: number
  weekdays: string | null
  scope_type: string | null
  scope_ids: string | null
  member_only: number | null
}

export interface SecondHalfActivity {
  id: Id
  name: string
  dish_ids: string | null
  category_ids: string | null
  /** Coefficient for the discounted unit. */
  discount_rate: number
  member_only: number | null
}

export interface MemberDayActivity extends LevelLimited {
  id: Id
  name: string
  day_type: string
  day_value: string | null
  /** "rate" takes a coefficient in `discount_value`; any other type takes yuan. */
  discount_type: string
  discount_value: number
  scope_type: string | null
  scope_ids: string | null
}

export interface FullGiftActivity {
  id: Id
  name: string
  condition_amount: number
  /** "dish", "coupon", "points" or "gift". */
  gift_type: string
  /** JSON whose fields depend on the type. */
  gift_value: string | null
  /** That of the dish or coupon, where it was read along. */
  gift_name?: string | null
  gift_quantity: number | null
  limit_per_order?: number | null
  scope_type: string | null
  scope_ids: string | null
  member_only: number | null
}

/** The share of an order's discount that one promotion gave, a row of `order_activities`. */
export interface Attribution {
  activity_type: 'timediscount' | 'secondhalf' | 'memberday' | 'fullreduce' | 'coupon' | 'fullgift'
  activity_id: Id | null
  activity_name: string
  discount_amount: number
  detail?: string
}

/** The store's active promotions, each list in the order in which it is tried. */
export interface Promotions {
  fullReduceActivities: FullReduceActivity[]
  timeDiscounts: TimeDiscount[]
  secondHalfActivities: SecondHalfActivity[]
  memberDayActivities: MemberDayActivity[]
  fullGiftActivities: FullGiftActivity[]
  /** For those that are kept for some levels. */
  memberLevels: LevelIds[]
}

export interface PointsDeductionConfig {
  enabled: boolean
  /** Points for one yuan. */
  ratio: number
}

export const noPromotions = (): Promotions => ({
  fullReduceActivities: [],
  timeDiscounts: [],
  secondHalfActivities: [],
  memberDayActivities: [],
  fullGiftActivities: [],
  memberLevels: [],
})

const onDay = `status = 1
  AND (start_date IS NULL OR start_date <= ?) AND (end_date IS NULL OR end_date >= ?)`

const dayOf = (moment: Date) => formatLocalDateTime(moment).slice(0, 10)

function readInHours<Activity extends object>(query: QueryRows, table: string, moment: Date) {
  const today = dayOf(moment)
  const time = formatLocalDateTime(moment).slice(11, 16)
  return readRuleRows<Activity>(
    query,
    `SELECT * FROM ${table} WHERE ${onDay}
       AND (start_time IS NULL OR start_time <= ?) AND (end_time IS NULL OR end_time >= ?)
     ORDER BY discount_rate, id`,
    [today, today, time, time],
  )
}

/** The weekdays (0 is Sunday) or the days of the month of a member day. */
export const daysOf = ({ day_value }: Pick<MemberDayActivity, 'day_value'>): number[] =>
  (day_value ?? '')
    .split(',')
    .filter((piece) => piece.trim())
    .map(Number)

export function fallsOn(activity: MemberDayActivity, today: Date): boolean {
  const days = daysOf(activity)
  if (activity.day_type === 'weekly') return days.includes(today.getDay())
  return activity.day_type === 'monthly' && days.includes(today.getDate())
}

export function loadFullReduceActivities(query: QueryRows, moment = new Date()) {
  const now = formatLocalDateTime(moment)
  return readRuleRows<FullReduceActivity & { status: number }>(
    query,
    `SELECT * FROM full_reduce_activities
     WHERE status = 1 AND (start_time IS NULL OR start_time <= ?)
       AND (end_time IS NULL OR end_time >= ?)
     ORDER BY condition_amount DESC, id`,
    [now, now],
  )
}

export const loadTimeDiscounts = (query: QueryRows, moment = new Date()) =>
  readInHours<TimeDiscount>(query, 'time_discounts', moment)

export const loadSecondHalfActivities = (query: QueryRows, moment = new Date()) =>
  readInHours<SecondHalfActivity>(query, 'second_half_price', moment)

export async function loadMemberDayActivities(query: QueryRows, moment = new Date()) {
  const activities = await readRuleRows<MemberDayActivity>(
    query,
    'SELECT * FROM member_day_activities WHERE status = 1 ORDER BY discount_value, id',
  )
  return activities.filter((activity) => fallsOn(activity, moment))
}

/** A column of what a full gift gives, of which it keeps only the id. */
export const giftSql = (column: string, table: string, key: string) =>
  namedSql(column, table, 'full_gift_activities', `json_extract(gift_value, '$.${key}')`)

export const giftNameSql = `CASE WHEN json_valid(gift_value) THEN CASE gift_type
  WHEN 'dish' THEN ${giftSql('name', 'dishes', 'dish_id')}
  WHEN 'coupon' THEN ${giftSql('name', 'coupons', 'coupon_id')}
END END AS gift_name`

export const loadFullGiftActivities = (query: QueryRows, moment = new Date()) =>
  readRuleRows<FullGiftActivity>(
    query,
    `SELECT *, ${giftNameSql} FROM full_gift_activities
     WHERE ${onDay} AND CASE WHEN gift_type = 'coupon' AND json_valid(gift_value)
       THEN ${giftSql('status', 'coupons', 'coupon_id')} = 1
       ELSE 1 END
     ORDER BY condition_amount DESC, id`,
    [dayOf(moment), dayOf(moment)],
  )

/** The member's usable coupons; a face copied at issue outlives changes of the template. */
export const loadMemberCoupons = (
  query: QueryRows,
  memberId: Id,
  now = new Date(),
): Promise<MemberCoupon[]> =>
  readRows(
    query,
    `SELECT mc.id, mc.coupon_id, mc.coupon_no, mc.member_id, mc.expire_at,
            COALESCE(mc.coupon_name, c.name) AS name,
            COALESCE(mc.coupon_type, c.type) AS type,
            COALESCE(mc.discount_value, c.discount_value) AS discount_value,
            COALESCE(mc.condition_amount, c.condition_amount) AS condition_amount,
            COALESCE(mc.stackable, c.stackable) AS stackable
     FROM member_coupons mc LEFT JOIN coupons c ON c.id = mc.coupon_id
     WHERE mc.member_id = ? AND mc.status = 0 AND (mc.expire_at IS NULL OR mc.expire_at >= ?)
     ORDER BY COALESCE(mc.discount_value, c.discount_value) DESC, mc.id`,
    [memberId, formatLocalDateTime(now)],
  )

export async function loadPointsDeductionConfig(query: QueryRows): Promise<PointsDeductionConfig> {
  const keys = pick(memberKeys, 'enable_points', 'points_deduction_ratio')
  const stored = await readSettings(query, keys)
  return { enabled: stored.enable_points, ratio: stored.points_deduction_ratio }
}
