import type { Id } from '../../common/id'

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

export interface TimeDiscount {
  id: Id
  name: string
  /** Coefficient: 0.8 is 20 % off. */
  discount_rate: number
  weekdays: string | null
  scope_type: string | null
  scope_ids: string | null
  member_only: number | null
  member_levels: string | null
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

export interface MemberDayActivity {
  id: Id
  name: string
  day_type: string
  day_value: string | null
  /** "rate" takes a coefficient in `discount_value`; any other type takes yuan. */
  discount_type: string
  discount_value: number
  scope_type: string | null
  scope_ids: string | null
  member_levels: string | null
}

export interface FullGiftActivity {
  id: Id
  name: string
  condition_amount: number
  /** "dish", "coupon", "points" or "gift". */
  gift_type: string
  /** JSON whose fields depend on the type. */
  gift_value: string | null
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
