import type { Id } from '@/common/id'
import type { Attribution, FullGiftActivity, MemberCoupon } from '@/ui/lib/marketing/promotions'
import type { CartMember } from '@/ui/lib/members/members'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import type { CartTable } from '@/ui/lib/orders/cartTable'
import type { FeeRecord } from '@/ui/lib/orders/fees'
import type { BilledOrder } from '@/ui/lib/pricing/bill'

/** What is to be paid for: a cart, or the open order of a table. Amounts are in yuan. */
export interface CheckoutRequest {
  tableInfo: Pick<CartTable, 'id' | 'number'> | null
  memberInfo: CartMember | null
  cartItems: CartLine[]
  /** What each line got for itself, and not as its part of the whole order's. */
  lineReductions: number[]
  originalAmount: number
  /** Tenths. */
  discountRate: number
  /** The part of the reduction that the order stores. */
  discountAmount: number
  wipeZero: number
  /** After every discount, fee and points deduction. */
  finalAmount: number
  /** The same amounts as its bill takes them, beside the lines. */
  bill: BilledOrder
  isFreeOrder?: boolean
  /** Left out, an order keeps the room fee and the guests that it has stored. */
  serviceFee?: number
  guestCount?: number
  /** The number for a new order. */
  newOrderNo?: string | null
  resumedOrderNo: string | null
  resumedOrderId: Id | null
  resumedUpdatedAt?: string | null
  selectedCoupon?: MemberCoupon | null
  additionalFees?: FeeRecord[]
  activityAttribution?: Attribution[]
  fullGiftActivity?: FullGiftActivity | null
  pointsDeduction?: { amount: number; points: number } | null
  /** Only decides the kind of pickup number. */
  reservationInfo?: object | null
}
