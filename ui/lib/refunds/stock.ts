/*
 * Plans how much stock a return may give back, then builds the statements that do so. The plan
 * reads which dishes still exist and caps each quantity by what its line still holds. The builder
 * turns that plan into a stock change and a raised stock_restored for each part. The next plan
 * subtracts that count, so both statements of a part belong together.
 */
import { sameId, type Id } from '@/common/id'
import { roundQuantity } from '@/common/money'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { stockChangeStatements } from '@/ui/lib/menu/stock'
import { readRows } from '@/ui/lib/read'
import { marksFor, mustChangeRow, quantitySql, updateById } from '@/ui/lib/sql'
import type { LinePart } from '@/ui/lib/tables/tableOrders'
import type { Reversal } from './refundRows'

/**
 * The quantities in parts are the capped ones, which can be less than what was returned.
 */
interface Restock {
  parts: LinePart[]
  /** The names of the dishes that took stock and have been deleted since. */
  goneDishes: string[]
}

/** What a line took at the checkout can come back, once, whatever the settings say today. */
export async function planRestock(query: QueryRows, returned: LinePart[]): Promise<Restock> {
  const due = returned
    .map(({ line, quantity }) => {
      // A line that took 3 and has had 1 restored has 2 open, so returning 3 gives back 2. Null
      // counts as 0: a line that never took stock has nothing open and drops out below.
      const open = (line.stock_deducted ?? 0) - (line.stock_restored ?? 0)
      return { line, quantity: roundQuantity(Math.min(quantity, open)) }
    })
    .filter(({ line, quantity }) => line.dish_id && !line.is_temp && quantity > 0)
  const ids = due.map(({ line }) => line.dish_id)
  const sql = `SELECT id FROM dishes WHERE id IN (${marksFor(ids)})`
  const dishes = await readRows<{ id: Id }>(query, sql, ids)
  const exists = ({ line }: LinePart) => dishes.some(({ id }) => sameId(id, line.dish_id))
  const gone = due.filter((part) => !exists(part)).map(({ line }) => line.dish_name)
  // The Set names a dish once even when several of its lines came back.
  return { parts: due.filter(exists), goneDishes: [...new Set(gone)] }
}

/** The reason follows the order's number. */
export const buildStockRestoreOps = (
  { order, by }: Reversal,
  { parts }: Restock,
  reason: string,
): GuardedStatement[] =>
  parts.flatMap(({ line: { id, dish_id, dish_name: dishName }, quantity }) => [
    ...stockChangeStatements(
      dish_id!,
      {
        kind: 'add',
        quantity,
        reason: `订单${order.order_no}${reason}`,
        dishName,
        trailError: `「${dishName}」库存回填留痕失败（菜品不存在）`,
        updateError: `「${dishName}」库存回填失败（菜品不存在）`,
      },
      by,
    ),
    mustChangeRow(
      updateById('order_items', id, {
        stock_restored: { sql: quantitySql('stock_restored', '+ ?'), params: [quantity] },
      }),
      `「${dishName}」回填累计量写回失败（明细不存在）`,
    ),
  ])
