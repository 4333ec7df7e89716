/*
 * Holds the steps of printing an order: reading settings, templates and printers, turning the
 * order into receipt html or job data, and sending it with a history entry. A caller picks a
 * printer, prepares the content, and passes a print callback to printCopies or printWithHistory.
 * State lives in the database and the print service; the module itself keeps only constants and a
 * logger. Many lookups answer a failed read with a default, so that a slip can still print.
 */
import { messageOf } from '@/common/error'
import type { Id } from '@/common/id'
import type { OrderData, PrintJob } from '@/host/services/printing/printJob'
import { dbGet, dbQuery } from '@/ui/core/database'
import { createLogger } from '@/ui/core/log'
import { payMethodLabel } from '@/ui/lib/payMethods'
import {
  defaultCaption,
  formatSpecText,
  getBuiltInTemplateData,
  type PrintedLine,
  type PrintedOrder,
  type PrintTemplate,
} from '@/ui/lib/printing/documents'
import { receiptHtml, type PrintedFee, type PromotionBreakdown } from '@/ui/lib/printing/receipt'
import { readRows } from '@/ui/lib/read'

const log = createLogger('Print')

export interface Printer {
  id: Id
  name: string
  type: string
  status: number
  device_name?: string | null
  print_mode?: 'html' | 'escpos' | 'cloud' | null
  paper_size?: string | null
  created_at?: string
}

type PrinterRole = 'cashier' | 'kitchen' | 'label'

/**
 * Typed by role, so a new role does not compile until it is given a settings key.
 */
const printerSettings: Record<PrinterRole, string> = {
  cashier: 'default_receipt_printer',
  kitchen: 'default_kitchen_printer',
  label: 'default_label_printer',
}

/**
 * A missing row and a failed read both give undefined, while a stored empty text comes back as it
 * is. The callers decide whether empty counts as missing.
 */
async function setting(key: string): Promise<string | null | undefined> {
  const reply = await dbGet<{ value: string | null }>('SELECT value FROM settings WHERE key = ?', [
    key,
  ])
  return reply.success ? reply.data?.value : undefined
}

/**
 * Only null or undefined brings in the default name; a name that was emptied stays empty on the
 * slip.
 */
export const getStoreName = async () => (await setting('store_name')) ?? '我的餐厅'

/**
 * Here an empty text counts as missing too, so the number always has a caption.
 */
export const getCustomerNoLabel = async () => (await setting('customer_no_label')) || defaultCaption

export async function getPrintCopies(): Promise<number> {
  // parseInt reads leading digits and gives NaN for the empty text used when nothing is stored,
  // which means one copy. Otherwise the number is kept within 1 and 5: '0' gives 1, '3' gives 3
  // and '9' gives 5.
  const copies = Number.parseInt((await setting('print_copies')) ?? '', 10)
  return Number.isNaN(copies) ? 1 : Math.min(5, Math.max(1, copies))
}

/**
 * The first two signatures tell callers that only a label template can be null.
 */
export async function getDefaultTemplate(type: 'receipt' | 'kitchen'): Promise<PrintTemplate>
export async function getDefaultTemplate(type: 'label'): Promise<PrintTemplate | null>
export async function getDefaultTemplate(
  type: PrintTemplate['type'] = 'receipt',
): Promise<PrintTemplate | null> {
  const stored = await dbGet<PrintTemplate>(
    'SELECT * FROM print_templates WHERE type = ? AND is_default = 1 LIMIT 1',
    [type],
  )
  // A read that fails falls through to the same answers as a type without a default template.
  if (stored.success && stored.data) return stored.data
  if (type === 'label') return null
  // The built-in layout is serialised so that it has the shape of a stored row, and callers need
  // not tell the two apart.
  return {
    name: type === 'kitchen' ? '默认厨房单' : '默认收银小票',
    type,
    template_data: JSON.stringify(getBuiltInTemplateData(type)),
  }
}

/** The printer that the settings name for a role, while it is in use. */
export async function defaultPrinter(role: PrinterRole): Promise<Printer | undefined> {
  // The setting holds the printer's id as text, hence the cast in the query. Undefined covers no
  // choice, a deleted printer, one switched off and a failed read.
  const id = await setting(printerSettings[role])
  if (!id) return undefined
  const reply = await dbGet<Printer>(
    'SELECT * FROM printers WHERE id = CAST(? AS INTEGER) AND status = 1',
    [id],
  )
  return reply.success ? reply.data : undefined
}

/**
 * Null means that no printer is in use or that the list could not be read, so callers have to
 * check for it.
 */
export async function getActivePrinter(role?: PrinterRole): Promise<Printer | null> {
  const chosen = role && (await defaultPrinter(role))
  if (chosen) return chosen
  const reply = await dbQuery<Printer>(
    'SELECT * FROM printers WHERE status = 1 ORDER BY created_at DESC',
  )
  const printers = reply.success ? reply.data : []
  // The first match wins, and within a step the newest printer does, as the list is sorted by
  // creation. A kitchen role with only a thermal printer passes over its own type and takes that
  // one at the third step. Without a role only the last step applies.
  const found =
    (role && printers.find(({ type }) => type === role)) ||
    (role === 'cashier' && printers.find(({ type }) => ['thermal', 'normal'].includes(type))) ||
    (role && printers.find(({ type }) => type !== 'kitchen')) ||
    printers[0] ||
    null
  log.debug('[打印机查找]', role, found?.name)
  return found
}

async function storedFees(orderId: Id | null | undefined): Promise<PrintedFee[]> {
  // An order without an id has no stored fees to look up.
  if (orderId == null) return []
  return readRows(
    dbQuery,
    'SELECT fee_name, amount FROM order_additional_fees WHERE order_id = ? ORDER BY id',
    [orderId],
  )
}

/** All that was charged on top of the dishes: the order keeps a room's fee apart from the others. */
async function orderFees(order: PrintedOrder, given?: PrintedFee[] | null): Promise<PrintedFee[]> {
  // An empty list counts as given and keeps the stored fees out; only null or undefined leads to a
  // read.
  const fees = given ?? (await storedFees(order.id))
  // A missing service fee becomes NaN or 0 and neither is above 0, so no line is added. With 4 for
  // tea and a service fee of 30, the result has two entries. The new array leaves the caller's
  // list unchanged.
  const amount = Number(order.service_fee)
  return amount > 0 ? [...fees, { fee_name: '服务费', amount }] : fees
}

/**
 * Only null and undefined skip the lookup. An unknown employee and a failed read both give
 * undefined, which lets the caller go on to its next choice.
 */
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
  // The fees are the only thing fetched here; the rest is handed on as given, and an omitted store
  // name is not looked up.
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

/**
 * The inner join finds nothing for an order without a table, so such an order gives null, just as
 * an unknown order number does.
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

interface OrderDataOptions {
  storeName?: string
  tableName?: string | null
  cashier?: string | null
  customerNoLabel?: string
  /** Left out, they are those that the order has stored. */
  fees?: PrintedFee[]
}

/**
 * Adds what the job data needs beyond the printed order. A cashier's name stored here saves the
 * lookup by operator id.
 */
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
  // Missing amounts become 0 and missing names fall back to fixed texts. For the cashier the
  // choices run from the options to the order, then to the employee found by id, and each is tried
  // only if the one before was empty. A line's specification and its remark are joined with a
  // space, or become null when both are empty.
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

type Job = { printer: Printer } & Omit<PrintJob, 'printerId'>

/**
 * A rejected call is answered as a failed reply, so the function can serve as the callback of
 * printWithHistory, which does not catch errors of the print.
 */
export async function dispatchPrint({ printer, ...job }: Job) {
  try {
    return await window.mensaro.print.dispatch({ printerId: printer.id, ...job })
  } catch (error) {
    console.error('[打印分发] 调用异常:', error)
    return { success: false, error: messageOf(error) }
  }
}

interface HistoryEntry {
  printer: Printer
  printType: 'receipt' | 'kitchen' | 'label'
  contentType: 'order' | 'notice' | 'dish'
  orderNo?: string | null
  tableNo?: string | null
  /**
   * Recorded in place of the printer's own paper size; if neither is known the history says 80mm.
   */
  paperSize?: string
}

type PrintReply = { success: boolean; error?: string }

/** Prints one copy and keeps its outcome in the print history, which never stops the print. */
export async function printWithHistory(entry: HistoryEntry, print: () => Promise<PrintReply>) {
  // The duration runs from here and so includes creating the history entry.
  const startedAt = Date.now()
  const { printer } = entry
  // The entry is made before printing, so a print that never returns is still on record as
  // pending. A rejection is caught and becomes a failed result, and the print goes ahead.
  const created = await window.mensaro.print
    .addHistory({
      printer_id: printer.id,
      printer_name: printer.name,
      print_type: entry.printType,
      content_type: entry.contentType,
      order_no: entry.orderNo,
      table_no: entry.tableNo,
      status: 'pending',
      print_mode: printer.print_mode || 'html',
      paper_size: entry.paperSize || printer.paper_size || '80mm',
      copies: 1,
    })
    .catch((error: unknown) => ({ success: false as const, error }))
  if (created.success) log.debug('[打印] 历史记录已创建, ID:', created.data.id)
  else console.error('[打印] 创建历史记录失败:', created.error)

  // What this callback throws goes straight to the caller and skips the update, so it should
  // report failure in its reply.
  const reply = await print()
  // Only an entry that was created has an id to update. The update is awaited, so the next copy
  // starts after this outcome has been written or has failed to be.
  if (created.success) {
    const updated = await window.mensaro.print
      .updateHistory({
        id: created.data.id,
        status: reply.success ? 'success' : 'failed',
        errorMessage: reply.success ? null : reply.error,
        duration: Date.now() - startedAt,
      })
      .catch((error: unknown) => ({ success: false as const, error }))
    if (!updated.success) console.error('[打印] 更新历史记录失败:', updated.error)
  }
  // The caller gets the printer's own answer, whatever became of the history.
  return reply
}

/** Prints the copies one after another; one that came out is enough. */
export async function printCopies(
  copies: number,
  entry: HistoryEntry,
  print: () => Promise<PrintReply>,
): Promise<PrintReply> {
  // Stays as it is when `copies` is 0, which is then reported as a failure without an error text.
  let result: PrintReply = { success: false }
  for (let copy = 1; copy <= copies; copy++) {
    const reply = await printWithHistory(entry, print)
    // The last success wins over any failure: of three copies where only the second comes out, the
    // result is that second reply. When none comes out, the error of the last copy is returned.
    if (reply.success || !result.success) result = reply
  }
  return result
}
