import type { Id } from '@/common/id'
import { DAY_MS } from '@/common/time'
import type { MemberCoupon } from '@/ui/lib/marketing/promotions'
import type { CartMember } from '@/ui/lib/members/members'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import type { FeeRule } from '@/ui/lib/orders/fees'
import type { CartTable } from '@/ui/lib/tables/table'

export type OrderMode = 'takeout' | 'dine_in'

/**
 * The amounts at which an order from outside was sold. They stand as long as what was priced
 * (`pricedCart`) is unchanged.
 */
interface KeptAmounts {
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
  pointsDeductionEnabled: boolean
  /**
   * Local time text. An order keeps the promotions of the moment at which it began, so that it costs
   * the same when it is taken back.
   */
  orderTime: string | null
  /** Drawn with the first dish, so that a saved cart that was sold since can be told. */
  newOrderNo: string | null
  /** The stored open order that this cart was taken back from. */
  resumedOrderNo: string | null
  resumedOrderId: Id | null
  resumedUpdatedAt: string | null
  resumedOrderStatus: string | null
  keptAmounts: KeptAmounts | null
  /** The rates with which that order was stored. */
  frozenFees: FeeRule[]
}

/** An open order on its way back into the cart. */
export interface ResumedOrder {
  orderNo: string
  orderId: Id
  updatedAt: string | null
  orderStatus: string
  orderTime?: string | null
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
  frozenFees?: FeeRule[]
}

/** The count that is charged and stored. That of the last table is out of sight without a table. */
export const guestsOf = (cart: CartState): number =>
  ((cart.currentTable || cart.resumedOrderNo) && cart.guestCount) || 1

export const beginningOf = ({ orderTime }: CartState): Date =>
  orderTime ? new Date(orderTime) : new Date()

/** Dishes that were never stored and stood on the till for hours, overnight as a rule. */
export const isLeftOver = (cart: CartState): boolean =>
  !cart.resumedOrderNo && Date.now() - beginningOf(cart).getTime() > DAY_MS / 4

/** A line without its stored order: neither printed nor served. */
export function asNewLine(line: CartLine): CartLine {
  const fresh = { ...line }
  delete fresh.order_item_id
  delete fresh.ordered_quantity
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
  pointsDeductionEnabled: false,
  orderTime: null,
  newOrderNo: null,
  resumedOrderNo: null,
  resumedOrderId: null,
  resumedUpdatedAt: null,
  resumedOrderStatus: null,
  keptAmounts: null,
  frozenFees: [],
})
