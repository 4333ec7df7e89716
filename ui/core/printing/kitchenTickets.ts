import { messageOf } from '@/common/error'
import type { Id } from '@/common/id'
import { formatLocalDateTime, localNow } from '@/common/time'
import { leaveToStaff } from '@/ui/core/actions'
import { dbGet, dbQuery, dbRun } from '@/ui/core/database'
import { createLogger } from '@/ui/core/log'
import {
  isOnlineOrder,
  isUnreturned,
  readOrderLines,
  type StoredLine,
} from '@/ui/lib/orders/openOrder'
import { parseTemplate, type PrintedLine } from '@/ui/lib/printing/documents'
import { generateKitchenHtml, kitchenLines } from '@/ui/lib/printing/kitchenTicket'
import { isUnreturnedSql, marksFor } from '@/ui/lib/sql'
import { buildPrintOrderData, getTableNumberByOrderNo, type OrderToPrint } from './orderData'
import { dispatchPrint, printCopies } from './printJobs'
import { defaultPrinter, getCustomerNoLabel, getDefaultTemplate, type Printer } from './printSetup'

const log = createLogger('KitchenPrint')

/** The kitchen never falls back to another role's printer: its tickets must not lie at the till. */
export async function getKitchenPrinter(): Promise<Printer | null> {
  const chosen = await defaultPrinter('kitchen')
  if (chosen) return chosen
  const reply = await dbGet<Printer>(
    "SELECT * FROM printers WHERE status = 1 AND type = 'kitchen' ORDER BY id LIMIT 1",
  )
  return (reply.success && reply.data) || null
}

export async function markKitchenPrinted(orderNo: string, lineIds: Id[] = []) {
  const [where, ids] = lineIds.length
    ? [`id IN (${marksFor(lineIds)})`, lineIds]
    : ['COALESCE(kitchen_printed, 0) = 0', []]
  const reply = await dbRun(
    `UPDATE order_items SET kitchen_printed = 1, kitchen_printed_at = ? WHERE order_no = ? AND ${where}`,
    [localNow(), orderNo, ...ids],
  )
  if (!reply.success) console.error('标记厨房小票打印状态失败:', reply.error)
  return reply
}

type KitchenResult =
  | { skipped: true; reason: 'no-printer' | 'nothing-new' }
  | { printed: true }
  | { printed: false; reason: string }

/** What closes the warning of an order. It is kept until the ticket is out, whoever closed it. */
const warnings = new Map<string, () => void>()

function endWarning(orderNo: string) {
  warnings.get(orderNo)?.()
  warnings.delete(orderNo)
}

/** Where the dishes are waited for, in the words of the staff. */
async function guestsOfOrder(orderNo: string): Promise<string> {
  const table = await getTableNumberByOrderNo(orderNo)
  if (table) return `桌台 ${table}`
  const reply = await dbGet<{ customer_no: string | null }>(
    'SELECT customer_no FROM orders WHERE order_no = ?',
    [orderNo],
  )
  const number = reply.success && reply.data?.customer_no
  return number ? `取餐号 ${number}` : `订单 ${orderNo}`
}

/** Warns of dishes that nobody will cook, until somebody closes it or their ticket comes out. */
async function missed(orderNo: string, reason: string): Promise<KitchenResult> {
  const lines = await dbQuery<PrintedLine>('SELECT * FROM order_items WHERE order_no = ?', [
    orderNo,
  ])
  if (!lines.success || kitchenLines(lines.data, true).length > 0) {
    const text = `${await guestsOfOrder(orderNo)} 的厨房单没有打印：${reason}。请通知后厨，并检查打印机`
    endWarning(orderNo)
    warnings.set(orderNo, leaveToStaff(text))
  }
  return { printed: false, reason }
}

const printerFailed = '厨房打印机全部失败（断电/缺纸/离线）'

interface TicketQueue {
  last: Promise<KitchenResult>
  /** What its tickets have brought to the kitchen. */
  sent: PrintedLine[]
}
const tickets = new Map<string, TicketQueue>()

/** The order's last ticket, for as long as it is printing or waits for its turn. */
export const ticketUnderWay = (orderNo: string) => tickets.get(orderNo)?.last

/**
 * Sends the lines that the kitchen has not received yet, and what it is to heed for all of them.
 * They stay marked open until a copy is out, so the tickets of one order take turns.
 */
export function autoPrintKitchenOrder(orderNo: string, remark?: string): Promise<KitchenResult> {
  const sent = tickets.get(orderNo)?.sent ?? []
  const ticket: Promise<KitchenResult> = Promise.resolve(ticketUnderWay(orderNo))
    .then(() => printTicket(orderNo, sent, remark))
    .finally(() => ticketUnderWay(orderNo) === ticket && tickets.delete(orderNo))
  tickets.set(orderNo, { last: ticket, sent })
  return ticket
}

/** An order's dishes before it is stored anew. */
export interface KnownDishes {
  lines: StoredLine[]
  /** Grows while a ticket prints that was under way then. */
  sent: PrintedLine[]
}

export const readKnownDishes = async (orderNo: string): Promise<KnownDishes> => ({
  sent: tickets.get(orderNo)?.sent ?? [],
  lines: (await readOrderLines(dbQuery, orderNo)).filter(isUnreturned),
})

async function printTicket(
  orderNo: string,
  sent: PrintedLine[],
  remark?: string,
): Promise<KitchenResult> {
  try {
    const printer = await getKitchenPrinter()
    if (!printer) {
      log.debug('未配置厨房打印机，跳过厨房单打印')
      return { skipped: true, reason: 'no-printer' }
    }
    const stored = await dbGet<OrderToPrint>('SELECT * FROM orders WHERE order_no = ?', [orderNo])
    if (!stored.success || !stored.data) {
      console.error('获取订单信息失败')
      return missed(orderNo, '订单信息缺失')
    }
    const tableNo = await getTableNumberByOrderNo(orderNo)
    const lines = await dbQuery<PrintedLine & { id: Id }>(
      `SELECT oi.*, d.category_id, c.name AS category_name FROM order_items oi
       LEFT JOIN dishes d ON d.id = oi.dish_id
       LEFT JOIN dish_categories c ON c.id = d.category_id
       WHERE oi.order_no = ? ORDER BY oi.id`,
      [orderNo],
    )
    if (!lines.success || lines.data.length === 0) {
      console.error('获取订单明细失败')
      return missed(orderNo, '订单明细缺失')
    }

    const unprinted = kitchenLines(lines.data, true)
    if (!unprinted.length) return { skipped: true, reason: 'nothing-new' }

    const template = await getDefaultTemplate('kitchen')
    const customerNoLabel = await getCustomerNoLabel()
    // The stored remark also holds what the office noted.
    const order = { ...stored.data, table_no: tableNo, remark }
    const html = generateKitchenHtml(order, lines.data, template, customerNoLabel, true)
    log.debug('========== 厨房单打印内容 ==========', orderNo, html)
    const orderData = await buildPrintOrderData(order, unprinted, {
      tableName: tableNo,
      customerNoLabel,
    })
    const copies = Number(parseTemplate(template).printCopies) || 1
    const { success } = await printCopies(
      copies,
      { printer, printType: 'kitchen', contentType: 'order', orderNo, tableNo },
      () => dispatchPrint({ printer, printType: 'kitchen', html, orderData }),
    )
    log.debug(`厨房单已自动打印 ${copies} 份, 成功: ${success}`)
    if (!success) {
      console.warn(`[厨房打印] 订单 ${orderNo} 全部打印失败，保持未打印标记待补打`)
      return missed(orderNo, printerFailed)
    }
    endWarning(orderNo)
    sent.push(...unprinted)
    await markKitchenPrinted(
      orderNo,
      unprinted.map(({ id }) => id),
    )
    return { printed: true }
  } catch (error) {
    console.error('厨房单自动打印失败:', error)
    return missed(orderNo, messageOf(error))
  }
}

const MINUTE = 60_000

/**
 * After a power cut: prints the tickets that it kept from being printed, and tells once more of those
 * that had failed. A store that has printed none before needs none now.
 */
export async function printForgottenTickets(): Promise<void> {
  // Every window looks for them.
  await navigator.locks.request('forgotten tickets', { ifAvailable: true }, async (lock) => {
    if (!lock || !(await getKitchenPrinter())) return
    const [from, to] = [30, 1].map((minutes) =>
      formatLocalDateTime(new Date(Date.now() - minutes * MINUTE)),
    )
    const reply = await dbQuery<{ order_no: string; remark: string | null; has_failed: number }>(
      `SELECT order_no, remark,
              EXISTS (SELECT 1 FROM print_history WHERE order_no = o.order_no
                      AND print_type = 'kitchen' AND status = 'failed') AS has_failed
       FROM orders o
       WHERE status IN ('confirmed', 'completed') AND order_time BETWEEN ? AND ?
         AND EXISTS (SELECT 1 FROM order_items
                     WHERE order_no = o.order_no AND ${isUnreturnedSql}
                       AND COALESCE(kitchen_printed, 0) = 0)
         AND NOT EXISTS (SELECT 1 FROM print_history
                         WHERE order_no = o.order_no AND print_type = 'kitchen'
                           AND status = 'success')
         AND EXISTS (SELECT 1 FROM order_items WHERE kitchen_printed_at < o.order_time)`,
      [from, to],
    )
    if (!reply.success) throw new Error(reply.error)
    for (const order of reply.data) {
      if (warnings.has(order.order_no) || isOnlineOrder(order)) continue
      if (order.has_failed) await missed(order.order_no, printerFailed)
      else await autoPrintKitchenOrder(order.order_no, order.remark ?? '')
    }
  })
}
