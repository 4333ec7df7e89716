import { sameId, type Id } from '@/common/id'
import { parseJson } from '@/common/json'
import { roundQuantity } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { checkStock, type Dish } from '@/ui/lib/menu/dishes'
import { priceWithChoices, type SpecItem } from '@/ui/lib/menu/specs'
import { readRow, readRows } from '@/ui/lib/read'
import type { StockSettings } from '@/ui/lib/settings/cashierSettings'
import { isSoldSql, isUnreturnedSql, marksFor } from '@/ui/lib/sql'
import type { CartState } from './cart'
import { dishLine, findLineToJoin } from './cartOperations'

interface SoldLine {
  dish_id: Id
  dish_name: string
  quantity: number
  spec_name: string | null
  spec_selections: string | null
  combo_id: Id | null
  remark: string | null
}

interface SoldOrder {
  orderNo: string
  lines: SoldLine[]
  /** The chosen specification items, as far as they are still there. */
  choices: Pick<SpecItem, 'id' | 'price_diff'>[]
}

/** The dishes of a combo come back as ordinary ones, at their plain price. */
function chosenItems({ spec_selections, combo_id }: SoldLine): Id[] {
  if (!spec_selections || combo_id != null) return []
  return Object.values((parseJson(spec_selections) ?? {}) as Record<string, Id[]>).flat()
}

/** The latest order that this employee sold, or null. A full gift is left to today's activities. */
export async function readLastOrder(query: QueryRows, employeeId: Id): Promise<SoldOrder | null> {
  // By id, since `created_at` is UTC in some rows and local in others.
  const order = await readRow<{ order_no: string }>(
    query,
    `SELECT order_no FROM orders
     WHERE employee_id = ? AND +${isSoldSql}
     ORDER BY id DESC LIMIT 1`,
    [employeeId],
  )
  if (!order) return null
  const orderNo = order.order_no

  const lines = await readRows<SoldLine>(
    query,
    `SELECT dish_id, dish_name, quantity, spec_name, spec_selections, combo_id, remark
     FROM order_items
     WHERE order_no = ? AND ${isUnreturnedSql} AND full_gift_activity_id IS NULL
     ORDER BY id`,
    [orderNo],
  )
  const items = lines.flatMap(chosenItems)
  const choices = await readRows<SoldOrder['choices'][number]>(
    query,
    `SELECT id, price_diff FROM dish_spec_items WHERE id IN (${marksFor(items)})`,
    items,
  )
  return { orderNo, lines, choices }
}

/** Puts the dishes of an earlier order into the cart at today's prices; tells which are missing. */
export function reuseOrder(
  cart: CartState,
  { lines, choices }: SoldOrder,
  dishes: Dish[],
  stock: StockSettings,
): { added: number; warnings: string[] } {
  const warnings: string[] = []
  for (const sold of lines) {
    const dish = dishes.find(({ id }) => sameId(id, sold.dish_id))
    if (!dish) {
      warnings.push(`菜品"${sold.dish_name}"已删除或不存在，跳过`)
      continue
    }
    if (!dish.status) {
      warnings.push(`菜品"${dish.name}"已沽清，跳过`)
      continue
    }
    if (checkStock(dish, cart.cartItems, stock, sold.quantity).refused) {
      warnings.push(`菜品"${dish.name}"库存不足，跳过`)
      continue
    }
    const items = chosenItems(sold)
    // Saving a dish gives its items new ids; taken as 0, a large cup would cost the plain price.
    const chosen = choices.filter(({ id }) => items.some((item) => sameId(item, id)))
    if (chosen.length < items.length) {
      warnings.push(`菜品"${dish.name}"的规格已变更，跳过`)
      continue
    }
    const price = priceWithChoices(Number(dish.price), chosen)
    const remark = sold.remark ?? ''
    const more = { ...dish, price, spec_text: sold.spec_name, remark }
    const line = findLineToJoin(cart.cartItems, more)
    if (line) {
      line.quantity = roundQuantity(line.quantity + sold.quantity)
      continue
    }
    cart.cartItems.push(
      dishLine(dish, {
        price,
        quantity: sold.quantity,
        remark,
        spec_text: sold.spec_name,
        spec_selections: items.length ? sold.spec_selections : null,
      }),
    )
  }
  return { added: lines.length - warnings.length, warnings }
}
