import { sameId, type Id } from '@/common/id'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { readRow, readRows } from '@/ui/lib/read'
import { marksFor } from '@/ui/lib/sql'

interface NamedDish {
  id: Id
  name: string
}

export interface DishReferences<Dish> {
  dish: Dish
  /** Why it can't be deleted; none when it can. */
  reasons: string[]
  /** Its stock adjustments would go with it. */
  hasTrail: boolean
}

const LINES_AT_ONCE = 20_000

/** The ids, as text, of those that were ever ordered. No index leads from a dish to its lines. */
async function orderedAmong(query: QueryRows, ids: Id[], newestLine: Id): Promise<Set<string>> {
  const ordered = new Set<string>()
  let upTo = newestLine
  while (ordered.size < ids.length) {
    const piece = (await readRow<{ next: Id | null; dishes: string | null }>(
      query,
      `SELECT MIN(id) - 1 AS next,
         group_concat(DISTINCT dish_id) FILTER (WHERE dish_id IN (${marksFor(ids)})) AS dishes
       FROM (SELECT id, dish_id FROM order_items WHERE id <= ? ORDER BY id DESC LIMIT ?)`,
      [...ids, upTo, LINES_AT_ONCE],
    ))!
    for (const id of piece.dishes?.split(',') ?? []) ordered.add(id)
    if (piece.next === null) break
    upTo = piece.next
  }
  return ordered
}

/** What refers to each dish, up to the order line `newestLine`. */
export async function findDishReferences<Dish extends NamedDish>(query: QueryRows, dishes: Dish[]) {
  const ids = dishes.map(({ id }) => id)
  const { newestLine } = (await readRow<{ newestLine: Id }>(
    query,
    'SELECT COALESCE(MAX(id), 0) AS newestLine FROM order_items',
  ))!
  const [combos, stock, ordered] = await Promise.all([
    readRows<{ dish_id: Id; name: string }>(
      query,
      `SELECT DISTINCT i.dish_id, c.name
       FROM combo_package_items i JOIN combo_packages c ON c.id = i.combo_id
       WHERE i.dish_id IN (${marksFor(ids)}) ORDER BY c.id`,
      ids,
    ),
    readRows<{ id: Id; counted: number; adjusted: number }>(
      query,
      `SELECT id, EXISTS (SELECT 1 FROM stock_check_items WHERE dish_id = d.id) AS counted,
         EXISTS (SELECT 1 FROM stock_adjustments WHERE dish_id = d.id) AS adjusted
       FROM dishes d WHERE id IN (${marksFor(ids)})`,
      ids,
    ),
    orderedAmong(query, ids, newestLine),
  ])

  const references = dishes.map((dish): DishReferences<Dish> => {
    const names = combos.filter(({ dish_id }) => sameId(dish_id, dish.id)).map(({ name }) => name)
    const { counted, adjusted } = stock.find(({ id }) => sameId(id, dish.id)) ?? {}
    const reasons: string[] = []
    if (names.length) reasons.push(`被套餐「${names.join('」、「')}」引用`)
    if (counted) reasons.push('存在于库存盘点记录中')
    if (ordered.has(String(dish.id))) reasons.push('存在于历史订单中')
    return { dish, reasons, hasTrail: !!adjusted }
  })
  return { references, newestLine }
}

/** Order lines have no foreign key, so a dish that was sold since the look is spared here. */
export const deleteUnsoldDishes = (ids: Id[], newestLine: Id): GuardedStatement => ({
  sql: `DELETE FROM dishes WHERE id IN (${marksFor(ids)})
        AND NOT EXISTS (SELECT 1 FROM order_items WHERE id > ? AND +dish_id = dishes.id)`,
  params: [...ids, newestLine],
})
