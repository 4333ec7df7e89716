/*
 * Turns orders and free lines of text into ESC/POS tickets and sends them to a printer. Receipts
 * and kitchen slips are composed from the order data as `Ticket` chains, in which a style or size
 * stays in force until the next one replaces it. The jobs then meet in `print`, which takes the
 * finished ticket, shows its text when debugging, delivers its bytes and logs a failure before
 * passing it on. `noticeLines` stands apart: it returns plain strings and prints nothing.
 */
import { formatAmount } from '@/common/money'
import { paperOf } from '@/common/papers'
import type { PrinterConfig } from '@/common/printerConfig'
import { formatSlashDateTime } from '@/common/time'
import { totalsOf, type OrderData, type PrintNotice } from '@/host/services/printing/printJob'
import { createLogger, isDebugging } from '@/host/utils/log'
import { deliver } from './deliver'
import { Ticket } from './ticket'

const log = createLogger('ESC/POS')

type PaperSize = string | null

/**
 * Characters in a row of totals, equal to an item row: 20 for the name, 4 for the quantity and 10
 * for the subtotal.
 */
const WIDTH = 34

/**
 * A rule is never longer than 32 characters and gets shorter on paper with fewer columns.
 */
const divider = (character: string, paperSize?: PaperSize) =>
  character.repeat(Math.min(32, paperOf(paperSize).columns))

/**
 * Undefined, NaN and infinite amounts stop the whole ticket, and the error names the amount that
 * is missing.
 */
function yuan(amount: number | undefined, name: string): string {
  if (!Number.isFinite(amount)) throw new Error(`打印内容缺少金额：${name}`)
  return formatAmount(amount)
}

/**
 * The clamp is needed because `repeat` throws on a negative count, which a name of more than 20
 * characters would give.
 */
const blanks = (count: number) => ' '.repeat(Math.max(0, count))

/**
 * A null order fails with the same message as one without items. An empty list passes.
 */
function linesOf(order: OrderData) {
  if (!Array.isArray(order?.items)) throw new Error('打印内容缺少菜品明细')
  return order.items
}

/** The padding counts characters, a Chinese one like any other; the ticket takes off what is over. */
export function receiptTicket(order: OrderData, paperSize?: PaperSize): Ticket {
  const items = linesOf(order)
  const dashes = divider('-', paperSize)
  const ticket = new Ticket(paperSize)
    .fontA()
    .align('center')
    .style('bold-underlined')
    .size('double')
    .line(order.storeName || 'Lumeno餐饮管理系统')
    .style('normal')
    .size('normal')
    .line(dashes)
    .align('left')
    .line(`订单号: ${order.orderNo || '-'}`)
  // A job of the old form has the number only for the kitchen.
  if (order.totals && order.customerNo) {
    // The size goes first because `figures` reckons with half the columns while the ticket is
    // doubled.
    ticket
      .style('bold')
      .size('double')
      .figures(`${order.customerNoLabel || '顾客编号'}:`, ` ${order.customerNo}`)
      .style('normal')
      .size('normal')
  }
  ticket
    .line(`桌台号: ${order.tableName || '-'}`)
    .line(`时间: ${order.orderTime || '-'}`)
    .line(`收银员: ${order.cashier || '系统'}`)
    .line(dashes)
    .line('菜品明细:')

  for (const item of items) {
    const name = item.dish_name ?? ''
    // A name of 4 characters gets 16 blanks and then "  x2", so the quantity ends at character 24.
    // A name of 20 or more gets no blanks.
    const quantity = blanks(20 - name.length) + `x${item.quantity}`.padStart(4)
    const subtotal = `¥${yuan(item.subtotal, item.dish_name)}`.padStart(10)
    ticket.figures(name, quantity, subtotal)
    if (item.remark) ticket.line(`  备注: ${item.remark}`)
  }

  ticket.line(dashes)
  // Only the last total is bold and double. The size must change before its `figures` call, which
  // measures the line by it.
  totalsOf(order, yuan).forEach(({ label, text }, index, totals) => {
    if (index === totals.length - 1) ticket.style('bold').size('double')
    // With a text of 6 characters the label is padded to 27; the space and the text bring the row
    // to 34.
    ticket.figures(`${label}:`.padStart(WIDTH - text.length - 1), ` ${text}`)
  })
  // Takes back the bold and double of the last total, which would otherwise carry on into the
  // closing lines.
  ticket.style('normal').size('normal').line(dashes)
  if (order.paymentMethod) ticket.line(`支付方式: ${order.paymentMethod}`)
  return ticket.align('center').line().line('谢谢惠顾，欢迎再次光临！').line().line().cut()
}

/**
 * Reads no amounts, so an order without prices can still reach the kitchen. A missing customer
 * number prints as "-" here, while the receipt leaves that line out.
 */
function kitchenTicket(order: OrderData, paperSize?: PaperSize): Ticket {
  const items = linesOf(order)
  const equals = divider('=', paperSize)
  const ticket = new Ticket(paperSize)
    .fontA()
    .align('center')
    .style('bold-underlined')
    .size('double')
    .line('厨房单')
    .style('normal')
    .size('normal')
    .line(equals)
    .align('left')
    .line(`订单号: ${order.orderNo || '-'}`)
    .line(`桌台: ${order.tableName || '-'}`)
    .line(`下单时间: ${order.orderTime || '-'}`)
    .line(`${order.customerNoLabel || '顾客编号'}: ${order.customerNo || '-'}`)
    .line(equals)
    .style('bold')
    .size('double')
    .line('菜品清单')
    .style('normal')
    .size('normal')

  // An order without items still gives a slip, with this line in place of the list.
  if (!items.length) ticket.line('暂无新菜品')
  items.forEach((item, index) => {
    if (item.is_added) ticket.style('bold').line('【加菜】').style('normal')
    ticket
      .size('double')
      .figures(`${index + 1}. ${item.dish_name ?? ''}`, ` x${item.quantity}`)
      .size('normal')
    if (item.remark) ticket.line(`   备注: ${item.remark}`)
    ticket.line()
  })
  if (order.remark) ticket.size('double').line(`备注: ${order.remark}`).size('normal')

  // The time of printing comes from the host's clock at composing, apart from the order time in
  // the head.
  return ticket
    .line(equals)
    .line(`打印时间: ${formatSlashDateTime(new Date())}`)
    .line()
    .line()
    .cut()
}

/**
 * A null notice still gives a title, two rules and the current time. An empty title or time text
 * is replaced in the same way as a missing one.
 */
export const noticeLines = (notice?: PrintNotice | null, paperSize?: PaperSize): string[] => [
  notice?.title || '通知',
  divider('-', paperSize),
  ...(notice?.lines ?? []),
  divider('-', paperSize),
  notice?.timeText || formatSlashDateTime(new Date()),
]

/**
 * Composing happens inside the `try`, so an order with missing data is logged and rethrown just
 * like a printer that fails.
 */
async function print(compose: () => Ticket, config: PrinterConfig, failure: string) {
  try {
    const ticket = compose()
    if (isDebugging()) console.debug(`[ESC/POS] 打印内容:\n${ticket.lines.join('\n')}`)
    await deliver(config, ticket.bytes())
  } catch (error) {
    log.error(failure, error)
    throw error
  }
  return { success: true as const }
}

export const printReceipt = (order: OrderData, config: PrinterConfig, paperSize?: PaperSize) =>
  print(() => receiptTicket(order, paperSize), config, 'ESC/POS打印失败:')

export const printKitchen = (order: OrderData, config: PrinterConfig, paperSize?: PaperSize) =>
  print(() => kitchenTicket(order, paperSize), config, 'ESC/POS打印厨房单失败:')

/**
 * The ticket is filled here, and the callback adds the feed and the cut to that same ticket, so it
 * may run only once.
 */
export async function printLines(lines: unknown[], config: PrinterConfig, paperSize?: PaperSize) {
  const ticket = new Ticket(paperSize)
  for (const line of lines) ticket.noticeLine(String(line))
  return print(() => ticket.line().line().cut(), config, 'ESC/POS打印失败:')
}

/**
 * Takes the same way through `print` as a real job, so the success message appears only after
 * `deliver` has resolved.
 */
export async function testPrinter(config: PrinterConfig) {
  const page = () =>
    new Ticket()
      .fontA()
      .align('center')
      .line('打印机测试')
      .line('Test Printer')
      .line('连接成功！')
      .line()
      .cut()
  return { ...(await print(page, config, 'ESC/POS打印失败:')), message: '测试打印成功' }
}
