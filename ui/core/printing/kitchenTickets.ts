import { ElMessage } from 'element-plus'
import { messageOf } from '@/common/error'
import type { Id } from '@/common/id'
import { dbGet, dbQuery, dbRun, dbTransaction } from '@/ui/core/database'
import { createLogger } from '@/ui/core/log'
import { announceTables } from '@/ui/core/tableChanges'
import { isKitchenPrinterSql } from '@/ui/lib/orders/kitchenRecord'
import { isUnreturned, readOrderLines, type StoredLine } from '@/ui/lib/orders/openOrder'
import { parseTemplate, type PrintedLine } from '@/ui/lib/printing/documents'
import { generateKitchenHtml } from '@/ui/lib/printing/kitchenTicket'
import {
  forgetDishes,
  markPrinted,
  markSoldWithoutTicket,
  markTold,
  readWaitingTickets,
  type WaitingTicket,
} from '@/ui/lib/printing/waitingTickets'
import { marksFor } from '@/ui/lib/sql'
import {
  buildPrintOrderData,
  getTableNumberByOrderNo,
  guestsOfOrder,
  type OrderToPrint,
} from './orderData'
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

type KitchenResult =
  | { skipped: true; reason: 'no-printer' | 'nothing-new' }
  | { printed: true }
  | { printed: false; reason: string }

interface TicketQueue {
  last: Promise<KitchenResult>
  /** What its tickets have brought to the kitchen. */
  sent: PrintedLine[]
}
/** Those of this window. */
const tickets = new Map<string, TicketQueue>()

/** Held by the window that prints the order's ticket. */
export const lockOf = (orderNo: string) => `kitchen ticket ${orderNo}`

/** Ends once no ticket of the order prints or waits for its turn any more, in any window. */
export const ticketUnderWay = (orderNo: string, signal?: AbortSignal): Promise<void> =>
  navigator.locks.request(lockOf(orderNo), { mode: 'shared', signal }, () => {})

/** The orders whose last ticket did not come out, as far as this window has tried. */
export const failedHere = new Set<string>()

/**
 * Sends what is noted of the order's dishes. They stay on record until a copy is out, so the tickets
 * of one order take turns, whichever window prints them.
 */
export function autoPrintKitchenOrder(orderNo: string): Promise<KitchenResult> {
  const sent = tickets.get(orderNo)?.sent ?? []
  const ticket: Promise<KitchenResult> = navigator.locks
    .request(lockOf(orderNo), () => printTicket(orderNo, sent))
    .finally(() => tickets.get(orderNo)?.last === ticket && tickets.delete(orderNo))
  tickets.set(orderNo, { last: ticket, sent })
  void ticket.then((result) => noteOutcome(orderNo, result))
  return ticket
}

/** Has the warnings follow. The lock is free by now, under which a ticket still counts as printing. */
function noteOutcome(orderNo: string, result: KitchenResult) {
  const hadFailed = failedHere.delete(orderNo)
  const fails = 'printed' in result && !result.printed
  if (fails) failedHere.add(orderNo)
  if (fails || hadFailed) announceTables()
}

/** An order's dishes before it is stored anew. */
export interface KnownDishes {
  lines: StoredLine[]
  /** Grows while a ticket prints that was under way then. */
  sent: PrintedLine[]
  /** The ids of those on a ticket that prints, in any window. */
  printing: string[]
}

export const readKnownDishes = async (orderNo: string): Promise<KnownDishes> => ({
  sent: tickets.get(orderNo)?.sent ?? [],
  printing: await findPrintingDishes(),
  lines: (await readOrderLines(dbQuery, orderNo)).filter(isUnreturned),
})

export const idlePrinters = '厨房打印机均已停用'

/** Asked where none is in use: a store may have kitchen printers, and have switched them all off. */
export async function hasIdlePrinters(): Promise<boolean> {
  const idle = await dbGet(`SELECT 1 FROM printers WHERE ${isKitchenPrinterSql}`)
  return idle.success && !!idle.data
}

async function sellWithoutTicket(orderNo: string) {
  const isIdle = await hasIdlePrinters()
  const { sql, params } = markSoldWithoutTicket(orderNo)
  const reply = await dbRun(sql, params)
  if (!isIdle || !reply.success || !reply.data.changes) return
  const message = `${await guestsOfOrder(orderNo)} 的菜品没有送到后厨：${idlePrinters}。请口头通知后厨，并到「打印管理」启用打印机`
  // It goes by itself, since they may be off for the whole evening.
  ElMessage.warning({ message, duration: 10_000, showClose: true })
}

export async function markKitchenPrinted(orderNo: string, lineIds: Id[] = []) {
  const mark = markPrinted(orderNo, lineIds)
  const reply = await dbRun(mark.sql, mark.params)
  if (reply.success) await dbTransaction([forgetDishes(lineIds)])
  else console.error('标记厨房小票打印状态失败:', reply.error)
  return reply
}

/** The kitchen knows of these dishes by word, and is not to cook them again. */
export async function noteToldDishes(lineIds: Id[]) {
  const reply = await dbTransaction([markTold(lineIds), forgetDishes(lineIds)])
  if (!reply.success) console.error('记录已告知后厨的菜品失败:', reply.error)
}

/** The lock by which a ticket holds its dishes: they may go to another order while it prints. */
const dishesLock = 'kitchen dishes '

const dishesOf = (lock: string) => lock.slice(dishesLock.length).split(' ')

async function findDishesLocks(): Promise<string[]> {
  const { held = [] } = await navigator.locks.query()
  return held.flatMap(({ name = '', mode }) =>
    name.startsWith(dishesLock) && mode !== 'shared' ? name : [],
  )
}

const findPrintingDishes = async () => (await findDishesLocks()).flatMap(dishesOf)

/** Ends once none of these dishes prints any more, whichever order they have gone to. */
export async function dishesUnderWay(lineIds: Id[]): Promise<void> {
  const ids = lineIds.map(String)
  const locks = (await findDishesLocks()).filter((lock) =>
    dishesOf(lock).some((id) => ids.includes(id)),
  )
  await Promise.all(
    locks.map((lock) => navigator.locks.request(lock, { mode: 'shared' }, () => {})),
  )
}

/** What is on record, and on no ticket that prints now. */
export const findWaitingTickets = async () =>
  readWaitingTickets(dbQuery, await findPrintingDishes())

async function printTicket(orderNo: string, sent: PrintedLine[]): Promise<KitchenResult> {
  try {
    const printer = await getKitchenPrinter()
    if (!printer) {
      log.debug('未配置厨房打印机，跳过厨房单打印')
      await sellWithoutTicket(orderNo)
      return { skipped: true, reason: 'no-printer' }
    }
    const stored = await dbGet<OrderToPrint>('SELECT * FROM orders WHERE order_no = ?', [orderNo])
    if (!stored.success || !stored.data) {
      console.error('获取订单信息失败')
      return { printed: false, reason: '订单信息缺失' }
    }
    const order = stored.data
    const waiting = await findWaitingTickets()
    const ticket = waiting.find((each) => each.orderNo === orderNo)
    if (!ticket) return { skipped: true, reason: 'nothing-new' }
    return await navigator.locks.request(dishesLock + ticket.lineIds.join(' '), () =>
      sendTicket(printer, order, ticket, sent),
    )
  } catch (error) {
    console.error('厨房单自动打印失败:', error)
    return { printed: false, reason: messageOf(error) }
  }
}

async function sendTicket(
  printer: Printer,
  stored: OrderToPrint,
  { orderNo, lineIds, remark }: WaitingTicket,
  sent: PrintedLine[],
): Promise<KitchenResult> {
  const lines = await dbQuery<PrintedLine>(
    `SELECT oi.*, d.category_id, c.name AS category_name FROM order_items oi
     LEFT JOIN dishes d ON d.id = oi.dish_id
     LEFT JOIN dish_categories c ON c.id = d.category_id
     WHERE oi.id IN (${marksFor(lineIds)}) ORDER BY oi.id`,
    lineIds,
  )
  if (!lines.success || lines.data.length === 0) {
    console.error('获取订单明细失败')
    return { printed: false, reason: '订单明细缺失' }
  }

  const tableNo = await getTableNumberByOrderNo(orderNo)
  const template = await getDefaultTemplate('kitchen')
  const customerNoLabel = await getCustomerNoLabel()
  // The stored remark also holds what the office noted.
  const order = { ...stored, table_no: tableNo, remark }
  const html = generateKitchenHtml(order, lines.data, template, customerNoLabel, true)
  log.debug('========== 厨房单打印内容 ==========', orderNo, html)
  const orderData = await buildPrintOrderData(order, lines.data, {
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
    return { printed: false, reason: '厨房打印机全部失败（断电/缺纸/离线）' }
  }
  sent.push(...lines.data)
  await markKitchenPrinted(orderNo, lineIds)
  return { printed: true }
}
