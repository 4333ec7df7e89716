import type { Id } from '@/common/id'
import type { Attribution, MemberCoupon } from '@/ui/lib/marketing/promotions'
import type { CouponFace } from '@/ui/lib/members/coupons'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import type { FeeRecord } from '@/ui/lib/orders/fees'

/** Everything that a checkout writes, gathered and calculated before. Amounts are in yuan. */
export interface Sale {
  orderNo: string
  /** The order was placed or held before and is being completed. */
  isResume: boolean
  /** Its `updated_at` when it was taken into a cart; without one, later changes aren't noticed. */
  resumedUpdatedAt?: string | null
  /** Local time text, the time of everything that the sale writes. */
  now: string
  operatorId: Id | null
  operatorName: string | null
  /** For a direct sale; a completed order keeps the table that it has. */
  tableId: Id | null
  member: SaleMember | null
  /** Where the order has none yet. */
  customerNo: string | null

  originalAmount: number
  /** Tenths. */
  discountRate: number
  /** The order discount's part alone. */
  discountAmount: number
  wipeZero: number
  /** After every discount, fee and points deduction, before a deposit. */
  finalAmount: number
  /** The room fee within `finalAmount`; without it an order keeps the one it has stored. */
  serviceFee?: number | null
  guestCount?: number | null
  finalRemarkText: string

  /** A pay method code; `free` for a free order. */
  paymentMethod: string
  /** What is collected now: the final amount less the deposit. */
  amountDue: number
  finalReceived: number
  finalChange: number
  /** The online payment that a refund will have to find again. */
  onlinePayment?: OnlinePayment | null
  deposit?: AppliedDeposit | null

  cartItems: CartLine[]
  /** What each line got for itself, or nothing; the order's other reductions are shared by price. */
  lineReductions: number[]
  additionalFees: FeeRecord[]
  activityAttribution: Attribution[]
  pointsDeduction?: { amount: number; points: number } | null
  selectedCoupon?: Pick<MemberCoupon, 'id'> | null
  fullGift?: FullGift | null
  /** One for each line whose dish keeps stock. */
  stockDeductions: StockDeduction[]
  /** Selling more than there is in stock is refused. */
  stockForbid: boolean
}

export interface SaleMember {
  id: Id
  /** The member's row is gone: the sale is booked without it. */
  missing?: boolean
  earnedPoints: number
  /** Only a level that is to be set now. */
  newLevel: Id | null
}

export interface OnlinePayment {
  outTradeNo: string
  platformOrderNo: string | null
}

export interface AppliedDeposit {
  reservationId: Id
  applied: number
  /** The part above the final amount, which goes back to the guest. */
  excess: number
  /** How the deposit was paid. */
  payMethod: string | null
}

export interface StockDeduction {
  id: Id
  name: string
  quantity: number
}

/** What the full-gift activity of this name gives. */
export interface FullGift {
  name: string
  coupon?: { template: CouponFace; quantity: number; expireAt: string } | null
  points?: number
  item?: { name: string; quantity: number } | null
}

/** The member whose account the sale moves. */
export const presentMember = ({ member }: Pick<Sale, 'member'>): SaleMember | null =>
  member && !member.missing ? member : null
