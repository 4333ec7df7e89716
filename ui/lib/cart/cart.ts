import type { Id } from '@/common/id'
import { DAY_MS } from '@/common/time'
import { memberRate, type CartMember } from '@/ui/lib/members/members'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import type { CartTable } from '@/ui/lib/orders/cartTable'
import type { FeeRule } from '@/ui/lib/orders/fees'
import { beginningOf, type KeptAmounts, type PricedCart } from '@/ui/lib/pricing/pricedCart'
import type { OrderFace } from './orderFace'

export interface CartState extends PricedCart {
  /** The order's rate came with the member, and not by hand. */
  memberDiscountApplied: boolean
  /** Of the order before. Maybe not the guest of this one, and so only proposed. */
  lastMember: CartMember | null
  /** The full gift that was added, or taken off since: it is not added again. */
  fullGiftId: Id | null
  /** Drawn with the first dish, so that a saved cart that was sold since can be told. */
  newOrderNo: string | null
  /** What the party that keeps the table has ordered last. */
  partyOrderNo: string | null
  resumedOrderId: Id | null
  resumedUpdatedAt: string | null
  resumedOrderStatus: string | null
  resumedCustomerNo: string | null
  resumedIsPlaced: boolean
  resumedFace: OrderFace | null
}

/** An open order on its way back into the cart. */
export interface ResumedOrder {
  orderNo: string
  orderId: Id
  updatedAt: string | null
  orderStatus: string
  isPlaced?: boolean
  /** The number that is called when the order is ready. */
  customerNo?: string | null
  orderTime?: string | null
  /** The whole row: without it the room fee and the minimum spend would vanish. */
  table: CartTable | null
  member: CartMember | null
  guestCount: number
  /** Tenths. */
  discountRate: number
  wipeZero: number
  isFreeOrder?: boolean
  items: CartLine[]
  /** Only for an order from outside, whose price must not be calculated anew. */
  storedAmounts?: Omit<KeptAmounts, 'pricedCart'> | null
  /** Yuan that its rate and its promotions take off. */
  reduction?: number
  frozenFees?: FeeRule[]
}

/** Dishes that were never stored and were forgotten on the till: the next order is not of their time. */
export const isLeftOver = (cart: CartState): boolean =>
  !cart.resumedOrderNo && Date.now() - beginningOf(cart).getTime() > DAY_MS / 24

/** A line without its stored order: neither printed nor served. */
export function asNewLine(line: CartLine): CartLine {
  const fresh = { ...line }
  delete fresh.as_free
  delete fresh.order_item_id
  delete fresh.ordered_quantity
  delete fresh.serving_status
  delete fresh.kitchen_printed
  delete fresh.is_held
  return fresh
}

/** What a guest is given for the dishes of a cart: it ends with the last of them. */
const nothingGiven = () => ({
  discountRate: 10,
  memberDiscountApplied: false,
  wipeZeroAmount: 0,
  isFreeOrder: false,
  isFreeAsTaken: false,
  selectedCoupon: null,
  pointsDeductionEnabled: false,
  fullGiftId: null,
})

export const emptyCart = (): CartState => ({
  ...nothingGiven(),
  cartItems: [],
  orderMode: 'takeout',
  currentTable: null,
  currentMember: null,
  lastMember: null,
  guestCount: 1,
  orderTime: null,
  newOrderNo: null,
  partyOrderNo: null,
  resumedOrderNo: null,
  resumedOrderId: null,
  resumedUpdatedAt: null,
  resumedOrderStatus: null,
  resumedCustomerNo: null,
  resumedIsPlaced: false,
  resumedFace: null,
  keptAmounts: null,
  told: null,
  frozenFees: [],
})

/** The last dish has gone, and its guest maybe too; a chosen member still has the level's rate. */
export function endWithLastDish(cart: CartState) {
  const discountRate = memberRate(cart.currentMember)
  Object.assign(cart, nothingGiven(), { discountRate, memberDiscountApplied: discountRate < 10 })
  if (!cart.resumedOrderNo) cart.orderTime = null
}

/**
 * Begins the next order. A party that has ordered keeps its table and may order more; one that has
 * paid or left keeps nothing.
 */
export function beginNextOrder(cart: CartState, { partyStays }: { partyStays: boolean }) {
  const { orderMode, currentTable } = cart
  const lastMember = cart.currentMember ?? cart.lastMember
  const partyOrderNo = cart.resumedOrderNo ?? cart.newOrderNo
  const party = { currentTable, lastMember, partyOrderNo }
  Object.assign(cart, emptyCart(), { orderMode }, partyStays && party)
}

/** The party has paid or moved: whoever is at its table now is another one. */
export const leaveTable = (cart: CartState) =>
  Object.assign(cart, { currentTable: null, partyOrderNo: null, lastMember: null, guestCount: 1 })

/** Whose stored order lies in the cart, in the words of the staff. */
export function partyOf({ currentTable, resumedCustomerNo }: CartState): string {
  if (currentTable) return `桌台 ${currentTable.number}`
  return resumedCustomerNo ? `取餐号 ${resumedCustomerNo}` : ''
}
