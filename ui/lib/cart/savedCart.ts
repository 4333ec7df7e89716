import { DAY_MS } from '@/common/time'
import { emptyCart, type CartState } from './cart'
import { memberRate } from './cartOperations'

/** Its place in the local storage. */
export const savedCartKey = 'cashier_cache'

const savedFields = [
  'cartItems',
  'currentTable',
  'currentMember',
  'guestCount',
  'orderMode',
  'discountRate',
  'wipeZeroAmount',
  'isFreeOrder',
  'orderTime',
  'newOrderNo',
  'resumedOrderNo',
  'resumedOrderId',
  'resumedUpdatedAt',
  'resumedOrderStatus',
  'keptAmounts',
  'frozenFees',
] as const satisfies (keyof CartState)[]

/** The cart as text, for a reload or a restart of the till. */
export const packCart = (cart: CartState, now = Date.now()): string =>
  JSON.stringify({
    ...Object.fromEntries(savedFields.map((field) => [field, cart[field]])),
    timestamp: now,
  })

/** The saved cart, or null when it is older than a day or can't be read. */
export function unpackCart(text: string, now = Date.now()): CartState | null {
  try {
    const saved = JSON.parse(text)
    if (!Array.isArray(saved.cartItems) || !(now - saved.timestamp <= DAY_MS)) return null
    const present = savedFields.filter((field) => saved[field] != null)
    const cart: CartState = {
      ...emptyCart(),
      ...Object.fromEntries(present.map((field) => [field, saved[field]])),
    }
    // Left over from the last order, the member's rate must go with the member, not to a stranger.
    cart.memberDiscountApplied =
      !cart.cartItems.length &&
      cart.discountRate < 10 &&
      cart.discountRate === memberRate(cart.currentMember)
    return cart
  } catch {
    return null
  }
}
