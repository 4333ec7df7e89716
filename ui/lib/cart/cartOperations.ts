import { sameId, type Id } from '@/common/id'
import { roundQuantity } from '@/common/money'
import { memberRate, type CartMember } from '@/ui/lib/members/members'
import type { Dish } from '@/ui/lib/menu/dishes'
import type { SpecData } from '@/ui/lib/menu/specs'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import type { CartTable } from '@/ui/lib/orders/cartTable'
import type { OrderMode } from '@/ui/lib/pricing/pricedCart'
import { asNewLine, type CartState } from './cart'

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
 * The line that more of a dish joins. Gifts, other discounts, prices and remarks stay apart, or what
 * is added would have them too; so do the lines of a stored order, which the kitchen already has, and
 * what was weighed, since each portion has its own weight.
 */
export const findLineToJoin = (
  lines: CartLine[],
  more: Pick<CartLine, 'id' | 'name' | 'price' | 'spec_text' | 'remark'> &
    Partial<Pick<CartLine, 'discount_rate' | 'is_gift'>>,
): CartLine | undefined =>
  lines.find(
    (line) =>
      sameId(line.id, more.id) &&
      line.name === more.name &&
      line.price === more.price &&
      (line.spec_text || null) === (more.spec_text || null) &&
      line.remark === more.remark &&
      (line.discount_rate || 10) === (more.discount_rate || 10) &&
      !line.is_gift === !more.is_gift &&
      line.order_item_id == null &&
      line.combo_id == null &&
      !line.is_weight,
  )

export function addDish(cart: Pick<CartState, 'cartItems'>, dish: Dish, spec: SpecData | null) {
  const added = dishLine(
    dish,
    spec
      ? {
          price: spec.finalPrice,
          spec_text: spec.specText,
          spec_selections: JSON.stringify(spec.selections),
        }
      : {},
  )
  const line = findLineToJoin(cart.cartItems, added)
  if (line) line.quantity = roundQuantity(line.quantity + 1)
  else cart.cartItems.push(added)
}

export function addTempDish(
  cart: CartState,
  { name, price, quantity, remark }: Pick<CartLine, 'name' | 'price' | 'quantity' | 'remark'>,
) {
  const values = { quantity, remark, is_temp: true, is_gift: false }
  cart.cartItems.push(dishLine({ id: 0, name, price }, values))
}

export const needsServedRight = '删除已上菜的菜品需要店长及以上权限'
const needsReturnRight = '您没有未上菜退菜权限'
export const needsGiftRight = '您没有赠菜权限'

/** The parts of an order's lines that a cart has no longer. */
export const takenOff = <Line extends { id: Id; quantity: number }>(
  ordered: Line[],
  left: CartLine[],
): { line: Line; quantity: number }[] =>
  ordered
    .map((line) => {
      const kept = left.find(({ order_item_id }) => sameId(order_item_id, line.id))
      return { line, quantity: roundQuantity(line.quantity - (kept?.quantity ?? 0)) }
    })
    .filter(({ quantity }) => quantity > 0)

/** The parts of a cart's lines that its stored order doesn't have. A full gift comes by itself. */
export const addedSince = (lines: CartLine[]): { line: CartLine; quantity: number }[] =>
  lines
    .filter((line) => line.full_gift_activity_id == null)
    .map((line) => {
      const { quantity, ordered_quantity = 0 } = line
      return { line, quantity: roundQuantity(quantity - ordered_quantity) }
    })
    .filter(({ quantity }) => quantity > 0)

/**
 * Why these lines of the cart may not shrink to what would be left of them, or null. What a placed
 * order loses is returned, as at its table; what was only added in the cart is not.
 */
export function refuseTakingOff(
  { resumedIsPlaced }: Pick<CartState, 'resumedIsPlaced'>,
  lines: CartLine[],
  left: CartLine[],
  mayTakeOff: (served: boolean) => boolean,
): string | null {
  const ordered = lines.flatMap(({ order_item_id: id, quantity, ordered_quantity, ...line }) => {
    if (id == null) return []
    const known = Math.min(quantity, ordered_quantity ?? quantity)
    return { id, quantity: known, isServed: line.serving_status === 1, isHeld: line.is_held === 1 }
  })
  const taken = takenOff(ordered, left)
  if (taken.some(({ line }) => line.isServed) && !mayTakeOff(true)) return needsServedRight
  const isReturn = resumedIsPlaced && taken.some(({ line }) => !line.isServed && !line.isHeld)
  return isReturn && !mayTakeOff(false) ? needsReturnRight : null
}

/** The kitchen would never hear of more on a line that it has, so that becomes a line of its own. */
function orderMore(cart: CartState, line: CartLine, quantity: number) {
  const earlier = findLineToJoin(cart.cartItems, line)
  if (earlier) earlier.quantity = roundQuantity(earlier.quantity + quantity)
  else cart.cartItems.push({ ...asNewLine(line), quantity })
}

/** The line that less of a dish is taken from: what was only added to a placed one goes first. */
export function findLineToLessen(cart: CartState, line: CartLine): CartLine {
  const isPlaced = cart.resumedIsPlaced && line.order_item_id != null
  return (isPlaced && findLineToJoin(cart.cartItems, { ...line, ...line.as_free })) || line
}

/**
 * Sets a line's quantity, or says why not. Less of a dish is as grave as removing it, and more of a
 * gift as giving one; more of a dish that was free with its order is paid for.
 */
export function setQuantity(
  cart: CartState,
  line: CartLine,
  quantity: number,
  may: { takeOff: (served: boolean) => boolean; give: boolean },
): string | null {
  if (line.combo_group_id) return '套餐菜品不可单独修改数量，如需调整请整组移除后重新加点'
  if (!(quantity > 0)) return null
  const refusal = refuseTakingOff(cart, [line], [{ ...line, quantity }], may.takeOff)
  if (refusal) return refusal
  const isFree = cart.isFreeAsTaken && !!line.as_free && !line.as_free.is_gift
  if (line.is_gift && !isFree && quantity > line.quantity && !may.give) return needsGiftRight
  const isUnderWay =
    line.order_item_id != null &&
    ((cart.resumedIsPlaced && !line.is_held) || line.serving_status === 1)
  // Neither a new weight nor what was taken off by mistake is another portion.
  const known = Math.max(line.quantity, line.ordered_quantity ?? 0)
  const isApart = !line.is_weight && (isFree || isUnderWay)
  const more = isApart ? roundQuantity(Math.max(0, quantity - known)) : 0
  if (more > 0) orderMore(cart, isFree ? { ...line, is_gift: 0 } : line, more)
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

/** The member takes along what only a member gets; a rate set by hand stays. */
export function clearMember(cart: CartState) {
  const isMembers =
    cart.memberDiscountApplied && cart.discountRate === memberRate(cart.currentMember)
  if (isMembers) cart.discountRate = 10
  Object.assign(cart, {
    memberDiscountApplied: false,
    currentMember: null,
    lastMember: null,
    selectedCoupon: null,
    pointsDeductionEnabled: false,
  })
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
  cart.discountRate = Math.min(cart.discountRate, rate)
  cart.memberDiscountApplied = cart.discountRate === rate
  return member.isBirthdayMonth
    ? '祝您生日快乐！'
    : `已选择会员: ${member.name}（${member.level_name || '会员'} ${rate}折）`
}

/** An order at a table is eaten there, which decides its fees. */
export function selectTable(cart: CartState, table: CartTable): string {
  const isSameParty = cart.cartItems.length > 0 || cart.resumedOrderNo !== null
  if (!sameId(table.id, cart.currentTable?.id)) {
    if (!isSameParty) cart.guestCount = 1
    // For extra chairs the number is typed again.
    cart.guestCount = Math.min(cart.guestCount, table.capacity || Infinity)
  }
  Object.assign(cart, { currentTable: table, partyOrderNo: null, orderMode: 'dine_in' })
  return `已选择${table.number}号台`
}

export function switchOrderMode(cart: CartState, mode: OrderMode): string {
  if (mode === 'takeout') cart.currentTable = null
  cart.orderMode = mode
  return mode === 'dine_in' ? '已切换为堂食模式' : '已切换为外带模式'
}
