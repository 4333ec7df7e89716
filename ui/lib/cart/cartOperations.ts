import { sameId, type Id } from '@/common/id'
import { readRecord } from '@/common/json'
import { roundQuantity, roundTo } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { inTenths } from '@/ui/lib/format'
import { getFullGiftDescription } from '@/ui/lib/marketing/promotionMatches'
import type { FullGiftActivity } from '@/ui/lib/marketing/promotions'
import type { CartMember } from '@/ui/lib/members/members'
import type { Dish } from '@/ui/lib/menu/dishes'
import type { SpecData } from '@/ui/lib/menu/specs'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import type { CartTable } from '@/ui/lib/orders/cartTable'
import { hasKeptPrice } from '@/ui/lib/pricing/priceCart'
import { type OrderMode } from '@/ui/lib/pricing/pricedCart'
import { readRow } from '@/ui/lib/read'
import { asNewLine, emptyCart, type CartState } from './cart'

const birthdayRate = 8.8

export const dishLine = (
  dish: Pick<Dish, 'id' | 'name' | 'price'> & Partial<Dish>,
  values: Partial<CartLine> = {},
): CartLine => ({
  id: dish.id,
  name: dish.name,
  image: dish.image ?? '',
  price: Number(dish.price),
  quantity: 1,
  is_gift: 0,
  is_temp: 0,
  discount_rate: 10,
  remark: '',
  spec_text: null,
  spec_selections: null,
  category_id: dish.category_id ?? null,
  is_weight: dish.is_weight ? 1 : 0,
  unit: dish.unit || '份',
  combo_id: null,
  combo_group_id: null,
  combo_name: null,
  combo_allow_marketing: null,
  full_gift_activity_id: null,
  ...values,
})

/**
 * The line that more of a dish joins. Gifts stay apart, or what is added would be free with them,
 * and so do the lines of a stored order, which the kitchen already has.
 */
export const findLineToJoin = (
  lines: CartLine[],
  dishId: Id,
  specText: string | null,
): CartLine | undefined =>
  lines.find(
    (line) =>
      sameId(line.id, dishId) &&
      (line.spec_text || null) === (specText || null) &&
      line.order_item_id == null &&
      line.combo_id == null &&
      !line.is_gift,
  )

export function addDish(cart: Pick<CartState, 'cartItems'>, dish: Dish, spec: SpecData | null) {
  const line = findLineToJoin(cart.cartItems, dish.id, spec?.specText ?? null)
  if (line) {
    line.quantity = roundQuantity(line.quantity + 1)
    return
  }
  cart.cartItems.push(
    dishLine(
      dish,
      spec
        ? {
            price: spec.finalPrice,
            spec_text: spec.specText,
            spec_selections: JSON.stringify(spec.selections),
          }
        : {},
    ),
  )
}

export function addTempDish(
  cart: CartState,
  { name, price, quantity, remark }: Pick<CartLine, 'name' | 'price' | 'quantity' | 'remark'>,
) {
  const values = { quantity, remark, is_temp: true, is_gift: false }
  cart.cartItems.push(dishLine({ id: 0, name, price }, values))
}

export const needsServedRight = '删除已上菜的菜品需要店长及以上权限'
export const needsGiftRight = '您没有赠菜权限'

/** The kitchen would never hear of more on a line that it has, so that becomes a line of its own. */
function orderMore(cart: CartState, line: CartLine, quantity: number) {
  const earlier = line.is_gift ? undefined : findLineToJoin(cart.cartItems, line.id, line.spec_text)
  const isSame =
    earlier?.name === line.name &&
    earlier.price === line.price &&
    earlier.discount_rate === line.discount_rate
  if (isSame) earlier.quantity = roundQuantity(earlier.quantity + quantity)
  else cart.cartItems.push({ ...asNewLine(line), quantity })
}

/**
 * Sets a line's quantity, or says why not. Less of a served dish is as grave as removing it, and
 * more of a gift as giving one.
 */
export function setQuantity(
  cart: CartState,
  line: CartLine,
  quantity: number,
  may: { deleteServed: boolean; give: boolean },
): string | null {
  if (line.combo_group_id) return '套餐菜品不可单独修改数量，如需调整请整组移除后重新加点'
  if (!(quantity > 0)) return null
  if (line.serving_status === 1 && quantity < line.quantity && !may.deleteServed) {
    return needsServedRight
  }
  if (line.is_gift && quantity > line.quantity && !may.give) return needsGiftRight
  // The ticket of a placed order may still be printing, and mark its lines later.
  const isPlaced = line.order_item_id != null && cart.resumedOrderStatus === 'confirmed'
  const isUnderWay = isPlaced || !!line.kitchen_printed || line.serving_status === 1
  // Neither a new weight nor what was taken off by mistake is another portion.
  const known = Math.max(line.quantity, line.ordered_quantity ?? 0)
  const more = isUnderWay && !line.is_weight ? Math.max(0, quantity - known) : 0
  if (more > 0) orderMore(cart, line, more)
  line.quantity = roundQuantity(quantity - more)
  return null
}

/** The lines that go together: a combo is only removed whole. */
export const linesRemovedWith = (cart: CartState, line: CartLine): CartLine[] =>
  line.combo_group_id
    ? cart.cartItems.filter(({ combo_group_id }) => combo_group_id === line.combo_group_id)
    : [line]

export function removeLines(cart: CartState, lines: CartLine[]) {
  for (const line of lines) {
    const index = cart.cartItems.indexOf(line)
    if (index >= 0) cart.cartItems.splice(index, 1)
  }
}

/** Takes back what came with the member; a rate set by hand stays. */
export function clearMember(cart: CartState) {
  cart.currentMember = null
  cart.selectedCoupon = null
  cart.pointsDeductionEnabled = false
  if (cart.memberDiscountApplied) {
    cart.discountRate = 10
    cart.memberDiscountApplied = false
  }
}

/** Tenths; 10 for a member without a discount, and for none. */
export function memberRate(member: CartMember | null): number {
  if (member?.isBirthdayMonth) return birthdayRate
  const discount = Number(member?.discount)
  return discount > 0 && discount < 1 ? inTenths(discount) : 10
}

function takeMemberRate(cart: CartState) {
  cart.discountRate = memberRate(cart.currentMember)
  cart.memberDiscountApplied = cart.discountRate !== 10
}

/** Puts a member on the order with the discount that is due, and says what happened. */
export function applyMember(cart: CartState, member: CartMember): string {
  clearMember(cart)
  cart.currentMember = member
  const rate = memberRate(member)
  if (rate === 10) return `已选择会员: ${member.name}`
  if (cart.discountRate !== 10 && !member.isBirthdayMonth) {
    return `已选择会员: ${member.name}（等级 ${rate} 折未覆盖当前手工折扣）`
  }
  takeMemberRate(cart)
  return member.isBirthdayMonth
    ? '祝您生日快乐！'
    : `已选择会员: ${member.name}（${member.level_name || '会员'} ${rate}折）`
}

/** An order at a table is eaten there, which decides its fees. */
export function selectTable(cart: CartState, table: CartTable): string {
  cart.currentTable = table
  cart.orderMode = 'dine_in'
  if (table.capacity && cart.guestCount > table.capacity) cart.guestCount = table.capacity
  return `已选择${table.number}号台`
}

export function switchOrderMode(cart: CartState, mode: OrderMode): string {
  if (mode === 'takeout') cart.currentTable = null
  cart.orderMode = mode
  return mode === 'dine_in' ? '已切换为堂食模式' : '已切换为外带模式'
}

/** Empties the cart for the next order; table, guests, mode and the member with its rate stay. */
export function resetCart(cart: CartState) {
  const { currentTable, guestCount, orderMode } = cart
  const currentMember = cart.currentMember && { ...cart.currentMember, isFromLastOrder: true }
  Object.assign(cart, emptyCart(), { currentTable, currentMember, guestCount, orderMode })
  takeMemberRate(cart)
}

/**
 * Puts the gift of the matched full-gift activity into the cart in place of an earlier one, and
 * says so. `isStillMatched` is asked after the dish was read, since the cart may have changed.
 */
export async function applyFullGift(
  query: QueryRows,
  cart: CartState,
  activity: FullGiftActivity | null,
  eligibleAmount: number,
  isStillMatched: () => boolean,
): Promise<string | null> {
  // An order from outside was sold with its gifts. Taking one away would have it priced and matched
  // anew, which brings the gift back, without end.
  if (hasKeptPrice(cart)) return null
  if (activity && cart.cartItems.some((l) => sameId(l.full_gift_activity_id, activity.id))) {
    return null
  }
  const earlier = cart.cartItems.find((line) => line.full_gift_activity_id != null)
  if (earlier) removeLines(cart, [earlier])
  if (!activity) return null
  if (activity.gift_type !== 'dish') {
    return `满赠活动：${activity.name}，赠${getFullGiftDescription(activity)}`
  }

  const gift: { dish_id?: Id } = readRecord(activity.gift_value)
  const dish = await readRow<Dish>(
    query,
    'SELECT id, name, price, image, category_id FROM dishes WHERE id = ?',
    [gift.dish_id ?? null],
  )
  if (!dish || !isStillMatched()) return null
  const times = Math.floor(roundTo(eligibleAmount / (Number(activity.condition_amount) || 1), 6))
  const quantity =
    (activity.gift_quantity || 1) * Math.min(Math.max(1, times), activity.limit_per_order || 1)
  cart.cartItems.push(
    dishLine(dish, {
      price: 0,
      quantity,
      is_gift: 1,
      remark: `满赠活动: ${activity.name}`,
      full_gift_activity_id: activity.id,
    }),
  )
  return `满赠活动：赠送 ${dish.name} x${quantity}`
}
