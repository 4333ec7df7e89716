import type { Id } from '../../common/id'
import type { FeeRecord } from './fees'
import type { MemberCoupon } from './promotions'

/** Flags come as 0 or 1 from the database and as booleans from the page. */
export type Flag = 0 | 1 | boolean

export type OrderMode = 'takeout' | 'dine_in'

export interface CartLine {
  /** The dish; 0 for a temporary one. */
  id: Id
  name: string
  image: string
  /** Yuan for one unit, specification included, before the line discount. */
  price: number
  /** Up to three places for weighed dishes. */
  quantity: number
  is_gift: Flag
  is_temp: Flag
  /** Tenths: 10 is the full price, and so is a missing value. */
  discount_rate?: number | null
  remark: string
  spec_text: string | null
  /** JSON: dish lines hold {group id: [item ids]}, combo lines a list of the chosen items. */
  spec_selections: string | null
  category_id: Id | null
  is_weight: 0 | 1
  unit: string
  combo_id: Id | null
  /** Shared by all lines of one added combo. */
  combo_group_id: string | null
  combo_name: string | null
  /** 0 keeps the line out of promotions and of the order discount. */
  combo_allow_marketing: 0 | 1 | null
  /** The full-gift activity that added this line. */
  full_gift_activity_id: Id | null
  /** The three below stand only on lines of an order that was taken back. */
  order_item_id?: Id
  serving_status?: number
  kitchen_printed?: number
}

/** A row of `tables`. */
export interface CartTable {
  id: Id
  number: string
  type?: string | null
  capacity?: number | null
  status?: number
  min_consumption?: number | null
  service_fee_enabled?: number | null
  service_fee_type?: string | null
  service_fee?: number | null
}

/** A row of `members` with the name and the discount of its level. */
export interface CartMember {
  id: Id
  name: string
  phone?: string | null
  balance?: number | null
  points?: number | string | null
  level_id?: Id | null
  level_name?: string | null
  /** Fraction: 0.95 is 5 % off. */
  discount?: number | null
  total_consume?: number | null
  isBirthdayMonth?: boolean
}

/**
 * The amounts at which an order from outside was sold. They stand as long as what was priced
 * (`pricedCart`) is unchanged.
 */
export interface KeptAmounts {
  originalAmount: number
  discountAmount: number
  /** Its delivery fee. */
  serviceFee: number
  finalAmount: number
  pricedCart: string
}

export interface CartState {
  cartItems: CartLine[]
  orderMode: OrderMode
  currentTable: CartTable | null
  currentMember: CartMember | null
  guestCount: number
  /** Tenths: 10 is no order discount. */
  discountRate: number
  /** The order discount came with the member and goes with the member. */
  memberDiscountApplied: boolean
  wipeZeroAmount: number
  isFreeOrder: boolean
  selectedCoupon: MemberCoupon | null
  additionalFees: FeeRecord[]
  pointsDeductionEnabled: boolean
  /** Drawn with the first dish, so that a saved cart that was sold since can be told. */
  newOrderNo: string | null
  /** The stored open order that this cart was taken back from. */
  resumedOrderNo: string | null
  resumedOrderId: Id | null
  resumedUpdatedAt: string | null
  resumedOrderStatus: string | null
  keptAmounts: KeptAmounts | null
}

/** An open order on its way back into the cart. */
export interface ResumedOrder {
  orderNo: string
  orderId: Id
  updatedAt: string | null
  orderStatus: string
  /** The whole row: without it the room fee and the minimum spend would vanish. */
  table: CartTable | null
  member: CartMember | null
  guestCount: number
  /** Tenths. */
  discountRate: number
  wipeZero: number
  items: CartLine[]
  /** Only for an order from outside, whose price must not be calculated anew. */
  storedAmounts?: Omit<KeptAmounts, 'pricedCart'> | null
}

/** A line without its stored order: neither printed nor served. */
export function asNewLine(line: CartLine): CartLine {
  const fresh = { ...line }
  delete fresh.order_item_id
  delete fresh.serving_status
  delete fresh.kitchen_printed
  return fresh
}

export const emptyCart = (): CartState => ({
  cartItems: [],
  orderMode: 'takeout',
  currentTable: null,
  currentMember: null,
  guestCount: 1,
  discountRate: 10,
  memberDiscountApplied: false,
  wipeZeroAmount: 0,
  isFreeOrder: false,
  selectedCoupon: null,
  additionalFees: [],
  pointsDeductionEnabled: false,
  newOrderNo: null,
  resumedOrderNo: null,
  resumedOrderId: null,
  resumedUpdatedAt: null,
  resumedOrderStatus: null,
  keptAmounts: null,
})
