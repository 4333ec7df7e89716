import { DAY_MS } from '@/common/time'
import { emptyCart, type CartState } from './cart'

/** Its place in the local storage. */
export const savedCartKey = 'cashier_cache'

/** The cart as text, for a reload or a restart of the till. */
export const packCart = (cart: CartState, now = Date.now()): string =>
  JSON.stringify({ ...cart, timestamp: now })

/** When the text of a cart that can be read was packed. */
export const packedAt = (text: string): number => JSON.parse(text).timestamp

/** The saved cart, or null when it is older than a day or can't be read. */
export function unpackCart(text: string, now = Date.now()): CartState | null {
  try {
    const saved = JSON.parse(text)
    if (!Array.isArray(saved.cartItems) || !(now - saved.timestamp <= DAY_MS)) return null
    const known = Object.entries(emptyCart()).map(([field, empty]) => [
      field,
      saved[field] ?? empty,
    ])
    return Object.fromEntries(known)
  } catch {
    return null
  }
}
