import type { Id } from '@/common/id'
import { roundQuantity } from '@/common/money'
import type { GuardedStatement } from '@/common/sql'
import { insertInto, mustChangeRow, quantitySql, updateById, type SqlRow } from '@/ui/lib/sql'

export type Adjustment = 'add' | 'reduce' | 'set'

/** Who writes a trail row, and when. */
export interface Signature {
  operator_id: Id | null
  operator_name: string | null
  created_at: string
}

export interface StockChange {
  kind: Adjustment | 'check'
  quantity: number
  /** When a quantity of the kind `check` was counted: what was booked since is added to it. */
  countedAt?: string | null
  reason: string
  /** For the trail, where it is not the name that the dish has now. */
  dishName?: string
  /** Further columns of the dish. */
  alsoSet?: SqlRow
  /** What the two statements say when the dish is gone. */
  trailError?: string
  updateError?: string
}

export function stockAfter(stock: number, kind: Adjustment, quantity: number): number {
  if (kind === 'set') return quantity
  return roundQuantity(kind === 'add' ? stock + quantity : Math.max(0, stock - quantity))
}

/**
 * A stock that was set by hand since the count is the newer word. Reads the trail from its end: a
 * best seller's whole one takes too long.
 */
const countedSql = `(SELECT CASE WHEN TOTAL(adjust_type = 'set') THEN ${quantitySql('stock')}
    ELSE MAX(0, ROUND(? + TOTAL(adjust_amount), 3)) END
  FROM stock_adjustments
  WHERE +dish_id = dishes.id AND adjust_type <> 'check' AND created_at > ?)`

const stockAfterSql = {
  add: quantitySql('stock', '+ ?'),
  reduce: `MAX(0, ${quantitySql('stock', '- ?')})`,
  set: 'ROUND(?, 3)',
  check: countedSql,
}

/** The trail row and the update. Both start from the dish row, which a sale may have changed. */
export function stockChangeStatements(
  dishId: Id,
  { kind, quantity, countedAt, reason, dishName, alsoSet, trailError, updateError }: StockChange,
  by: Signature,
): GuardedStatement[] {
  const before = quantitySql('stock')
  const params = kind === 'check' ? [quantity, countedAt ?? null] : [quantity]
  const after = { sql: stockAfterSql[kind], params }
  const trail = insertInto(
    'stock_adjustments',
    {
      dish_id: { sql: 'id' },
      dish_name: dishName ?? { sql: 'name' },
      adjust_type: kind,
      before_stock: { sql: before },
      adjust_amount: { ...after, sql: `ROUND(${after.sql} - ${before}, 3)` },
      after_stock: after,
      reason,
      ...by,
    },
    { sql: 'FROM dishes WHERE id = ?', params: [dishId] },
  )
  const update = updateById('dishes', dishId, {
    stock: after,
    ...alsoSet,
    updated_at: by.created_at,
  })
  return [mustChangeRow(trail, trailError), mustChangeRow(update, updateError)]
}

export type StockLevel = 'out' | 'low' | 'normal'

export const stockLevel = (stock: number, threshold: number): StockLevel =>
  stock <= 0 ? 'out' : stock <= threshold ? 'low' : 'normal'
