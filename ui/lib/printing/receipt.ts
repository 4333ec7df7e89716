/*
 * Builds the HTML of a receipt from an order, its lines and a template. composeBill first works
 * out the lines, the totals and the payment text; the markup then selects and formats them, with
 * the switches in the template's header, body and footer deciding which parts appear. The result
 * is made in three pieces, title, guests and content, which ticketPage puts into one page.
 */
import { yuanText } from '@/common/money'
import { html, type Markup } from '@/ui/lib/html'
import { composeBill, type TotalRow } from '@/ui/lib/pricing/bill'
import {
  defaultCaption,
  formatSpecText,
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

/** Dishes that are paid as they are need no second total. */
function totalRows(totals: TotalRow[], fontSize: number): Markup {
  const rows = totals.map(
    ({ label, text }) =>
      html`<div class="row total"><span>${label}：</span><span>${text}</span></div>`,
  )
  // With one or two rows just the last is shown, in bold. With three, the first two are printed
  // plain above it.
  return html`${rows.length > 2 && rows.slice(0, -1)}
    <div style="font-weight:bold;${px(fontSize + 2)}">${rows.slice(-1)}</div>`
}

export function generateReceiptHtml(
  order: PrintedOrder,
  lines: PrintedLine[],
  template: PrintTemplate,
  storeName = '我的餐厅',
  customerNoLabel = defaultCaption,
): string {
  const { data, header, body, footer, fontSize } = ticketSections(template)
  const bill = composeBill(order, lines, !!footer.showDiscount)
  // 0 stands for no rate to show. A rate of 8.8 adds (8.8折) after the member's name; 10, 0 and a
  // value that is no number add nothing.
  const rate = bill.isDiscounted ? Number(order.discount_rate) : 0
  const member = `${order.member_name}${rate > 0 && rate < 10 ? ` (${rate}折)` : ''}`
  const item = (line: PrintedLine) => {
    const spec = formatSpecText(line)
    return html`<div class="dish">
      <div class="row line">
        <span>${line.dish_name}${nameTags(line, px(fontSize - 2))}</span>
        <span style="width:40px;text-align:center">x${line.quantity}</span>
        <span style="width:80px;text-align:right">${yuanText(line.subtotal)}</span>
      </div>
      ${spec && html`<div style="padding-left:10px;${px(fontSize - 1)}">${spec}</div>`}
      ${!!body.showItemRemark && line.remark && html`<div style="padding-left:10px;${px(fontSize - 1)}">备注：${line.remark}</div>`}
    </div>`
  }

  const title = html`${
    !!(header.showStoreName || header.showWelcome) &&
    html`<div class="center">
      ${!!header.showStoreName && html`<h1 style="${px(fontSize + 4)}">${storeName}</h1>`}
      ${!!header.showWelcome && !!header.welcomeText && html`<p>${String(header.welcomeText)}</p>`}
    </div>`
  }
  ${ruler} ${!!body.showOrderNo && row('订单号：', order.order_no)}`
  // The receipt's editor fields have no showCustomerNo, so an absent value counts as on and only
  // false hides the number. The switch for the table must be set to show it.
  const guests = html`${body.showCustomerNo !== false && order.customer_no && html`<div style="font-weight:bold;${px(fontSize + 2)}">${row(`${customerNoLabel}：`, order.customer_no)}</div>`}
  ${!!body.showTableNo && order.table_no && row('桌台：', order.table_no)}`
  // The dishes printed are bill.lines, as composeBill returned them, not the lines passed in.
  const content = html`${!!body.showTime && row('时间：', orderTime(order, 'YYYY-MM-DD HH:mm:ss'))}
  ${!!body.showMember && order.member_name && row('会员：', member)}
  ${!!body.showItems && bill.lines.length > 0 && html`${ruler}${bill.lines.map(item)}`} ${ruler}
  ${!!footer.showTotal && totalRows(bill.totals, fontSize)}
  ${!!footer.showPayMethod && bill.payMethod && row('支付：', bill.payMethod)}
  ${
    !!footer.showThanks &&
    !!footer.thanksText &&
    html`${ruler}
      <p class="center">${String(footer.thanksText)}</p>`
  }`
  return ticketPage({ data, fontSize, lineHeight: 1.6, title, guests, content })
}
