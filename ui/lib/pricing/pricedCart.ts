import type { MemberCoupon } from '@/ui/lib/marketing/promotions'
import type { CartMember } from '@/ui/lib/members/members'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import type { CartTable } from '@/ui/lib/orders/cartTable'
import type { FeeRule } from '@/ui/lib/orders/fees'

export type OrderMode = 'takeout' | 'dine_in'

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

/** What an open order was reduced by, in yuan, and what for. */
export interface ToldReduction {
  reduction: number
  order: Pick<PricedCart, 'cartItems' | 'currentMember' | 'discountRate' | 'orderTime'>
}

/** All that decides what an order costs, in the cart or stored. */
export interface PricedCart {
  cartItems: CartLine[]
  orderMode: OrderMode
  currentTable: CartTable | null
  currentMember: CartMember | null
  guestCount: number
  /** Tenths: 10 is no order discount. */
  discountRate: number
  wipeZeroAmount: number
  isFreeOrder: boolean
  /** Nobody has decided anew whether the order is free, so its new dishes are not. */
  isFreeAsTaken: boolean
  selectedCoupon: MemberCoupon | null
  pointsDeductionEnabled: boolean
  /** Local time text. The promotions that ran when the order began count, also when it is taken back. */
  orderTime: string | null
  /** The stored open order that this cart was taken back from. */
  resumedOrderNo: string | null
  keptAmounts: KeptAmounts | null
  /** Its guest is asked for no more than was said at the table. */
  told: ToldReduction | null
  /** The rates with which that order was stored. */
  frozenFees: FeeRule[]
}

/** The count that is charged and stored. That of the last table is out of sight without a table. */
export const guestsOf = (cart: PricedCart): number =>
  ((cart.currentTable || cart.resumedOrderNo) && cart.guestCount) || 1

export const beginningOf = ({ orderTime }: Pick<PricedCart, 'orderTime'>): Date =>
  orderTime ? new Date(orderTime) : new Date()
