import type { Id } from '@/common/id'
import type { QueryRows, SqlParams } from '@/common/sql'
import { readRows } from '@/ui/lib/read'
import { soldLinesSql } from './dishSales'
import { countedOrdersSql, discountsSql } from './revenue'
import { boundsOf, LINE_DAYS, ORDER_DAYS, piecesOf, readInPieces, sumOf, type Span } from './span'

/** One figure of the report: a day, or a pay method, dish or member within the span. */
export interface DrillDown {
  type: 'date' | 'payment' | 'dish' | 'member'
  span: Span
  /** The pay method's code, or the id of the dish or member. */
  key?: Id
  name: string
}

/** An order; the other fields come with the types that show them. */
export interface DrillDownRow {
  order_no: string
  order_time: string
  pay_method: string | null
  original_amount: number | null
  final_amount: number | null
  points_earned: number | null
  discounts?: number
  member?: string | null
  item_count?: number
  dish_name?: string
  spec_name?: string | null
  quantity?: number
  price?: number
  subtotal?: number | null
}

const orderColumns = `o.order_no, o.order_time, o.pay_method, o.original_amount,
  o.final_amount, o.points_earned`

// Named, or a regular's whole history would be read for every piece.
const orders = `FROM orders o INDEXED BY idx_orders_order_time WHERE ${countedOrdersSql}`

const lists = {
  date: {
    columns: `${orderColumns}, ${discountsSql} AS discounts`,
    rows: orders,
    days: ORDER_DAYS,
  },
  payment: {
    columns: `${orderColumns},
      (SELECT COALESCE(NULLIF(name, ''), phone) FROM members WHERE id = o.member_id) AS member`,
    rows: `${orders} AND o.pay_method = ?`,
    days: ORDER_DAYS,
  },
  dish: {
    columns: `${orderColumns}, i.quantity, i.price, i.subtotal`,
    rows: `${soldLinesSql} AND i.dish_id = ?`,
    days: LINE_DAYS,
  },
  member: {
    columns: `${orderColumns},
      (SELECT COUNT(*) FROM order_items WHERE order_no = o.order_no) AS item_count`,
    rows: `${orders} AND o.member_id = ?`,
    days: ORDER_DAYS,
  },
}

/** Newest first. `count` notes how many rows each piece has, so `rows` reads only the page's. */
export function drillDownSource(query: QueryRows, { type, span, key }: DrillDown) {
  const { columns, rows: source, days } = lists[type]
  const params: SqlParams = key === undefined ? [] : [key]
  let newestFirst: { piece: Span; count: number }[] = []

  async function count() {
    const sql = `SELECT COUNT(*) AS count ${source}`
    const counts = await readInPieces<{ count: number }>(query, span, sql, { days, params })
    newestFirst = piecesOf(span, days)
      .map((piece, index) => ({ piece, count: counts[index].count }))
      .reverse()
    return sumOf(counts, 'count')
  }

  async function rows(limit: number, offset: number) {
    const sql = `SELECT ${columns} ${source} ORDER BY o.order_time DESC, o.id DESC LIMIT ? OFFSET ?`
    const page: DrillDownRow[] = []
    for (const { piece, count } of newestFirst) {
      if (offset < count && page.length < limit) {
        const values = [...boundsOf(piece), ...params, limit - page.length, offset]
        page.push(...(await readRows<DrillDownRow>(query, sql, values)))
      }
      offset = Math.max(0, offset - count)
    }
    return page
  }

  return { count, rows }
}
