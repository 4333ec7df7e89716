import { roundTo, toYuan } from '@/common/money'
import type { GuardedStatement } from '@/common/sql'
import { insertInto, isLiveLineSql, orderIdOf } from '@/ui/lib/sql'
import type { CartLine } from './cartLine'
import { buildFeeUpsertSqls, type FeeRecord } from './fees'
import { lineSubtotalFen } from './orderAmounts'

export const takenMessage = '该订单已在其他窗口被取用或修改，请刷新后重新取单'

/** A stored order's rate is a fraction; carts and receipts have it in tenths. */
export const toStoredRate = (rateInTenths: number): number => roundTo(rateInTenths / 10, 3)
export const toTenths = (storedRate: number | null | undefined): number =>
  roundTo((Number(storedRate) || 1) * 10)

/** Writes a cart line as a line of the order with this number, whose row must exist by then. */
export const insertOrderLine = (
  orderNo: string,
  line: CartLine,
  servingStatus = line.serving_status ?? 0,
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
    quantity: line.quantity,
    discount_rate: line.discount_rate ?? 10,
    subtotal: toYuan(lineSubtotalFen({ price: line.price, quantity: line.quantity })),
    is_gift: Number(!!line.is_gift),
    is_temp: Number(!!line.is_temp),
    remark: line.remark || null,
    combo_id: line.combo_id ?? null,
    combo_group_id: line.combo_group_id ?? null,
    combo_name: line.combo_name ?? null,
    combo_allow_marketing: line.combo_allow_marketing ?? null,
    full_gift_activity_id: line.full_gift_activity_id ?? null,
    serving_status: servingStatus,
    kitchen_printed: line.kitchen_printed ?? 0,
  })

/** Returned lines stay with the order; the others make room for the cart's. */
export const deleteLiveLines = (orderNo: string): GuardedStatement => ({
  sql: `DELETE FROM order_items WHERE order_no = ? AND ${isLiveLineSql}`,
  params: [orderNo],
})

/** Writes the fees charged with the lines. A combo is charged without any, so none may stay. */
export function writeOrderFees(
  orderNo: string,
  lines: Pick<CartLine, 'combo_id'>[],
  fees: FeeRecord[],
): GuardedStatement[] {
  if (lines.some((line) => line.combo_id != null)) {
    return [{ sql: 'DELETE FROM order_additional_fees WHERE order_no = ?', params: [orderNo] }]
  }
  const { sql, params } = orderIdOf(orderNo)
  return buildFeeUpsertSqls({ orderIdSql: sql, orderIdParams: params, orderNo, feeList: fees })
}
