import type { Id } from '@/common/id'
import type { QueryRows } from '@/common/sql'
import { readNewestRows, readRows, watchForRow } from '@/ui/lib/read'
import { boundsOf, type Span } from '@/ui/lib/reports/span'
import { likePattern } from '@/ui/lib/sql'
import { stockChangeStatements, type Signature, type StockChange } from './stock'

interface TrailRow {
  id: Id
  dish_name: string
  adjust_type: string
  before_stock: number
  adjust_amount: number
  after_stock: number
  reason: string | null
  operator_name: string | null
  created_at: string
}

const kindLabels: Record<string, string> = {
  add: '入库',
  reduce: '出库',
  sale: '销售',
  check: '盘点',
}

export const adjustmentLabel = (kind: string): string => kindLabels[kind] ?? '设置'

/** Changes all of the dishes or none, and can tell later whether it did. */
export const stockBooking = (
  query: QueryRows,
  dishes: { id: Id }[],
  change: StockChange,
  by: Signature,
) => ({
  statements: dishes.flatMap(({ id }) => stockChangeStatements(id, change, by)),
  watch: () =>
    watchForRow(query, 'stock_adjustments', {
      sql: '+dish_id = CAST(? AS INTEGER) AND +adjust_type = ? AND +created_at = ?',
      params: [dishes[0].id, change.kind, by.created_at],
    }),
})

/** A best seller has tens of thousands of rows, so only those stored last are sorted by time. */
export const loadDishAdjustments = (query: QueryRows, dishId: Id) =>
  readRows<TrailRow>(
    query,
    `SELECT * FROM (SELECT * FROM stock_adjustments WHERE dish_id = ? ORDER BY id DESC LIMIT 1000)
     ORDER BY created_at DESC, id DESC LIMIT 50`,
    [dishId],
  )

/** The newest rows that fit. */
export const loadAdjustmentHistory = (query: QueryRows, span: Span | null, name: string) =>
  readNewestRows<TrailRow>(query, {
    table: 'stock_adjustments',
    bounds: span && boundsOf(span),
    where: { sql: "dish_name LIKE ? ESCAPE '\\'", params: [likePattern(name)] },
    most: 200,
  })
