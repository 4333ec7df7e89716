import { DAY_MS } from '@/common/time'
import { emptyCart, type CartState } from './cart'

/** Its place in the local storage. */
export const savedCartKey = 'cashier_cache'

/** The cart as text, for a reload or a restart of the till; `run` is the one that packs it. */
export const packCart = (cart: CartState, run: number, now = Date.now()): string =>
  JSON.stringify({ ...cart, run, timestamp: now })

/** The run of the application that has packed a cart that can be read. */
export const packedIn = (text: string): number => JSON.parse(text).run

/** The saved cart, or null when it is older than a day or can't be read. */
export function unpackCart(text: string, now = Date.now()): CartState | null {
  try {
    const saved = JSON.parse(text)
    if (!Array.isArray(saved.cartItems) || !(now - saved.timestamp <= DAY_MS)) return null
    // An earlier version told only by the status that its order was placed.
    saved.resumedIsPlaced ??= saved.resumedOrderStatus === 'confirmed'
    const known = Object.entries(emptyCart()).map(([field, empty]) => [
      field,
      saved[field] ?? empty,
    ])
    return Object.fromEntries(known)
  } catch {
    return null
  }
}
