/*
 * Turns an order and its lines into the plain data that a print job carries. The arithmetic is
 * left to composeBill, whose result supplies the items, fees, payment method and totals, so that
 * these agree with each other. Small lookups add what the order may lack: the name of the
 * operator, the table, and how the guests are called. A lookup that is answered with a failure
 * yields no value, and the slip goes on with a fallback.
 */
import type { Id } from '@/common/id'
import type { OrderData } from '@/host/services/printing/printJob'
import { dbGet } from '@/ui/core/database'
import { composeBill } from '@/ui/lib/pricing/bill'
import {
  defaultCaption,
  formatSpecText,
  type PrintedLine,
  type PrintedOrder,
} from '@/ui/lib/printing/documents'
import { guestsText } from '@/ui/lib/printing/kitchenTicket'

async function operatorName(id: Id | null | undefined): Promise<string | undefined> {
  if (id == null) return undefined
  const reply = await dbGet<{ name: string }>('SELECT name FROM employees WHERE id = ?', [id])
  return reply.success ? reply.data?.name : undefined
}

/**
 * No order number, no table, an empty table number and a failed read all give null.
 */
export async function getTableNumberByOrderNo(
  orderNo: string | null | undefined,
): Promise<string | null> {
  if (!orderNo) return null
  const reply = await dbGet<{ number: string }>(
    'SELECT t.number FROM orders o JOIN tables t ON t.id = o.table_id WHERE o.order_no = ?',
    [orderNo],
  )
  return (reply.success && reply.data?.number) || null
}

export async function guestsOfOrder(orderNo: string): Promise<string> {
  const table_number = await getTableNumberByOrderNo(orderNo)
  const reply = await dbGet<{ customer_no: string | null }>(
    'SELECT customer_no FROM orders WHERE order_no = ?',
    [orderNo],
  )
  // A failed read spreads false, which adds nothing; the guests are then named from the order
  // number and table alone.
  return guestsText({ order_no: orderNo, table_number, ...(reply.success && reply.data) })
}

interface OrderDataOptions {
  storeName?: string
  tableName?: string | null
  cashier?: string | null
  customerNoLabel?: string
  /** Whether the totals name the order's discount. */
  showDiscount?: boolean
}

export interface OrderToPrint extends PrintedOrder {
  operator_id?: Id | null
  cashier_name?: string | null
}

export async function buildPrintOrderData(
  order: OrderToPrint,
  lines: PrintedLine[],
  options: OrderDataOptions = {},
): Promise<OrderData> {
  const bill = composeBill(order, lines, options.showDiscount)
  // `others` keeps the remaining parts in the order composeBill gave them, and Object.values below
  // prints them in that order. Fees and charges are taken out to stand right after the original
  // amount: 100 as the original, then 4 and 30 added, then 134 paid.
  const { original, fees, charges, ...others } = bill.parts
  // What is added comes first here, and needs no sign.
  const added = [...fees, ...charges].map(({ label, text }) => ({
    label,
    text: text.replace('+', ''),
  }))
  // The employee is looked up only when neither the options nor the order name a cashier; empty
  // names count as missing.
  return {
    storeName: options.storeName || 'Lumeno餐饮管理系统',
    orderNo: order.order_no,
    tableName: options.tableName || null,
    orderTime: String(order.order_time || order.created_at || ''),
    cashier:
      options.cashier || order.cashier_name || (await operatorName(order.operator_id)) || '系统',
    customerNo: order.customer_no || null,
    customerNoLabel: options.customerNoLabel || defaultCaption,
    items: bill.lines.map((line) => ({
      dish_name: line.dish_name ?? '',
      quantity: line.quantity,
      subtotal: Number(line.subtotal) || 0,
      // These printers lay out no specification of their own, and the cook needs it.
      remark: [formatSpecText(line), line.remark].filter(Boolean).join(' ') || null,
      is_added: !!line.is_added,
    })),
    originalAmount: Number(order.original_amount) || 0,
    discountAmount: Number(order.discount_amount) || 0,
    finalAmount: Number(order.final_amount) || 0,
    additionalFees: bill.fees,
    paymentMethod: bill.payMethod,
    totals: [original, added, ...Object.values(others)].flat(),
    remark: order.remark,
  }
}
