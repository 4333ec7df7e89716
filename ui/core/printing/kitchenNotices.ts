import { sameId, type Id } from '@/common/id'
import { roundQuantity } from '@/common/money'
import { localNow } from '@/common/time'
import { leaveToStaff } from '@/ui/core/actions'
import { dbQuery } from '@/ui/core/database'
import { createLogger } from '@/ui/core/log'
import { getCurrentOperatorName } from '@/ui/core/staff/user'
import type { CartTable } from '@/ui/lib/orders/cartTable'
import type { OpenOrder, StoredLine } from '@/ui/lib/orders/openOrder'
import type { PrintedLine } from '@/ui/lib/printing/documents'
import { dishText, noticeHtml, type KitchenNotice } from '@/ui/lib/printing/kitchenTicket'
import { servingState, type LinePart } from '@/ui/lib/tables/tableOrders'
import { readUnfinished } from '@/ui/lib/unfinishedWork'
import {
  dishesUnderWay,
  getKitchenPrinter,
  hasIdlePrinters,
  readKnownDishes,
  ticketUnderWay,
  type KnownDishes,
} from './kitchenTickets'
import { getTableNumberByOrderNo, guestsOfOrder } from './orderData'
import { dispatchPrint, printWithHistory } from './printJobs'
import { getCustomerNoLabel } from './printSetup'

const log = createLogger('KitchenPrint')

interface NoticeRequest {
  title: string
  lines?: string[]
  orderNo?: string | null
  /** Whose dishes they are, where the order is gone. */
  guests?: string
  /** What the staff have to tell the kitchen themselves when the paper does not. */
  content?: string
}

/** Answers false when a printer should have brought it to the kitchen, and did not. */
export async function bringNotice({ title, lines = [], orderNo }: NoticeRequest): Promise<boolean> {
  try {
    // Behind the ticket that it corrects.
    if (orderNo) await ticketUnderWay(orderNo)
    const printer = await getKitchenPrinter()
    if (!printer) {
      log.debug('未配置厨房打印机，跳过通知单打印')
      // With its printers switched off, the kitchen was told of the dishes by word of mouth.
      return !(await hasIdlePrinters())
    }
    const tableNo = await getTableNumberByOrderNo(orderNo)
    // Under the same caption as on the ticket.
    const caption = await getCustomerNoLabel()
    const whose = orderNo
      ? [(await guestsOfOrder(orderNo)).replace(' ', '：').replace(/^取餐号/, () => caption)]
      : []
    const notice: KitchenNotice = {
      title,
      lines: tableNo ? [...whose, ...lines] : [...lines, ...whose],
      timeText: localNow(),
    }
    const { success } = await printWithHistory(
      { printer, printType: 'kitchen', contentType: 'notice', orderNo, tableNo },
      () => dispatchPrint({ printer, printType: 'notice', html: noticeHtml(notice), notice }),
    )
    if (success) log.debug(`厨房通知单已打印：${title}`)
    return success
  } catch (error) {
    console.error('厨房通知单打印失败:', error)
    return false
  }
}

/** What no paper tells the kitchen is left to the staff. */
export async function printKitchenNotice(request: NoticeRequest): Promise<void> {
  if (await bringNotice(request)) return
  const { title, content, orderNo, guests = orderNo && (await guestsOfOrder(orderNo)) } = request
  const notice = `${title}没有打印${content ? `：${content}` : ''}。请通知后厨，并检查打印机`
  leaveToStaff(guests ? `${guests} 的${notice}` : notice)
}

const byOperator = () => `操作人：${getCurrentOperatorName() ?? '系统'}`

export function printReturnNotice(
  orderNo: string,
  parts: { line: PrintedLine; quantity: number }[],
  reason: string,
) {
  const dishes = parts.map(({ line, quantity }) => dishText(line, quantity))
  return printKitchenNotice({
    title: '退菜通知',
    orderNo,
    lines: [...dishes.map((dish) => `菜品：${dish}`), `原因：${reason}`, byOperator()],
    content: dishes.join('、'),
  })
}

const wholeLines = ({ lines }: KnownDishes): LinePart[] =>
  lines.map((line) => ({ line, quantity: line.quantity }))

/**
 * What the kitchen has of the parts that an order has lost since its dishes were read. It needs no
 * notice of a dish whose ticket never came out, or came out without them.
 */
async function receivedParts(orderNo: string, known: KnownDishes, parts = wholeLines(known)) {
  await ticketUnderWay(orderNo)
  await dishesUnderWay(known.lines.map(({ id }) => id))
  const noted = await readUnfinished(dbQuery, 'kitchen_dish')
  const hasComeOut = ({ id }: StoredLine) =>
    known.printing.includes(String(id)) && noted.every(({ key }) => key !== String(id))
  return parts.flatMap((part): LinePart[] => {
    const ofPart = ({ id }: { id?: Id }) => sameId(id, part.line.id)
    const line = known.lines.find(ofPart)
    if (!line) return []
    const received =
      line.kitchen_printed_at || line.kitchen_printed
        ? line
        : (known.sent.find(ofPart) ?? (hasComeOut(line) && line))
    if (!received) return []
    // What went back before has been called off.
    const surplus = roundQuantity(received.quantity - line.quantity + part.quantity)
    const quantity = Math.min(surplus, part.quantity)
    return quantity > 0 ? [{ line, quantity }] : []
  })
}

/** Whether tickets of the order lie in the kitchen. */
export const hasReceived = async (orderNo: string, known: KnownDishes): Promise<boolean> =>
  (await receivedParts(orderNo, known)).length > 0

export async function callOffParts(
  orderNo: string,
  known: KnownDishes,
  parts: LinePart[],
  reason: string,
) {
  const gone = await receivedParts(orderNo, known, parts)
  if (gone.length) await printReturnNotice(orderNo, gone, reason)
}

/** Calls off what the cart has taken off an order. */
export function callOffDishes(orderNo: string, known: KnownDishes, taken: LinePart[]) {
  // A corrected weight is no returned portion.
  const parts = taken.filter(({ line, quantity }) => !line.is_weight || quantity === line.quantity)
  return callOffParts(orderNo, known, parts, `收银台修改了订单 ${orderNo}`)
}

interface Move {
  from: CartTable[]
  to: CartTable
  orders: OpenOrder[]
  /** The order that has the dishes afterwards. */
  orderNo: string
  /** Where not all dishes of the orders move. */
  parts?: LinePart[]
  /** Otherwise only dishes that are yet to be served count. */
  alsoServed?: boolean
}

/**
 * Asked before dishes change their table. What it returns then names the new one to the kitchen,
 * whose tickets have the old one.
 */
export async function prepareMoveNotice({ from, to, orders, orderNo, parts, alsoServed }: Move) {
  const known = await Promise.all(orders.map(({ order_no }) => readKnownDishes(order_no)))
  return async () => {
    const received = await Promise.all(
      orders.map(({ order_no }, index) => receivedParts(order_no, known[index], parts)),
    )
    const moved = received
      .flat()
      .filter(({ line }) => alsoServed || servingState(line) === 'waiting')
    const left = orders.filter(({ order_no }) =>
      moved.some(({ line }) => line.order_no === order_no),
    )
    const tables = from
      .filter(({ id }) => left.some(({ table_id }) => sameId(table_id, id)))
      .map(({ number }) => `桌台 ${number} → 桌台 ${to.number}`)
    if (!tables.length) return
    const dishes = parts ? moved.map(({ line, quantity }) => dishText(line, quantity)) : []
    await printKitchenNotice({
      title: '转台通知',
      orderNo,
      lines: [...tables, ...dishes.map((dish) => `菜品：${dish}`), byOperator()],
      content: [...tables, ...dishes].join('、'),
    })
  }
}
