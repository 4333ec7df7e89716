import type { Id } from '@/common/id'
import type { QueryRows, SqlParams } from '@/common/sql'
import { readRow, readRows, watchForRow } from '@/ui/lib/read'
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

const NEWEST_FIRST = 'ORDER BY created_at DESC, id DESC'

/** A best seller has tens of thousands of rows, so only those stored last are sorted by time. */
export const readDishTrail = (query: QueryRows, dishId: Id) =>
  readRows<TrailRow>(
    query,
    `SELECT * FROM (SELECT * FROM stock_adjustments WHERE dish_id = ? ORDER BY id DESC LIMIT 1000)
     ${NEWEST_FIRST} LIMIT 50`,
    [dishId],
  )

const MOST_SHOWN = 200
const ROWS_AT_ONCE = 10_000

/** The newest rows that fit. Every sale leaves rows here, so a rare name is sought in pieces. */
export async function searchTrail(
  query: QueryRows,
  span: Span | null,
  name: string,
): Promise<TrailRow[]> {
  const [from, until] = span ? boundsOf(span) : ['', '9999-12-31']
  const between = '(created_at, id) >= (?, ?) AND (created_at, id) < (?, ?)'
  const start: SqlParams = [from, 0]
  const found: TrailRow[] = []
  for (let end: SqlParams = [until, 0]; end !== start && found.length < MOST_SHOWN;) {
    const last = await readRow<{ created_at: string; id: Id }>(
      query,
      `SELECT created_at, id FROM stock_adjustments WHERE ${between} ${NEWEST_FIRST}
       LIMIT 1 OFFSET ?`,
      [...start, ...end, ROWS_AT_ONCE],
    )
    const cut: SqlParams = last ? [last.created_at, last.id] : start
    const rows = await readRows<TrailRow>(
      query,
      `SELECT * FROM stock_adjustments WHERE ${between} AND dish_name LIKE ? ESCAPE '\\'
       ${NEWEST_FIRST} LIMIT ?`,
      [...cut, ...end, likePattern(name), MOST_SHOWN - found.length],
    )
    found.push(...rows)
    end = cut
  }
  return found
}
