import type { Id } from '@/common/id'
import { roundTo } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { readCartMember, type CartMember } from '@/ui/lib/members/members'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import type { CartTable } from '@/ui/lib/orders/cartTable'
import { readFrozenFees } from '@/ui/lib/orders/fees'
import {
  isFreeOrder,
  isOnlineOrder,
  isPlaced,
  isUnreturned,
  readOrderLines,
  type OpenOrder,
  type StoredLine,
} from '@/ui/lib/orders/openOrder'
import { toTenths } from '@/ui/lib/orders/orderRows'
import { chargedTable } from '@/ui/lib/pricing/charges'
import { storedReduction } from '@/ui/lib/pricing/orderAmounts'
import { sumPaid } from '@/ui/lib/pricing/priceCart'
import { readRow, readRows } from '@/ui/lib/read'
import { isOpenSql } from '@/ui/lib/sql'
import type { ResumedOrder } from './cart'

const toCartLine = (line: StoredLine): CartLine => ({
  id: line.dish_id ?? 0,
  name: line.dish_name,
  image: '',
  price: Number(line.price),
  quantity: line.quantity,
  remark: line.remark ?? '',
  is_gift: line.is_gift,
  is_temp: line.is_temp,
  discount_rate: line.discount_rate || 10,
  spec_text: line.spec_name || null,
  spec_selections: line.spec_selections || null,
  category_id: line.category_id ?? null,
  combo_id: line.combo_id ?? null,
  combo_group_id: line.combo_group_id ?? null,
  combo_name: line.combo_name ?? null,
  combo_allow_marketing: line.combo_allow_marketing ?? null,
  full_gift_activity_id: line.full_gift_activity_id ?? null,
  order_item_id: line.id,
  ordered_quantity: line.quantity,
  serving_status: line.serving_status,
  kitchen_printed: Number(!!line.kitchen_printed || line.kitchen_printed_at != null),
  is_held: line.is_held,
  is_weight: line.is_weight ?? 0,
  unit: line.unit ?? '份',
})

/** An open order as the cart takes it back; returned dishes stay behind. */
export function toResumedOrder(
  order: OpenOrder,
  lines: StoredLine[],
  table: CartTable | null,
  member: CartMember | null,
): ResumedOrder {
  return {
    orderNo: order.order_no,
    orderId: order.id,
    updatedAt: order.updated_at,
    orderStatus: order.status,
    isPlaced: isPlaced(order),
    customerNo: order.customer_no,
    orderTime: order.order_time,
    table: chargedTable(table, order, lines),
    member,
    guestCount: order.guest_count || 1,
    discountRate: toTenths(order.discount_rate),
    wipeZero: Number(order.wipe_zero_amount) || 0,
    isFreeOrder: isFreeOrder(order),
    items: lines.filter(isUnreturned).map(toCartLine),
    storedAmounts: isOnlineOrder(order)
      ? {
          originalAmount: order.original_amount,
          discountAmount: Number(order.discount_amount) || 0,
          serviceFee: Number(order.service_fee) || 0,
          finalAmount: order.final_amount,
        }
      : null,
  }
}

/** Those to take into the cart; with an employee only theirs, and those of nobody. */
export const readResumableOrders = (query: QueryRows, employeeId?: Id | null) =>
  readRows<OpenOrder>(
    query,
    `SELECT o.*, t.number AS table_number FROM orders o LEFT JOIN tables t ON t.id = o.table_id
     WHERE o.${isOpenSql}
     ${employeeId === undefined ? '' : 'AND (o.employee_id = ? OR o.employee_id IS NULL)'}
     ORDER BY o.id DESC`,
    employeeId === undefined ? [] : [employeeId],
  )

/** The order as it stands now, or null when it is no longer open. */
export async function readResumedOrder(query: QueryRows, id: Id): Promise<ResumedOrder | null> {
  // Before its lines, or a change made between the two reads would go unseen.
  const order = await readRow<OpenOrder>(
    query,
    `SELECT * FROM orders WHERE id = ? AND ${isOpenSql}`,
    [id],
  )
  if (!order) return null
  const [lines, table, member, frozenFees, reduction] = await Promise.all([
    readOrderLines(query, order.order_no),
    readRow<CartTable>(query, 'SELECT * FROM tables WHERE id = ?', [order.table_id]),
    readCartMember(query, order.member_id),
    readFrozenFees(query, order.order_no),
    isFreeOrder(order) ? 0 : storedReduction(query, order),
  ])
  const resumed = toResumedOrder(order, lines, table ?? null, member)
  // The cart rounds the sum of its dishes, and the table each line, which is the guest's to the fen.
  const rest = sumPaid(resumed.items) - order.original_amount
  const isRounding = Math.abs(rest) <= resumed.items.length / 100
  return {
    ...resumed,
    frozenFees,
    reduction: isRounding ? roundTo(reduction + rest, 6) : reduction,
  }
}

/** Whether the party that has placed this order, and maybe others before, still owes one there. */
export const isPartySeated = async (query: QueryRows, tableId: Id, orderNo: string) =>
  !!(await readRow(
    query,
    `SELECT 1 FROM orders
     WHERE ${isOpenSql} AND +table_id = ? AND id <= (SELECT id FROM orders WHERE order_no = ?)`,
    [tableId, orderNo],
  ))
