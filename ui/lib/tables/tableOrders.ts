import { sameId, type Id } from '@/common/id'
import { roundQuantity, toFen, toYuan } from '@/common/money'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { type CartTable } from '@/ui/lib/orders/cartTable'
import { roomFee, sumFees } from '@/ui/lib/orders/fees'
import { lineSubtotalFen } from '@/ui/lib/orders/lineAmounts'
import {
  isOnlineOrder,
  isUnreturned,
  type OpenOrder,
  type StoredLine,
} from '@/ui/lib/orders/openOrder'
import { writeOrderFees } from '@/ui/lib/orders/orderRows'
import {
  buildOrderAmountUpdate,
  computeItemsOriginalFen,
  computeMarketingFen,
  computeOrderFees,
  computeOrderFeesFen,
  orderDiscountFen,
  type AmountOrder,
  type OrderSums,
} from '@/ui/lib/pricing/orderAmounts'
import { readRow, readRows } from '@/ui/lib/read'
import {
  insertInto,
  isOpenSql,
  isUnreturnedSql,
  mustChangeRow,
  updateRows,
  type SqlRow,
} from '@/ui/lib/sql'
import { releaseTableOfOrder } from './tableStatus'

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

/** The promotion reduction that an order has now. */
export const storedMarketingFen = async (query: QueryRows, order: AmountOrder): Promise<number> =>
  computeMarketingFen(order, await computeOrderFeesFen(query, order))

/** What is left of a reduction when the dishes that earned it become fewer. */
export const scaleMarketingFen = (reduction: number, oldGross: number, newGross: number): number =>
  oldGross > 0 ? Math.max(0, Math.round((reduction * newGross) / oldGross)) : 0

/** What an order owes for its room. One that was paid or came from outside keeps the fee it has. */
export async function computeRoomFeeFen(
  query: QueryRows,
  order: AmountOrder,
  hasCombo: boolean,
  dishesFen: number,
): Promise<number> {
  if (order.status === 'completed' || isOnlineOrder(order)) return toFen(order.service_fee)
  const table = await readRow<CartTable>(query, 'SELECT * FROM tables WHERE id = ?', [
    order.table_id ?? null,
  ])
  return toFen(roomFee(table, hasCombo, toYuan(dishesFen)))
}

interface Repricing {
  /** Over the lines as the statements before will leave them. */
  sums: OrderSums
  marketingFen: number
  now: string
  errorMessage: string
}

/**
 * Follows every change of an order's lines. The fees are stored with the amount that holds them:
 * at other rates, the next change would take the difference for a promotion.
 */
export async function repriceOrder(
  query: QueryRows,
  order: AmountOrder,
  { sums, ...update }: Repricing,
): Promise<GuardedStatement[]> {
  const { originalFen, eligibleFen, hasCombo } = sums
  const discountRate = order.discount_rate || 1
  const wipeZeroFen = toFen(order.wipe_zero_amount)
  const reductions = orderDiscountFen(eligibleFen, discountRate) + wipeZeroFen + update.marketingFen
  const fees = await computeOrderFees(query, order, toYuan(originalFen))
  return [
    buildOrderAmountUpdate({
      ...update,
      orderNo: order.order_no,
      originalFromDb: true,
      discountRate,
      wipeZeroFen,
      serviceFeeFen: await computeRoomFeeFen(query, order, hasCombo, originalFen - reductions),
      feesFen: toFen(sumFees(fees)),
    }),
    ...writeOrderFees(order.order_no, [], fees),
  ]
}

/** Closes an order whose dishes have all gone to another, and frees its table. */
export const closeEmptiedOrder = (
  orderNo: string,
  status: 'merged' | 'split',
  now: string,
  errorMessage: string,
): GuardedStatement[] => [
  {
    sql: `UPDATE orders SET status = ?, updated_at = ? WHERE order_no = ? AND ${isOpenSql}
          AND NOT EXISTS (SELECT 1 FROM order_items WHERE order_no = ? AND ${isUnreturnedSql})`,
    params: [status, now, orderNo, orderNo],
    minChanges: 1,
    errorMessage,
  },
  releaseTableOfOrder(orderNo),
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
    : { ...line, quantity, subtotal: toYuan(lineSubtotalFen({ price: line.price, quantity })) }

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
  const { quantity, subtotal } = restOf(part)
  const isWhole = quantity <= 0
  return mustChangeRow(
    updateRows('order_items', isWhole ? wholeColumns : { quantity, subtotal }, {
      sql: `id = ? AND order_no = ? AND ${isUnreturnedSql} AND quantity = ?`,
      params: [line.id, line.order_no, line.quantity],
    }),
    `菜品「${line.dish_name}」${isWhole ? '已被退菜或转移' : '数量已变化'}，请刷新后重试`,
  )
}

const copiedColumns = `order_id order_no dish_id dish_name spec_name spec_selections category_id
  price discount_rate serving_status status is_gift is_temp remark combo_id combo_group_id
  combo_name combo_allow_marketing full_gift_activity_id kitchen_printed`.split(/\s+/)

/** Writes the part as a line of its own, which differs from the stored one by `row`. */
export const copyPart = (part: LinePart, row: SqlRow): GuardedStatement =>
  insertInto(
    'order_items',
    {
      ...Object.fromEntries(copiedColumns.map((column) => [column, { sql: column }])),
      quantity: part.quantity,
      subtotal: asLine(part).subtotal,
      ...row,
    },
    { sql: 'FROM order_items WHERE id = ?', params: [part.line.id] },
  )

export const serveLineStatement = (id: Id): GuardedStatement => ({
  sql: `UPDATE order_items SET serving_status = 1 WHERE id = ? AND ${isUnreturnedSql}`,
  params: [id],
  errorMessage: '菜品已被退菜或删除，请刷新后重试',
})

/** Rows of earlier versions hold the state as a word. */
export function servingState(line: StoredLine): 'waiting' | 'served' | 'returned' {
  const stored = String(line.serving_status)
  if (!isUnreturned(line) || stored === '2' || stored === 'refunded') return 'returned'
  return stored === '1' || stored === 'served' ? 'served' : 'waiting'
}
