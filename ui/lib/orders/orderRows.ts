import { roundTo, toFen, toYuan } from '@/common/money'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { readRow, readRows } from '@/ui/lib/read'
import {
  insertInto,
  isLiveLineSql,
  marksFor,
  mustChangeRow,
  orderIdOf,
  updateRows,
  type SqlRow,
} from '@/ui/lib/sql'
import { hasCombo, type CartLine } from './cartLine'
import { buildFeeUpsertSqls, type FeeRecord } from './fees'
import { lineSubtotalFen } from './lineAmounts'

export const takenMessage = '该订单已在其他窗口被取用或修改，请刷新后重新取单'

/** A stored order's rate is a fraction; carts and receipts have it in tenths. */
export const toStoredRate = (rateInTenths: number): number => roundTo(rateInTenths / 10, 3)
export const toTenths = (storedRate: number | null | undefined): number =>
  roundTo((Number(storedRate) || 1) * 10)

/** What can be changed on a line while it lies in a cart. */
const editedColumns = (line: CartLine) => ({
  quantity: line.quantity,
  discount_rate: line.discount_rate ?? 10,
  subtotal: toYuan(lineSubtotalFen({ price: line.price, quantity: line.quantity })),
  is_gift: Number(!!line.is_gift),
  full_gift_activity_id: line.full_gift_activity_id ?? null,
})

/** Writes a cart line as a line of the order with this number, whose row must exist by then. */
export const insertOrderLine = (
  orderNo: string,
  line: CartLine,
  otherColumns?: SqlRow,
): GuardedStatement =>
  insertInto('order_items', {
    order_id: orderIdOf(orderNo),
    order_no: orderNo,
    dish_id: line.id,
    dish_name: line.name,
    spec_name: line.spec_text || null,
    spec_selections: line.spec_selections || null,
    category_id: line.category_id ?? null,
    price: roundTo(line.price),
    ...editedColumns(line),
    is_temp: Number(!!line.is_temp),
    remark: line.remark || null,
    combo_id: line.combo_id ?? null,
    combo_group_id: line.combo_group_id ?? null,
    combo_name: line.combo_name ?? null,
    combo_allow_marketing: line.combo_allow_marketing ?? null,
    serving_status: line.serving_status ?? 0,
    kitchen_printed: line.kitchen_printed ?? 0,
    ...otherColumns,
  })

const ofOrder = `order_no = ? AND ${isLiveLineSql}`

/** Takes from a stored order the lines that its cart has no longer; returned ones stay. */
export function deleteMissingLines(orderNo: string, lines: CartLine[]): GuardedStatement {
  const kept = lines.flatMap((line) => line.order_item_id ?? [])
  return {
    sql: `DELETE FROM order_items WHERE ${ofOrder} AND id NOT IN (${marksFor(kept)})`,
    params: [orderNo, ...kept],
  }
}

/**
 * Writes the cart's lines as those of the order. A stored line keeps its row, and with it the marks
 * that the kitchen ticket and the waiters have set since it was read, or will set.
 */
export function buildCartItemStatements(
  orderNo: string,
  lines: CartLine[],
  /** Beside those that come from the cart, by the line's place there. */
  otherColumns: (place: number) => SqlRow = () => ({}),
): GuardedStatement[] {
  return lines.map((line, place) =>
    line.order_item_id == null
      ? insertOrderLine(orderNo, line, otherColumns(place))
      : mustChangeRow(
          updateRows(
            'order_items',
            { ...editedColumns(line), ...otherColumns(place) },
            { sql: `${ofOrder} AND id = ?`, params: [orderNo, line.order_item_id] },
          ),
          takenMessage,
        ),
  )
}

/** What one press of a button is to leave in the books. */
export interface WrittenOrder {
  orderNo: string
  status: string
  lines: CartLine[]
  finalAmount: number
}

type LineFace = Pick<CartLine, 'id' | 'name' | 'spec_text' | 'price' | 'quantity' | 'is_gift'>

const describeLines = (lines: LineFace[]) =>
  lines
    .map(({ id, name, spec_text, price, quantity, is_gift }) =>
      JSON.stringify([String(id), name, spec_text || '', toFen(price), quantity, !!is_gift]),
    )
    .sort()
    .join()

export async function isStoredAs(query: QueryRows, order: WrittenOrder): Promise<boolean> {
  const stored = await readRow<{ final_amount: number }>(
    query,
    'SELECT final_amount FROM orders WHERE order_no = ? AND status = ?',
    [order.orderNo, order.status],
  )
  if (!stored || toFen(stored.final_amount) !== toFen(order.finalAmount)) return false
  const lines = await readRows<LineFace>(
    query,
    `SELECT dish_id AS id, dish_name AS name, spec_name AS spec_text, price, quantity, is_gift
     FROM order_items WHERE order_no = ? AND ${isLiveLineSql}`,
    [order.orderNo],
  )
  return describeLines(lines) === describeLines(order.lines)
}

/** Writes the fees charged with the lines. A combo is charged without any, so none may stay. */
export function writeOrderFees(
  orderNo: string,
  lines: Parameters<typeof hasCombo>[0],
  fees: FeeRecord[],
): GuardedStatement[] {
  if (!fees.length && hasCombo(lines)) {
    return [{ sql: 'DELETE FROM order_additional_fees WHERE order_no = ?', params: [orderNo] }]
  }
  const { sql, params } = orderIdOf(orderNo)
  return buildFeeUpsertSqls({ orderIdSql: sql, orderIdParams: params, orderNo, feeList: fees })
}
