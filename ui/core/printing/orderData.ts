import type { Id } from '@/common/id'
import type { OrderData } from '@/host/services/printing/printJob'
import { dbGet, dbQuery } from '@/ui/core/database'
import { createLogger } from '@/ui/core/log'
import { payMethodLabel } from '@/ui/lib/payMethods'
import {
  defaultCaption,
  formatSpecText,
  type PrintedLine,
  type PrintedOrder,
  type PrintTemplate,
} from '@/ui/lib/printing/documents'
import { receiptHtml, type PrintedFee, type PromotionBreakdown } from '@/ui/lib/printing/receipt'
import { readRows } from '@/ui/lib/read'

const log = createLogger('Print')

async function storedFees(orderId: Id | null | undefined): Promise<PrintedFee[]> {
  if (orderId == null) return []
  return readRows(
    dbQuery,
    'SELECT fee_name, amount FROM order_additional_fees WHERE order_id = ? ORDER BY id',
    [orderId],
  )
}

/** All that was charged on top of the dishes: the order keeps a room's fee apart from the others. */
async function orderFees(order: PrintedOrder, given?: PrintedFee[] | null): Promise<PrintedFee[]> {
  const fees = given ?? (await storedFees(order.id))
  const amount = Number(order.service_fee)
  return amount > 0 ? [...fees, { fee_name: '服务费', amount }] : fees
}

async function operatorName(id: Id | null | undefined): Promise<string | undefined> {
  if (id == null) return undefined
  const reply = await dbGet<{ name: string }>('SELECT name FROM employees WHERE id = ?', [id])
  return reply.success ? reply.data?.name : undefined
}

export async function generateReceiptHtml(
  order: PrintedOrder,
  lines: PrintedLine[],
  template: PrintTemplate,
  storeName?: string,
  customerNoLabel?: string,
  fees?: PrintedFee[] | null,
  promotions?: PromotionBreakdown | null,
): Promise<string> {
  const html = receiptHtml(
    order,
    lines,
    template,
    storeName,
    customerNoLabel,
    await orderFees(order, fees),
    promotions,
  )
  log.debug('========== 收银小票打印内容 ==========', order.order_no, html)
  return html
}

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

interface OrderDataOptions {
  storeName?: string
  tableName?: string | null
  cashier?: string | null
  customerNoLabel?: string
  /** Left out, they are those that the order has stored. */
  fees?: PrintedFee[]
}

export interface OrderToPrint extends PrintedOrder {
  operator_id?: Id | null
  cashier_name?: string | null
  discount_amount?: number | null
}

export async function buildPrintOrderData(
  order: OrderToPrint,
  lines: PrintedLine[],
  options: OrderDataOptions = {},
): Promise<OrderData> {
  return {
    storeName: options.storeName || 'Lumeno餐饮管理系统',
    orderNo: order.order_no,
    tableName: options.tableName || null,
    orderTime: String(order.order_time || order.created_at || ''),
    cashier:
      options.cashier || order.cashier_name || (await operatorName(order.operator_id)) || '系统',
    customerNo: order.customer_no || null,
    customerNoLabel: options.customerNoLabel || defaultCaption,
    items: lines.map((line) => ({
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
    additionalFees: await orderFees(order, options.fees),
    paymentMethod: payMethodLabel(order.pay_method || order.payment_method),
  }
}
