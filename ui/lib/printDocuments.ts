/*
 * Turns an order, its lines and a print template into a complete HTML page for a receipt, a
 * kitchen ticket or a dish label, and a short message into a kitchen notice. Receipt and kitchen
 * ticket share one path: the template is parsed and its sections checked, the content is built
 * from small fragments, and a common page shell adds the styles. Label and notice bring their own
 * page, a label because its paper has a fixed size. Template values decide what is shown and how
 * large, while amounts and texts come from the order and its lines.
 */
import type { Id } from '../../common/id'
import { formatAmount } from '../../common/money'
import { formatDate } from './format'
import { html, type Markup } from './html'
import { payMethodLabel } from './payMethods'

export interface PrintTemplate {
  id?: Id
  name?: string
  type: 'receipt' | 'kitchen' | 'label'
  /**
   * Either the layout itself or its JSON text; parseTemplate takes both.
   */
  template_data: string | TemplateData
  is_default?: number
}

/**
 * The values come from templates and are not typed, so they are coerced with number, String or a
 * truth test where they are used.
 */
type Section = Record<string, unknown>

/**
 * Receipts and kitchen tickets need header, body and footer, labels need content. That is why all
 * four are optional here and checked when a page is built.
 */
export interface TemplateData extends Section {
  header?: Section
  body?: Section
  footer?: Section
  content?: Section
}

export interface PrintedOrder {
  id?: Id | null
  order_no: string
  customer_no?: string | null
  table_no?: string | null
  order_time?: string | null
  created_at?: string | Date | null
  member_name?: string | null
  /** In tenths: 10 is none, 8.8 is 12 % off. */
  discount_rate?: number | null
  original_amount?: number | null
  final_amount?: number | null
  /**
   * Looked at first; payment_method counts only when this is empty.
   */
  pay_method?: string | null
  payment_method?: string | null
}

export interface PrintedLine {
  id?: Id
  dish_name?: string | null
  quantity: number
  price?: number | null
  subtotal?: number | null
  combo_name?: string | null
  category_name?: string | null
  is_gift?: number | boolean | null
  is_added?: number | boolean | null
  /**
   * Any value but 0 or null keeps the line off a ticket that asks for unprinted dishes only.
   */
  kitchen_printed?: number | null
  /**
   * A line with status 2 is left off kitchen tickets, just as a returned one is.
   */
  status?: number | null
  is_returned?: number | null
  remark?: string | null
  spec_name?: string | null
  /**
   * JSON text, an array of choices or an object of them. It is read only when spec_name is empty.
   */
  spec_selections?: unknown
}

export interface PrintedFee {
  fee_name: string
  amount: number
}

/**
 * Reductions are given as positive amounts and get their minus sign in print. A missing or zero
 * amount leaves its row out. The gift promotion has a name only, as it takes nothing off the
 * total.
 */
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

const defaultCaption = '顾客编号'
const defaultFont = "SimHei, '黑体', sans-serif"

/**
 * Malformed JSON throws here, before any page is built. A layout that is already an object is
 * handed on uncopied, so the page builders must not change it.
 */
export function parseTemplate({ template_data: data }: PrintTemplate): TemplateData {
  return typeof data === 'string' ? JSON.parse(data) : data
}

/**
 * Text counts as a number too: "18" gives 18, "abc" gives the fallback. Null and the empty string
 * are tested apart, because Number makes 0 of both. A real 0 is kept and does not fall back.
 */
const number = (value: unknown, fallback: number): number =>
  value == null || value === '' || !Number.isFinite(Number(value)) ? fallback : Number(value)

/** A font list is the one template text that stands in a style sheet. */
const fontFamily = (data: TemplateData): Markup => {
  // Semicolons, colons and braces are dropped, so the text cannot end its declaration and begin
  // another: "Arial; color:red" becomes "Arial colorred". If only blanks remain, the default list
  // is used.
  const family = String(data.fontFamily || 'default').replace(/[^\p{L}\p{N} ,'_-]/gu, '')
  return { markup: family === 'default' || !family.trim() ? defaultFont : family }
}

const px = (size: number): Markup => ({ markup: `font-size:${size}px` })

const bold = (on: unknown): string => (on ? 'bold' : 'normal')

/**
 * The signs may be wider than narrow paper; the ruler style in ticketPage then cuts them off
 * instead of wrapping them.
 */
const ruler = html`<div class="ruler">${'='.repeat(32)}</div>`

/**
 * The layout rests on the row styles in ticketPage: the label keeps its width and a long value
 * wraps beside it.
 */
const row = (label: string, value: Markup | string): Markup =>
  html`<div class="row"><span>${label}</span><span>${value}</span></div>`

const orderTime = (order: PrintedOrder, pattern: string): string =>
  formatDate(order.order_time || order.created_at, pattern)

/**
 * The caller passes the smaller size as a finished rule, in px for tickets and in pt for labels.
 * The gift flag may be 0 or 1, so it is made a boolean before the tag sees it.
 */
const nameTags = (line: PrintedLine, smaller: Markup): Markup =>
  html`${line.combo_name && html`<span style="color:#1565c0;${smaller}"> [${line.combo_name}]</span>`}${!!line.is_gift && html`<span style="color:#2e7d32;${smaller}"> [赠]</span>`}`

interface Ticket {
  data: TemplateData
  fontSize: number
  lineHeight: number
  content: Markup
}

/**
 * Size and line height come from the caller; width, weight and font list are read from the
 * template. The width is capped at that of the paper, so a template that is too wide narrows
 * instead of running off the edge.
 */
function ticketPage({ data, fontSize, lineHeight, content }: Ticket): string {
  return html`<!doctype html>
    <html>
      <head>
        <meta charset="utf-8" />
        <style>
          @page {
            margin: 0;
          }
          * {
            box-sizing: border-box;
            color-adjust: exact;
            print-color-adjust: exact;
          }
          body {
            margin: 0;
            padding: 20px;
            box-decoration-break: clone;
            width: ${number(data.width, 300)}px;
            max-width: 100%;
            color: #000;
            font: ${bold(data.fontBold ?? true)} ${fontSize}px/${lineHeight} ${fontFamily(data)};
          }
          h1,
          p {
            margin: 0;
          }
          .center {
            text-align: center;
          }
          .ruler {
            overflow: hidden;
            text-align: center;
            white-space: nowrap;
          }
          .row {
            display: flex;
            justify-content: space-between;
            gap: 8px;
          }
          .row > span {
            overflow-wrap: anywhere;
          }
          .row > span:first-child {
            flex: none;
          }
          .line > span:first-child {
            flex: 1 1 5em;
          }
          /* On narrow paper, the room around the numbers goes before that of the name. */
          .line > span:not(:first-child) {
            flex-shrink: 9999;
            min-width: max-content;
          }
        </style>
      </head>
      <body>
        ${content}
      </body>
    </html>`.markup
}

/**
 * An absent section throws, so a label template cannot come out as a blank ticket. An empty
 * section passes, and its switches then count as not set.
 */
function ticketSections(template: PrintTemplate) {
  const data = parseTemplate(template)
  const { header, body, footer } = data
  if (!header || !body || !footer) throw new Error('打印模板缺少 header、body 或 footer')
  return { data, header, body, footer, fontSize: number(data.fontSize, 16) }
}

function promotionRows(promotions: PromotionBreakdown): Markup[] {
  const rows: [string, number | undefined, string][] = [
    ['限时折扣', promotions.timeDiscountAmount, '#e65100'],
    ['第二份半价', promotions.secondHalfAmount, '#e65100'],
    [promotions.memberDayName || '会员日优惠', promotions.memberDayAmount, '#e65100'],
    [promotions.fullReduceName || '满减优惠', promotions.fullReduceAmount, '#c62828'],
    [promotions.couponName || '优惠券', promotions.couponAmount, '#c62828'],
  ]
  // A missing amount becomes NaN, which is not above 0, so it drops out together with zero.
  return rows
    .filter(([, amount]) => Number(amount) > 0)
    .map(
      ([label, amount, color]) =>
        html`<div style="color:${color}">${row(`${label}：`, `-¥${formatAmount(amount)}`)}</div>`,
    )
}

/**
 * The rows only explain the total: the last one prints the order's stored final amount and is not
 * computed from those above it.
 */
function receiptTotals(
  order: PrintedOrder,
  showDiscount: unknown,
  fees: PrintedFee[],
  promotions: PromotionBreakdown | null,
  fontSize: number,
): Markup {
  const original = Number(order.original_amount ?? 0)
  // The rate is in tenths, so 8.8 on 100 yuan prints 100 × 1.2 / 10 = 12 off. A missing rate
  // becomes 0, and 0 as well as 10 leaves the discount row out.
  const rate = Number(order.discount_rate ?? 0)
  // A subtotal equal to the total is left out unless fees or promotions stand between them. The
  // formatted texts are compared, so a difference too small to print does not count.
  const withSubtotal =
    formatAmount(original) !== formatAmount(order.final_amount) || fees.length > 0 || promotions
  return html`${withSubtotal && row('小计：', `¥${formatAmount(original)}`)}
    ${promotions && promotionRows(promotions)}
    ${promotions?.fullGiftName && html`<div style="color:#2e7d32">${row('满赠活动：', promotions.fullGiftName)}</div>`}
    ${!!showDiscount && rate > 0 && rate < 10 && html`<div style="color:#e65100">${row(`整单${rate}折：`, `-¥${formatAmount((original * (10 - rate)) / 10)}`)}</div>`}
    ${fees.map((fee) => row(`${fee.fee_name}：`, `+¥${formatAmount(fee.amount)}`))}
    <div style="font-weight:bold;${px(fontSize + 2)}">
      ${row('合计：', `¥${formatAmount(order.final_amount)}`)}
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
  // Built even for an order without a member; the row that prints it tests the name first. A rate
  // of 8.8 gives the name followed by (8.8折).
  const member = `${order.member_name}${rate > 0 && rate < 10 ? ` (${rate}折)` : ''}`
  const item = (line: PrintedLine) => {
    // On a receipt the specification is printed whenever there is one; only the remark has a
    // switch in the template.
    const spec = formatSpecText(line)
    return html`<div class="row line">
        <span>${line.dish_name}${nameTags(line, px(fontSize - 2))}</span>
        <span style="width:40px;text-align:center">x${line.quantity}</span>
        <span style="width:80px;text-align:right">¥${formatAmount(line.subtotal)}</span>
      </div>
      ${spec && html`<div style="padding-left:10px;${px(fontSize - 1)}">${spec}</div>`}
      ${!!body.showItemRemark && line.remark && html`<div style="padding-left:10px;${px(fontSize - 1)}">备注：${line.remark}</div>`}`
  }

  // The customer number is printed unless its switch is exactly false, so templates that do not
  // mention it still show it. The other switches have to be set. Fees and promotions belong to the
  // totals and vanish with showTotal.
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

/** The lines that a kitchen ticket carries: nobody cooks a returned dish. */
export const kitchenLines = <Line extends PrintedLine>(lines: Line[], onlyUnprinted: boolean) =>
  lines.filter(
    (line) =>
      !line.is_returned && Number(line.status) !== 2 && !(onlyUnprinted && line.kitchen_printed),
  )

/**
 * The printed mark of a line is only read here. Setting it after a print is up to the caller, or
 * the next ticket of unprinted dishes repeats the line.
 */
export function generateKitchenHtml(
  order: PrintedOrder,
  lines: PrintedLine[],
  template: PrintTemplate,
  customerNoLabel = defaultCaption,
  onlyUnprinted = false,
): string {
  const { data, header, body, footer, fontSize } = ticketSections(template)
  // Filtered before drawing, so that index 0 below is the first dish on this ticket and not the
  // first of the order.
  const listed = body.showItems ? kitchenLines(lines, onlyUnprinted) : []
  const large = (content: Markup) =>
    html`<div style="font-weight:bold;${px(fontSize + 4)}">${content}</div>`
  const item = (line: PrintedLine, index: number) => {
    // An added dish is green wherever it stands, and this wins over the yellow that highlightNew
    // gives to the first listed dish.
    const style = line.is_added
      ? 'background:#e8f5e9;border-left:3px solid #2e7d32'
      : body.highlightNew && index === 0
        ? 'background:#fff9c4;font-weight:bold'
        : ''
    const spec = formatSpecText(line)
    return html`<div style="margin:8px 0;padding:4px;${style}">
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

  // An empty list is put into words only when unprinted dishes were asked for; otherwise the dish
  // block is simply missing. The order time comes from the order, the print time from the clock
  // while the page is built.
  const content = html`<div class="center">
      ${!!header.showTitle && html`<h1 style="${px(fontSize + 6)}">${String(header.title || '厨房单')}</h1>`}
    </div>
    ${ruler} ${!!header.showOrderNo && row('订单号：', order.order_no)}
    ${header.showCustomerNo !== false && order.customer_no && large(row(`${customerNoLabel}：`, order.customer_no))}
    ${!!header.showTableNo && order.table_no && large(row('桌台：', order.table_no))}
    ${!!header.showTime && row('下单时间：', orderTime(order, 'HH:mm:ss'))}
    ${listed.length > 0 && html`${ruler}${listed.map(item)}`}
    ${
      onlyUnprinted &&
      listed.length === 0 &&
      html`${ruler}
        <p class="center" style="color:#666">暂无新菜品</p>`
    }
    ${ruler} ${!!footer.showPrintTime && row('打印时间：', formatDate(new Date(), 'HH:mm:ss'))}`
  return ticketPage({ data, fontSize, lineHeight: 1.8, content })
}

export interface LabelSize {
  width: number
  height: number
}

/** The paper of a label in millimetres; a vertical label is the same paper, turned. */
export function labelSize(data: TemplateData): LabelSize {
  const width = number(data.labelWidth, 70)
  const height = number(data.labelHeight, 40)
  // The default paper of 70 by 40 becomes 40 wide and 70 high when vertical. Any other orientation
  // keeps the sides as stored.
  return data.orientation === 'vertical' ? { width: height, height: width } : { width, height }
}

/** A border that ends within a pixel is cut off with the paper. */
const wholePixels = (millimetres: number) => Math.floor((millimetres * 96) / 25.4)

/**
 * Makes one page for one line and does not look at its quantity, so several copies are up to the
 * caller. The page is sized in millimetres but the body in whole pixels: 70 mm is 264.57 px and
 * becomes 264.
 */
export function generateLabelHtml(
  order: PrintedOrder,
  line: PrintedLine,
  template: PrintTemplate,
  customerNoLabel = defaultCaption,
): string {
  const data = parseTemplate(template)
  const { content } = data
  if (!content) throw new Error('标签模板缺少 content')
  const { width, height } = labelSize(data)
  // Used twice: as line height it is capped at 1.2, while the full value sets the room that each
  // row asks for. With 2, text wraps at 1.2 but a row starts from 2em, which may shrink when the
  // label is full.
  const lineSpacing = number(data.lineSpacing, 2)
  // Only a missing setting falls back to a border; a stored false switches it off.
  const border = (data.showBorder ?? true) ? `${number(data.borderWidth, 1)}px solid #000` : 'none'
  // Only the listed words reach the style sheet; anything else, also a missing value, aligns left.
  const align = ['center', 'right'].includes(String(data.textAlign))
    ? String(data.textAlign)
    : 'left'
  // Without a size above 0 no font size is written and the row inherits that of the page. The
  // weight is written in every case, so it overrides the body's. Size 12 in bold gives
  // font-size:12pt;font-weight:bold.
  const style = (size: unknown, isBold: unknown = false, fallback = 0): Markup => {
    const points = number(size, fallback)
    return { markup: `${points > 0 ? `font-size:${points}pt;` : ''}font-weight:${bold(isBold)}` }
  }
  const spec = formatSpecText(line)
  // Tags stand two points below the dish name, which counts as 12 when it has no size. The lower
  // bound matters for tiny names: 2 would give 0 and is raised to 1.
  const tags = { markup: `font-size:${Math.max(1, number(content.dishNameSize, 12) - 2)}pt` }

  // Unlike on tickets, the customer number has to be switched on here. A price that is missing or
  // 0 leaves its row out, even when prices are shown.
  return html`<!doctype html>
    <html>
      <head>
        <meta charset="utf-8" />
        <style>
          @page {
            size: ${width}mm ${height}mm;
            margin: 0;
          }
          * {
            box-sizing: border-box;
            print-color-adjust: exact;
          }
          body {
            margin: 0;
            display: flex;
            flex-direction: column;
            width: ${wholePixels(width)}px;
            height: ${wholePixels(height)}px;
            padding: ${number(data.padding, 3)}mm;
            border: ${border};
            overflow: hidden;
            text-align: ${align};
            color: #000;
            /* Without it, a line that meets the paper's end is not printed at all. */
            contain: size;
            break-after: page;
            font-family: ${fontFamily(data)};
            font-weight: ${bold(data.fontBold ?? true)};
            line-height: ${Math.min(lineSpacing, 1.2)};
          }
          /* The space between the lines gives way before a line is lost. */
          div {
            flex: 0 1 calc(${lineSpacing}em + 2mm);
            align-content: center;
          }
          div:last-child {
            flex-basis: ${lineSpacing}em;
          }
        </style>
      </head>
      <body>
        ${!!content.showDishName && html`<div style="${style(content.dishNameSize, content.dishNameBold)}">${line.dish_name}${nameTags(line, tags)}</div>`}
        ${!!content.showCustomerNo && order.customer_no && html`<div style="${style(content.customerNoSize, content.customerNoBold, 12)}">${customerNoLabel}: ${order.customer_no}</div>`}
        ${!!content.showPrice && Number(line.price) !== 0 && line.price != null && html`<div style="${style(content.priceSize, content.priceBold)}">${String(content.pricePrefix || '￥')}${formatAmount(line.price)}</div>`}
        ${!!content.showCategory && line.category_name && html`<div style="${style(content.categorySize)}">${line.category_name}</div>`}
        ${!!content.showSpec && spec && html`<div style="${style(content.specSize)}">${spec}</div>`}
        ${!!content.showDate && html`<div style="${style(content.dateSize)}">${formatDate(new Date(), 'MM-DD HH:mm')}</div>`}
      </body>
    </html>`.markup
}

/** The readable text of a line's chosen specification. */
export function formatSpecText(line: PrintedLine | null | undefined): string {
  if (!line) return ''
  if (line.spec_name) return line.spec_name
  let selections = line.spec_selections
  // An empty text is not parsed, since JSON.parse throws on it; it runs through to the empty
  // result at the end.
  if (typeof selections === 'string' && selections) {
    try {
      selections = JSON.parse(selections)
    } catch (error) {
      // A broken specification costs only its own text: the error is logged and the rest of the
      // ticket is still printed.
      console.error('解析规格选择失败:', error)
      return ''
    }
  }
  if (Array.isArray(selections)) {
    // Takes item_name, then name, then the entry itself, so plain texts work too: [{item_name:
    // "大份"}, {name: "少冰"}, "加蛋"] gives 大份/少冰/加蛋. An object with neither name stays an object and
    // is filtered out, as is null.
    return selections
      .map((selection) => selection?.item_name || selection?.name || selection)
      .filter((text) => typeof text !== 'object' && text)
      .join('/')
  }
  // The truth test comes first because typeof null is also "object", and the JSON text null parses
  // to just that.
  if (selections && typeof selections === 'object') {
    // Joins the texts in the order of their keys and skips numbers and nested objects.
    return Object.values(selections)
      .filter((value) => typeof value === 'string' && value)
      .join('/')
  }
  return ''
}

/**
 * Builds a new object at each call, so a caller may change its copy. Neither layout mentions
 * showCustomerNo, so the number is printed when the order has one; the receipt leaves member,
 * remarks and the discount row off.
 */
export const getBuiltInTemplateData = (type: 'receipt' | 'kitchen'): TemplateData =>
  type === 'kitchen'
    ? {
        header: {
          showTitle: true,
          title: '厨房单',
          showOrderNo: true,
          showTableNo: true,
          showTime: true,
        },
        body: { showItems: true, showQuantity: true, showRemark: true, highlightNew: false },
        footer: { showPrintTime: true },
        fontSize: 14,
        width: 300,
        printCopies: 1,
      }
    : {
        header: { showStoreName: true, showWelcome: true, welcomeText: '欢迎光临' },
        body: { showOrderNo: true, showTableNo: true, showTime: true, showItems: true },
        footer: {
          showTotal: true,
          showPayMethod: true,
          showThanks: true,
          thanksText: '谢谢惠顾，欢迎再次光临！',
        },
        fontSize: 12,
        width: 300,
      }

/**
 * The time arrives as finished text and is printed unchanged.
 */
export interface KitchenNotice {
  title: string
  lines: string[]
  timeText: string
}

/**
 * A notice has no template, so width, size and font are fixed here. The font list is passed as
 * markup because its quotes belong to the style sheet.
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
