import { sameId, type Id } from '@/common/id'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import { guestsOf } from '@/ui/lib/pricing/pricedCart'
import type { CartState } from './cart'

/** All that the staff decide of an order. Marks, prices and a full gift change by themselves. */
export interface OrderFace {
  table?: Id
  member?: Id
  guests: number
  discountRate: number
  wipeZero: number
  isFreeOrder: boolean
  /** Whatever their order. */
  dishes: string[]
  /** The activity that gave a dish. */
  fullGift?: Id | null
}

export const isFullGift = (line: CartLine): boolean => line.full_gift_activity_id != null

export const orderFace = (cart: CartState): OrderFace => ({
  table: cart.currentTable?.id,
  member: cart.currentMember?.id,
  guests: guestsOf(cart),
  discountRate: cart.discountRate,
  wipeZero: cart.wipeZeroAmount,
  isFreeOrder: cart.isFreeOrder,
  dishes: cart.cartItems
    .filter((line) => !isFullGift(line))
    .map(({ order_item_id, quantity, discount_rate, is_gift, remark }) =>
      JSON.stringify([order_item_id, quantity, discount_rate || 10, !!is_gift, remark]),
    )
    .sort(),
  fullGift: cart.cartItems.find(isFullGift)?.full_gift_activity_id,
})

/** Whether the cart says what no stored order says, and what would be lost with it. */
export function holdsChanges(cart: CartState): boolean {
  const { resumedFace: taken } = cart
  if (!cart.resumedOrderNo) return !cart.cartItems.every(isFullGift)
  if (!taken) return true
  const { fullGift, ...face } = orderFace(cart)
  // One that is still due was taken off by hand.
  const isGiftRefused = !fullGift && sameId(taken.fullGift, cart.fullGiftId)
  return (
    isGiftRefused || JSON.stringify({ ...face, fullGift: taken.fullGift }) !== JSON.stringify(taken)
  )
}
