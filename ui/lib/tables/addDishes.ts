/*
 * Reads the dishes on offer and builds the statements that add cart lines to an open order. The
 * order's stored lines and charges come from readToJoin, and repriceOrder gets them together with
 * the new lines. Nothing is written here: the caller receives one list of statements, whose order
 * matters.
 */
import type { GuardedStatement, QueryRows } from '@/common/sql'
import type { Dish } from '@/ui/lib/menu/dishes'
import { lacksSpecsSql } from '@/ui/lib/menu/specs'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import { notePlaced, orderAllDishes } from '@/ui/lib/orders/kitchenRecord'
import type { OpenOrder } from '@/ui/lib/orders/openOrder'
import { insertOrderLine } from '@/ui/lib/orders/orderRows'
import { repriceOrder } from '@/ui/lib/pricing/repriceOrder'
import { readRows } from '@/ui/lib/read'
import { mustChangeRow } from '@/ui/lib/sql'
import { readToJoin } from './freeOrder'

export interface OfferedDish extends Dish {
  category_name: string | null
  /**
   * 1 when the dish has at least one spec group with status 1, otherwise 0.
   */
  has_specs: number
}

export const readOfferedDishes = (query: QueryRows) =>
  readRows<OfferedDish>(
    query,
    `SELECT dishes.id, dishes.name, price, dishes.status, category_id, is_weight, unit,
            stock_enabled, stock, time_limit, c.name AS category_name, ${lacksSpecsSql} AS lacks_specs,
            dishes.id IN (SELECT dish_id FROM dish_spec_groups WHERE status = 1) AS has_specs
     FROM dishes LEFT JOIN dish_categories c ON c.id = category_id
     WHERE dishes.status = 1 ORDER BY category_id, dishes.sort, dishes.id`,
  )

/** Whoever orders more at a table has also ordered what was only held. */
export async function buildAddDishStatements(
  query: QueryRows,
  order: OpenOrder,
  lines: CartLine[],
  now: string,
): Promise<GuardedStatement[]> {
  const joined = await readToJoin(query, order)
  // A cart line carries the dish's id as `id`, while the lines to be priced name it `dish_id`,
  // hence the renaming.
  const { statements } = await repriceOrder(query, joined.order, {
    stored: joined.lines,
    lines: [...joined.lines, ...lines.map(({ id, ...line }) => ({ ...line, dish_id: id }))],
    charges: joined.charges,
    now,
    errorMessage: '订单状态已变化（可能已结账），增菜失败',
  })
  // The statements from readToJoin must come before the inserts. For a free order they turn its
  // unreturned lines into gifts by order number, and would do the same to the new dishes, which
  // are to be paid for.
  return [
    notePlaced(order.order_no),
    ...joined.statements,
    ...lines.map((line) =>
      mustChangeRow(
        insertOrderLine(order.order_no, line, { created_at: now }),
        `菜品「${line.name}」写入失败`,
      ),
    ),
    ...statements,
    ...orderAllDishes(order.order_no),
  ]
}
