import { sameId, type Id } from '@/common/id'
import { readRecord } from '@/common/json'
import type { QueryRows } from '@/common/sql'
import { getFullGiftDescription } from '@/ui/lib/marketing/promotionMatches'
import type { FullGiftActivity } from '@/ui/lib/marketing/promotions'
import { checkStock, type Dish } from '@/ui/lib/menu/dishes'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import { hasKeptPrice } from '@/ui/lib/pricing/priceCart'
import { readRow } from '@/ui/lib/read'
import { loadCashierSettings } from '@/ui/lib/settings/cashierSettings'
import type { CartState } from './cart'
import { dishLine, removeLines, setQuantity } from './cartOperations'
import { holdsChanges, isFullGift } from './orderFace'

interface FullGift {
  activity: FullGiftActivity
  quantity: number
}

interface Answer {
  given?: string
  /** Why the dish can't be given. */
  missing?: string
}

const isServed = (line: CartLine) => line.serving_status === 1

const isOnlyTakenBack = (cart: CartState) =>
  !!cart.resumedOrderNo &&
  !holdsChanges(cart) &&
  // One that was given at the till is earned anew with each change.
  cart.cartItems.every(
    ({ order_item_id, full_gift_activity_id: id }) =>
      id == null || order_item_id != null || sameId(id, cart.resumedFace?.fullGift),
  )

/** Those that may still give something: no other one does beside what an order brings along. */
export function openFullGifts(cart: CartState, activities: FullGiftActivity[]): FullGiftActivity[] {
  const gifts = cart.cartItems.filter(isFullGift)
  if (gifts.every(isServed) || !isOnlyTakenBack(cart)) return activities
  return activities.filter(({ id }) => gifts.some((line) => sameId(line.full_gift_activity_id, id)))
}

async function readGiftDish(query: QueryRows, { gift_value }: FullGiftActivity) {
  const { dish_id } = readRecord(gift_value) as { dish_id?: Id | null }
  const [dish, { stock }] = await Promise.all([
    readRow<Dish>(
      query,
      `SELECT id, name, price, image, category_id, status, stock, stock_enabled
       FROM dishes WHERE id = ?`,
      [dish_id ?? null],
    ),
    loadCashierSettings(query),
  ])
  return { dish, stock }
}

/** From -1, for a gift that was only held, to 1 for one that the kitchen has. */
const progress = ({ kitchen_printed = 0, is_held = 0 }: CartLine) => kitchen_printed - is_held

/** Brings the dish's lines to the number that is due, as far as there is any left. */
function giveDish(
  cart: CartState,
  lines: CartLine[],
  { activity, quantity }: FullGift,
  { dish, stock }: Awaited<ReturnType<typeof readGiftDish>>,
  mayTakeBack: boolean,
): Answer {
  const present = lines.reduce((sum, line) => sum + line.quantity, 0)
  let surplus = mayTakeBack ? present - quantity : 0
  for (const line of lines.toReversed().sort((a, b) => progress(a) - progress(b))) {
    if (surplus <= 0) break
    const less = Math.min(line.quantity, surplus)
    surplus -= less
    line.quantity -= less
    if (!line.quantity) removeLines(cart, [line])
  }

  let more = Math.max(0, quantity - present)
  while (more && (dish?.status !== 1 || checkStock(dish, cart.cartItems, stock, more).refused)) {
    more--
  }
  if (!dish || !more) {
    const name = dish?.name ?? '赠品'
    const missing = `满赠活动「${activity.name}」的${name}已沽清或库存不足，本单不赠送`
    return present ? {} : { missing }
  }
  const line = lines.at(-1)
  if (line) setQuantity(cart, line, line.quantity + more, { takeOff: () => true, give: true })
  else {
    cart.cartItems.push(
      dishLine(dish, {
        price: 0,
        quantity: more,
        is_gift: 1,
        remark: `满赠活动: ${activity.name}`,
        full_gift_activity_id: activity.id,
      }),
    )
  }
  return { given: `满赠活动：赠送 ${dish.name} x${present + more}` }
}

/**
 * Lets the cart's gift follow the full gift that it matches now: the dish comes, changes its number
 * and goes. What was served, or taken off by hand, is left alone, and an order that is only taken
 * back keeps what it was given.
 */
export async function applyFullGiftLine(
  query: QueryRows,
  cart: CartState,
  matched: () => FullGift | null,
): Promise<Answer> {
  // An order from outside was sold with its gifts. Taking one away would have it priced and matched
  // anew, which brings the gift back, without end.
  if (hasKeptPrice(cart)) return {}
  const gift = matched()
  const found =
    gift?.activity.gift_type === 'dish' ? await readGiftDish(query, gift.activity) : null
  const now = matched()
  // The cart has changed while the dish was read, and is followed anew.
  if (now?.activity.id !== gift?.activity.id || now?.quantity !== gift?.quantity) return {}

  const id = gift?.activity.id ?? null
  const mayTakeBack = !isOnlyTakenBack(cart)
  if (!gift && !mayTakeBack) {
    // One that was undone may be earned again.
    if (cart.fullGiftId != null) cart.fullGiftId = cart.resumedFace?.fullGift ?? null
    return {}
  }
  const gifts = cart.cartItems.filter(isFullGift)
  const lines = gifts.filter((line) => sameId(line.full_gift_activity_id, id))
  const isKnown = lines.length > 0 || sameId(cart.fullGiftId, id)
  removeLines(
    cart,
    gifts.filter((line) => mayTakeBack && !lines.includes(line) && !isServed(line)),
  )
  cart.fullGiftId = id
  if (!gift) return {}
  if (found) {
    const isLeftAlone = isKnown && (!lines.length || lines.some(isServed))
    return isLeftAlone ? {} : giveDish(cart, lines, gift, found, mayTakeBack)
  }
  const { activity } = gift
  return isKnown
    ? {}
    : { given: `满赠活动：${activity.name}，赠${getFullGiftDescription(activity)}` }
}
