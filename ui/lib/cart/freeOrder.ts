import { givenAway } from '@/ui/lib/orders/cartLine'
import type { CartState } from './cart'

const restore = ({ cartItems }: CartState) => {
  for (const line of cartItems) Object.assign(line, line.as_free)
}

/**
 * Follows each edit of a free order that was taken back: dishes that join it are paid for, and make
 * gifts of the others as long as they stay. Tells whether they have just ended the free order.
 */
export function followFreeOrder(cart: CartState): boolean {
  if (!cart.isFreeAsTaken) return false
  const wasFree = cart.isFreeOrder
  if (wasFree) {
    for (const line of cart.cartItems) {
      const { is_gift, full_gift_activity_id } = line
      if (line.order_item_id != null) line.as_free ??= { is_gift, full_gift_activity_id }
    }
  }
  cart.isFreeOrder = cart.cartItems.every((line) => line.is_gift || line.as_free)
  if (cart.isFreeOrder) restore(cart)
  else for (const line of cart.cartItems) if (line.as_free) Object.assign(line, givenAway)
  return wasFree && !cart.isFreeOrder
}

/** Somebody with the right decides, for all dishes. */
export function setFreeOrder(cart: CartState, isFreeOrder: boolean) {
  if (cart.isFreeAsTaken) restore(cart)
  Object.assign(cart, { isFreeOrder, isFreeAsTaken: false })
}
