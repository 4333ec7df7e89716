import type { Id } from '@/common/id'
import { parseJson } from '@/common/json'
import { roundTo } from '@/common/money'
import { admitsLevel, type LevelIds } from '@/ui/lib/members/levels'
import type { CartMember } from '@/ui/lib/members/members'
import type {
  FullGiftActivity,
  FullReduceActivity,
  MemberCoupon,
  MemberDayActivity,
  SecondHalfActivity,
  TimeDiscount,
} from './promotions'

/** Amounts carry the dust of binary fractions, which must not decide a threshold or a tie. */
export const atLeast = (a: number, b: number): boolean => roundTo(a - b, 6) >= 0

/** What a rate in tenths takes off; the rate's own dust would otherwise grow with the amount. */
export const offTenths = (amount: number, rateInTenths: number): number =>
  (amount * roundTo(10 - rateInTenths, 6)) / 10

/** What a coupon takes off on its own. */
export const couponValue = (
  coupon: Pick<MemberCoupon, 'type'> & { discount_value: number | null },
  eligibleAmount: number,
): number =>
  coupon.type === 'discount'
    ? offTenths(eligibleAmount, Number(coupon.discount_value))
    : Number(coupon.discount_value)

/** Gifts and the dishes of combos that keep out of promotions are closed to them. */
export const isOpenToPromotions = (line: {
  is_gift?: number | boolean | null
  combo_id?: Id | null
  combo_allow_marketing?: number | null
}): boolean => !line.is_gift && !(line.combo_id != null && line.combo_allow_marketing === 0)

type DishFinder<Activity> = (dishId: Id, categoryId: Id | null) => Activity | null

/** An empty set restricts nothing; null stands for a text that is no list. */
function readSet(text: string | null | undefined): Set<string> | null {
  const value = text ? parseJson(text) : null
  if (value === null) return new Set()
  return Array.isArray(value) ? new Set(value.map(String)) : null
}

const allows = (list: Set<string> | null, value: unknown): boolean =>
  !list?.size || list.has(String(value))

/** Which dishes an activity reaches, or null when its scope can't be read. */
function readScope(
  type: string | null,
  idsText: string | null,
): ((dishId: Id, categoryId: Id | null) => boolean) | null {
  if (type === 'all') return () => true
  const ids = readSet(idsText)
  if (!ids) return null
  if (type === 'category') return (_, categoryId) => allows(ids, categoryId)
  return type === 'dish' ? (dishId) => allows(ids, dishId) : null
}

/** The first time discount for a dish; lists are read once here, not once a line. */
export function timeDiscountFinder(
  activities: TimeDiscount[],
  member: CartMember | null,
  levels: LevelIds[],
  today: Date,
): DishFinder<TimeDiscount> {
  const weekday = today.getDay()
  const candidates = activities.flatMap((activity) => {
    if (!(activity.discount_rate > 0 && activity.discount_rate < 1)) return []
    if (activity.member_only && !member) return []
    const weekdays = readSet(activity.weekdays)
    if (!allows(weekdays, weekday) && !(weekday === 0 && weekdays?.has('7'))) return []
    if (!admitsLevel(activity, member?.level_id, levels)) return []
    const inScope = readScope(activity.scope_type, activity.scope_ids)
    return inScope ? [{ activity, inScope }] : []
  })
  return (dishId, categoryId) =>
    candidates.find(({ inScope }) => inScope(dishId, categoryId))?.activity ?? null
}

export function secondHalfFinder(
  activities: SecondHalfActivity[],
  member: CartMember | null,
): DishFinder<SecondHalfActivity> {
  const candidates = activities.flatMap((activity) => {
    if (activity.member_only && !member) return []
    const categories = readSet(activity.category_ids)
    const dishes = readSet(activity.dish_ids)
    return categories && dishes ? [{ activity, categories, dishes }] : []
  })
  return (dishId, categoryId) =>
    // Beside categories, the dishes are only those that they held when the activity was saved.
    candidates.find(({ categories, dishes }) =>
      categories.size ? categories.has(String(categoryId)) : dishes.has(String(dishId)),
    )?.activity ?? null
}

export const matchMemberDay = (
  activities: MemberDayActivity[],
  member: CartMember | null,
  levels: LevelIds[],
): MemberDayActivity | null =>
  (member && activities.find((activity) => admitsLevel(activity, member.level_id, levels))) ?? null

export const memberDayScope = (activity: MemberDayActivity) =>
  readScope(activity.scope_type, activity.scope_ids) ?? (() => false)

/** What the activities that look at the whole order need to know of it. */
interface EligibleCart {
  eligibleAmount: number
  /** The lines open to promotions. */
  openLines: { id: Id; category_id: Id | null }[]
}

export const matchFullGift = (
  activities: FullGiftActivity[],
  member: CartMember | null,
  { eligibleAmount, openLines }: EligibleCart,
): FullGiftActivity | null =>
  activities.find((activity) => {
    if (activity.member_only && !member) return false
    if (!atLeast(eligibleAmount, Number(activity.condition_amount))) return false
    const inScope = readScope(activity.scope_type, activity.scope_ids)
    return !inScope || openLines.some((line) => inScope(line.id, line.category_id))
  }) ?? null

/** How much of its gift an activity gives for this amount. */
export function fullGiftQuantity(activity: FullGiftActivity, eligibleAmount: number): number {
  const times = Math.floor(roundTo(eligibleAmount / (Number(activity.condition_amount) || 1), 6))
  return (activity.gift_quantity || 1) * Math.min(Math.max(1, times), activity.limit_per_order || 1)
}

/**
 * The full reductions that an order gets, highest threshold first. Each one taken lowers the amount
 * that the next is tested against, and the first that doesn't stack ends the row.
 */
export function chainFullReductions(
  activities: FullReduceActivity[],
  { eligibleAmount, openLines }: EligibleCart,
): FullReduceActivity[] {
  const taken: FullReduceActivity[] = []
  let remaining = eligibleAmount
  for (const activity of activities) {
    if (activity.condition_amount == null || activity.reduce_amount == null) continue
    if (!atLeast(remaining, activity.condition_amount)) continue
    const dishes = readSet(activity.dish_ids)
    if (dishes?.size && !openLines.some((line) => dishes.has(String(line.id)))) continue
    taken.push(activity)
    if (activity.stackable !== 1) break
    remaining -= activity.reduce_amount
  }
  return taken
}

/** What a full gift gives, in words. */
export function getFullGiftDescription(activity: FullGiftActivity | null | undefined): string {
  if (!activity) return ''
  const gift = (activity.gift_value ? parseJson(activity.gift_value) : {}) as
    Record<string, unknown> | null | undefined
  if (!gift) return '赠品'
  const names: Record<string, unknown> = {
    dish: gift.dish_name || activity.gift_name || '菜品',
    coupon: gift.coupon_name || activity.gift_name || '优惠券',
    points: `${gift.points ?? 0}积分`,
    gift: gift.gift_name || '礼品',
  }
  // Points are booked once, whatever the quantity.
  const quantity = activity.gift_type === 'points' ? 1 : Number(activity.gift_quantity)
  return `${names[activity.gift_type] ?? '赠品'}${quantity > 1 ? ` x${quantity}` : ''}`
}
