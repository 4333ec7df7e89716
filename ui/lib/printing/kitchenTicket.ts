/*
 * Composes what the kitchen gets on paper, and the short texts by which staff speak of dishes and
 * guests. generateKitchenHtml takes the checked sections of the template, filters the lines,
 * builds title, guests and content, and leaves the page itself to ticketPage. noticeHtml makes a
 * simpler page from finished texts, with no template. The functions only read orders and lines:
 * none of them marks a dish as printed.
 */
import { formatDate } from '@/ui/lib/format'
import { html, type Markup } from '@/ui/lib/html'
import { isPlaced, type OpenOrder, type StoredLine } from '@/ui/lib/orders/openOrder'
import { servingState } from '@/ui/lib/tables/tableOrders'
import {
  defaultCaption,
  defaultFont,
  formatSpecText,
  isReturned,
  nameTags,
  orderTime,
  px,
  row,
  ruler,
  ticketPage,
  ticketSections,
  type PrintedLine,
  type PrintedOrder,
  type PrintTemplate,
} from './documents'

/** The lines that a kitchen ticket carries: nobody cooks a returned dish. */
const kitchenLines = <Line extends PrintedLine>(lines: Line[], onlyUnprinted: boolean) =>
  lines.filter((line) => !isReturned(line) && !(onlyUnprinted && line.kitchen_printed))

/** Of one name, several cups may be in the making. */
export function dishName(line: PrintedLine): string {
  // The brackets appear only with a specification: 拿铁 with 大份 gives 拿铁（大份）, and without one just
  // 拿铁.
  const spec = formatSpecText(line)
  return `${line.dish_name}${spec && `（${spec}）`}`
}

/** A dish as the staff and the cooks speak of it. */
export const dishText = (line: PrintedLine, quantity: number): string =>
  `${dishName(line)} x${quantity}`

/** What the staff are to know of dishes of these orders that were only held: nobody cooks them yet. */
export function describeHeldDishes(
  orders: OpenOrder[],
  lines: StoredLine[],
  /** Why 取单 may not show them. */
  hint: string,
): string[] {
  // A waiting line counts as held if it is marked so itself or if its order is not among the
  // placed ones. A line whose order is missing from orders therefore counts as well, so both lists
  // have to cover the same orders.
  const placed = orders.filter(isPlaced).map(({ order_no }) => order_no)
  const held = lines.filter(
    (line) => servingState(line) === 'waiting' && (line.is_held || !placed.includes(line.order_no)),
  )
  // An empty list means there is nothing to tell. Otherwise all dishes go into a single message.
  if (!held.length) return []
  const dishes = held.map((line) => dishText(line, line.quantity)).join('、')
  return [`尚未下单，后厨还没有做：${dishes}。请到 收银台 → 取单 → 下单${hint}`]
}

interface Guests {
  order_no: string
  table_number?: string | null
  customer_no?: string | null
}

/** Where the dishes are waited for, in the words of the staff. */
export function guestsText({ order_no, table_number, customer_no }: Guests): string {
  // The table comes before the customer number, and the order number is the last resort: table 5
  // with number A0001 gives 桌台 5.
  if (table_number) return `桌台 ${table_number}`
  return customer_no ? `取餐号 ${customer_no}` : `订单 ${order_no}`
}

/**
 * With onlyUnprinted, lines already marked as printed are left out, and a note says so when
 * nothing remains. Returned dishes are left out in either case. A template lacking header, body or
 * footer throws.
 */
export function generateKitchenHtml(
  order: PrintedOrder,
  lines: PrintedLine[],
  template: PrintTemplate,
  customerNoLabel = defaultCaption,
  onlyUnprinted = false,
): string {
  const { data, header, body, footer, fontSize } = ticketSections(template)
  const listed = body.showItems ? kitchenLines(lines, onlyUnprinted) : []
  const large = (content: Markup) =>
    html`<div style="font-weight:bold;${px(fontSize + 4)}">${content}</div>`
  const item = (line: PrintedLine, index: number) => {
    // An added dish keeps its green mark even when it comes first. The yellow one goes to the
    // first line of the filtered list, so none appears if that line was added.
    const style = line.is_added
      ? 'background:#e8f5e9;border-left:3px solid #2e7d32'
      : body.highlightNew && index === 0
        ? 'background:#fff9c4;font-weight:bold'
        : ''
    const spec = formatSpecText(line)
    return html`<div class="dish" style="margin:8px 0;padding:4px;${style}">
      <div class="row line">
        <span
          ><b>${line.dish_name}</b
          >${nameTags(line, px(fontSize - 2))}${!!line.is_added && html` <span style="color:#fff;background:#2e7d32;padding:0 4px;${px(fontSize - 2)}">加菜</span>`}</span
        >
        ${!!body.showQuantity && html`<span style="width:60px;text-align:right;${px(fontSize + 2)}">x${line.quantity}</span>`}
      </div>
      ${spec && html`<div>${spec}</div>`}
      ${!!body.showRemark && line.remark && html`<div>备注：${line.remark}</div>`}
    </div>`
  }

  const title = html`<div class="center">
      ${!!header.showTitle && html`<h1 style="${px(fontSize + 6)}">${String(header.title || '厨房单')}</h1>`}
    </div>
    ${ruler} ${!!header.showOrderNo && row('订单号：', order.order_no)}`
  // The customer number shows unless the template says false, so templates without this switch,
  // such as the built-in one, print it. The table number needs its switch set. Both stand in the
  // head that is repeated, so a separated page still says whose it is.
  const guests = html`${header.showCustomerNo !== false && order.customer_no && large(row(`${customerNoLabel}：`, order.customer_no))}
  ${!!header.showTableNo && order.table_no && large(row('桌台：', order.table_no))}`
  // The order's own time and the time of printing are both given, since a ticket can be printed
  // again later. The remark on the whole order does not depend on body.showRemark, which governs
  // only the remarks of single dishes.
  const content = html`${!!header.showTime && row('下单时间：', orderTime(order, 'HH:mm:ss'))}
  ${listed.length > 0 && html`${ruler}${listed.map(item)}`}
  ${!!order.remark && large(html`备注：${order.remark}`)}
  ${
    onlyUnprinted &&
    listed.length === 0 &&
    html`${ruler}
      <p class="center" style="color:#666">暂无新菜品</p>`
  }
  ${ruler} ${!!footer.showPrintTime && row('打印时间：', formatDate(new Date(), 'HH:mm:ss'))}`
  return ticketPage({ data, fontSize, lineHeight: 1.8, title, guests, content })
}

/**
 * All of it is finished text; timeText is printed as given, without formatting.
 */
export interface KitchenNotice {
  title: string
  lines: string[]
  timeText: string
}

/**
 * Size and font are fixed here, as there is no template to ask. The width of 300px equals the
 * default of ticketPage, and max-width lets it shrink on narrower paper.
 */
export const noticeHtml = ({ title, lines, timeText }: KitchenNotice): string =>
  html`<!doctype html>
    <html>
      <head>
        <meta charset="utf-8" />
        <style>
          @page {
            margin: 0;
          }
          * {
            box-sizing: border-box;
          }
          body {
            margin: 0;
            padding: 20px;
            width: 300px;
            max-width: 100%;
            color: #000;
            font: bold 16px/1.8 ${{ markup: defaultFont }};
          }
          h1 {
            margin: 0;
            font-size: 22px;
            text-align: center;
          }
          hr {
            border: 0;
            border-top: 1px dashed #000;
          }
          .line {
            margin: 4px 0;
          }
          .time {
            text-align: center;
            font-size: 13px;
            font-weight: normal;
          }
        </style>
      </head>
      <body>
        <h1>${title}</h1>
        <hr />
        ${lines.map((line) => html`<div class="line">${line}</div>`)}
        <hr />
        <div class="time">${timeText}</div>
      </body>
    </html>`.markup
