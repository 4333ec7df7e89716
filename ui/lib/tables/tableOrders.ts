import { sameId, type Id } from '@/common/id'
import { roundQuantity, toFen, toYuan } from '@/common/money'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { localNow } from '@/common/time'
import { noteHeldDishes, notePlaced } from '@/ui/lib/orders/kitchenRecord'
import { lineSubtotalFen } from '@/ui/lib/orders/lineAmounts'
import { isPlaced, isUnreturned, type OpenOrder, type StoredLine } from '@/ui/lib/orders/openOrder'
import { computeItemsOriginalFen } from '@/ui/lib/pricing/orderAmounts'
import { readRow, readRows } from '@/ui/lib/read'
import {
  insertInto,
  isOpenSql,
  isUnreturnedSql,
  marksFor,
  mustChangeRow,
  updateRows,
  type SqlRow,
} from '@/ui/lib/sql'
import { releaseTableOfOrder, tableChangedMessage } from './tableStatus'

type TableOrder = OpenOrder & { member_name: string | null }

/** Newest first. Picked from the few that are open: by its table, an order is one of thousands. */
export async function readOpenOrders(query: QueryRows, tableId?: Id): Promise<TableOrder[]> {
  const orders = await readRows<TableOrder>(
    query,
    `SELECT *, (SELECT name FROM members WHERE id = member_id) AS member_name
     FROM orders WHERE ${isOpenSql} ORDER BY +id DESC`,
  )
  return tableId === undefined ? orders : orders.filter((each) => sameId(each.table_id, tableId))
}

/** In fen. */
export const sumDue = (orders: OpenOrder[]): number =>
  orders.reduce((sum, { final_amount }) => sum + toFen(final_amount), 0)

export const readOrder = (query: QueryRows, orderNo: string) =>
  readRow<OpenOrder>(query, 'SELECT * FROM orders WHERE order_no = ?', [orderNo])

/**
 * Changes nothing, and refuses when more is open at these orders' tables than these orders as they
 * were read. Those closed since are left to guards of their own.
 */
export function mustBeAsRead(orders: OpenOrder[]): GuardedStatement {
  const tables = orders.map(({ table_id }) => table_id)
  const known = orders.map(({ order_no, updated_at }) => `${order_no} ${updated_at ?? ''}`)
  return {
    // A row of any other table would be marked as changed, and go up to head office.
    sql: `UPDATE sqlite_sequence SET seq = seq WHERE NOT EXISTS (
            SELECT 1 FROM orders WHERE ${isOpenSql} AND +table_id IN (${marksFor(tables)})
              AND order_no || ' ' || COALESCE(updated_at, '') NOT IN (${marksFor(known)}))`,
    params: [...tables, ...known],
    minChanges: 1,
    errorMessage: tableChangedMessage,
  }
}

/**
 * Before dishes that were ordered and those of these orders come together in one: that counts as
 * placed from then on, and what was only held stays so.
 */
export const countAsPlaced = (orderNo: string, orders: OpenOrder[]): GuardedStatement[] => [
  notePlaced(orderNo),
  ...orders.filter((order) => !isPlaced(order)).map(({ order_no }) => noteHeldDishes(order_no)),
]

/** Closes an order whose dishes have all gone to another, and frees its table. */
export const closeEmptiedOrder = (
  order: OpenOrder,
  status: 'merged' | 'split',
  now: string,
  errorMessage: string,
): GuardedStatement[] => [
  {
    sql: `UPDATE orders SET status = ?, updated_at = ?
          WHERE order_no = ? AND ${isOpenSql} AND updated_at IS ?
            AND NOT EXISTS (SELECT 1 FROM order_items WHERE order_no = ? AND ${isUnreturnedSql})`,
    params: [status, now, order.order_no, order.updated_at, order.order_no],
    minChanges: 1,
    errorMessage,
  },
  releaseTableOfOrder(order.order_no),
]

/** A quantity that leaves a line; `line` is the row as it was shown. */
export interface LinePart {
  line: StoredLine
  quantity: number
}

/** The part as a line of its own. */
export const asLine = ({ line, quantity }: LinePart): StoredLine =>
  quantity === line.quantity
    ? line
    : {
        ...line,
        quantity,
        subtotal: toYuan(lineSubtotalFen({ price: line.price, quantity })),
        // Unrounded, so that however many parts leave it, each takes what it cost.
        paid_amount:
          line.paid_amount == null ? null : (line.paid_amount * quantity) / line.quantity,
      }

export const valueFen = (parts: LinePart[]): number => computeItemsOriginalFen(parts.map(asLine))

const restOf = ({ line, quantity }: LinePart): StoredLine =>
  asLine({ line, quantity: roundQuantity(line.quantity - quantity) })

/** The unreturned lines of an order once the parts have left. */
export const linesLeft = (lines: StoredLine[], parts: LinePart[]): StoredLine[] =>
  lines
    .filter(isUnreturned)
    .map((line) => parts.filter((part) => sameId(part.line.id, line.id)).map(restOf)[0] ?? line)
    .filter(({ quantity }) => quantity > 0)

/**
 * Takes a part off its line, if that still is as it was shown. A whole line gets `wholeColumns`;
 * otherwise it only gets smaller, and the caller writes the part.
 */
export function takeFromLine(part: LinePart, wholeColumns: SqlRow): GuardedStatement {
  const { line } = part
  const { quantity, subtotal, paid_amount = null } = restOf(part)
  const isWhole = quantity <= 0
  return mustChangeRow(
    updateRows('order_items', isWhole ? wholeColumns : { quantity, subtotal, paid_amount }, {
      sql: `id = ? AND order_no = ? AND ${isUnreturnedSql} AND quantity = ?
              AND COALESCE(is_gift, 0) = ? AND discount_rate IS ?`,
      params: [
        ...[line.id, line.order_no, line.quantity],
        ...[Number(!!line.is_gift), line.discount_rate ?? null],
      ],
    }),
    `菜品「${line.dish_name}」${isWhole ? '已被退菜或转移' : '数量已变化'}，请刷新后重试`,
  )
}

const copiedColumns = `order_id order_no dish_id dish_name spec_name spec_selections category_id
  price discount_rate serving_status status is_gift is_temp remark combo_id combo_group_id
  combo_name combo_allow_marketing full_gift_activity_id kitchen_printed kitchen_printed_at`.split(
  /\s+/,
)

/** Writes the part as a line of its own, which differs from the stored one by `row`. */
export function copyPart(part: LinePart, row: SqlRow): GuardedStatement {
  const { quantity, subtotal, paid_amount = null } = asLine(part)
  return insertInto(
    'order_items',
    {
      ...Object.fromEntries(copiedColumns.map((column) => [column, { sql: column }])),
      ...{ quantity, subtotal, paid_amount },
      ...row,
    },
    { sql: 'FROM order_items WHERE id = ?', params: [part.line.id] },
  )
}

/** What is on the table has been cooked: with the time, no ticket of it follows. */
export const serveLineStatement = (id: Id): GuardedStatement => ({
  sql: `UPDATE order_items
        SET serving_status = 1, kitchen_printed_at = COALESCE(kitchen_printed_at, ?)
        WHERE id = ? AND ${isUnreturnedSql}`,
  params: [localNow(), id],
  errorMessage: '菜品已被退菜或删除，请刷新后重试',
})

/** Rows of earlier versions hold the state as a word. */
export function servingState(line: StoredLine): 'waiting' | 'served' | 'returned' {
  const stored = String(line.serving_status)
  if (!isUnreturned(line) || stored === '2' || stored === 'refunded') return 'returned'
  return stored === '1' || stored === 'served' ? 'served' : 'waiting'
}
