import { formatAmount, yuanText } from '@/common/money'
import { html, type Markup } from '@/ui/lib/html'
import { payMethodLabel } from '@/ui/lib/payMethods'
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

export interface PrintedFee {
  fee_name: string
  amount: number
}

export interface PromotionBreakdown {
  timeDiscountAmount?: number
  secondHalfAmount?: number
  memberDayAmount?: number
  memberDayName?: string
  fullReduceAmount?: number
  fullReduceName?: string
  couponAmount?: number
  couponName?: string
  fullGiftName?: string
}

function promotionRows(promotions: PromotionBreakdown): Markup[] {
  const rows: [string, number | undefined, string][] = [
    ['限时折扣', promotions.timeDiscountAmount, '#e65100'],
    ['第二份半价', promotions.secondHalfAmount, '#e65100'],
    [promotions.memberDayName || '会员日优惠', promotions.memberDayAmount, '#e65100'],
    [promotions.fullReduceName || '满减优惠', promotions.fullReduceAmount, '#c62828'],
    [promotions.couponName || '优惠券', promotions.couponAmount, '#c62828'],
  ]
  return rows
    .filter(([, amount]) => Number(amount) > 0)
    .map(
      ([label, amount, color]) =>
        html`<div style="color:${color}">${row(`${label}：`, `-${yuanText(amount)}`)}</div>`,
    )
}

function receiptTotals(
  order: PrintedOrder,
  showDiscount: unknown,
  fees: PrintedFee[],
  promotions: PromotionBreakdown | null,
  fontSize: number,
): Markup {
  const original = Number(order.original_amount ?? 0)
  const rate = Number(order.discount_rate ?? 0)
  const withSubtotal =
    formatAmount(original) !== formatAmount(order.final_amount) || fees.length > 0 || promotions
  return html`${withSubtotal && row('小计：', yuanText(original))}
    ${promotions && promotionRows(promotions)}
    ${promotions?.fullGiftName && html`<div style="color:#2e7d32">${row('满赠活动：', promotions.fullGiftName)}</div>`}
    ${!!showDiscount && rate > 0 && rate < 10 && html`<div style="color:#e65100">${row(`整单${rate}折：`, `-¥${formatAmount((original * (10 - rate)) / 10)}`)}</div>`}
    ${fees.map((fee) => row(`${fee.fee_name}：`, `+${yuanText(fee.amount)}`))}
    <div style="font-weight:bold;${px(fontSize + 2)}">
      ${row('合计：', yuanText(order.final_amount))}
    </div>`
}

export function receiptHtml(
  order: PrintedOrder,
  lines: PrintedLine[],
  template: PrintTemplate,
  storeName = '我的餐厅',
  customerNoLabel = defaultCaption,
  fees: PrintedFee[] = [],
  promotions: PromotionBreakdown | null = null,
): string {
  const { data, header, body, footer, fontSize } = ticketSections(template)
  const rate = Number(order.discount_rate ?? 0)
  const member = `${order.member_name}${rate > 0 && rate < 10 ? ` (${rate}折)` : ''}`
  const item = (line: PrintedLine) => {
    const spec = formatSpecText(line)
    return html`<div class="row line">
        <span>${line.dish_name}${nameTags(line, px(fontSize - 2))}</span>
        <span style="width:40px;text-align:center">x${line.quantity}</span>
        <span style="width:80px;text-align:right">${yuanText(line.subtotal)}</span>
      </div>
      ${spec && html`<div style="padding-left:10px;${px(fontSize - 1)}">${spec}</div>`}
      ${!!body.showItemRemark && line.remark && html`<div style="padding-left:10px;${px(fontSize - 1)}">备注：${line.remark}</div>`}`
  }

  const content = html`${
    !!(header.showStoreName || header.showWelcome) &&
    html`<div class="center">
      ${!!header.showStoreName && html`<h1 style="${px(fontSize + 4)}">${storeName}</h1>`}
      ${!!header.showWelcome && !!header.welcomeText && html`<p>${String(header.welcomeText)}</p>`}
    </div>`
  }
  ${ruler} ${!!body.showOrderNo && row('订单号：', order.order_no)}
  ${body.showCustomerNo !== false && order.customer_no && html`<div style="font-weight:bold;${px(fontSize + 2)}">${row(`${customerNoLabel}：`, order.customer_no)}</div>`}
  ${!!body.showTableNo && order.table_no && row('桌台：', order.table_no)}
  ${!!body.showTime && row('时间：', orderTime(order, 'YYYY-MM-DD HH:mm:ss'))}
  ${!!body.showMember && order.member_name && row('会员：', member)}
  ${!!body.showItems && lines.length > 0 && html`${ruler}${lines.map(item)}`} ${ruler}
  ${!!footer.showTotal && receiptTotals(order, footer.showDiscount, fees, promotions, fontSize)}
  ${!!footer.showPayMethod && row('支付：', payMethodLabel(order.pay_method || order.payment_method))}
  ${
    !!footer.showThanks &&
    !!footer.thanksText &&
    html`${ruler}
      <p class="center">${String(footer.thanksText)}</p>`
  }`
  return ticketPage({ data, fontSize, lineHeight: 1.6, content })
}
