import type { Id } from '@/common/id'
import { DAY_MS } from '@/common/time'
import type { CartMember } from '@/ui/lib/members/members'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import type { CartTable } from '@/ui/lib/orders/cartTable'
import type { FeeRule } from '@/ui/lib/orders/fees'
import { beginningOf, type KeptAmounts, type PricedCart } from '@/ui/lib/pricing/pricedCart'

export interface CartState extends PricedCart {
  /** The order discount came with the member and goes with the member. */
  memberDiscountApplied: boolean
  /** Drawn with the first dish, so that a saved cart that was sold since can be told. */
  newOrderNo: string | null
  resumedOrderId: Id | null
  resumedUpdatedAt: string | null
  resumedOrderStatus: string | null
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
