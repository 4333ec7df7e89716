/*
 * Holds what the printed documents share: the shapes of orders, lines and templates, small helpers
 * for values and markup, and the page around a ticket. A ticket generator first calls
 * ticketSections, which parses the template and insists on its three sections, then composes
 * title, guests and content, and hands them to ticketPage for the finished HTML. Labels have only
 * a content section, so they use parseTemplate directly and build their own page. Template values
 * are loosely typed, which is why number, bold and fontFamily bring them into a usable form before
 * they reach a style sheet.
 */
import type { Id } from '@/common/id'
import { formatDate } from '@/ui/lib/format'
import { html, type Markup } from '@/ui/lib/html'
import type { BilledLine, BilledOrder } from '@/ui/lib/pricing/bill'

export interface PrintTemplate {
  id?: Id
  name?: string
  type: 'receipt' | 'kitchen' | 'label'
  /**
   * Either JSON text or the object itself; parseTemplate accepts both.
   */
  template_data: string | TemplateData
  is_default?: number
}

type Section = Record<string, unknown>

export interface TemplateData extends Section {
  header?: Section
  body?: Section
  footer?: Section
  content?: Section
}

/** An order as paper shows it; its bill is composed from the same fields. */
export interface PrintedOrder extends BilledOrder {
  order_no: string
  customer_no?: string | null
  table_no?: string | null
  order_time?: string | null
  created_at?: string | Date | null
  member_name?: string | null
  /** For the kitchen, about all dishes. */
  remark?: string | null
}

export interface PrintedLine extends BilledLine {
  id?: Id
  dish_name?: string | null
  combo_name?: string | null
  category_name?: string | null
  is_added?: number | boolean | null
  kitchen_printed?: number | null
  status?: number | null
  is_returned?: number | null
  remark?: string | null
  spec_name?: string | null
  spec_selections?: unknown
}

/**
 * Either sign is enough. Number() lets a status that arrives as the string '2' count too.
 */
export const isReturned = (line: PrintedLine): boolean =>
  !!line.is_returned || Number(line.status) === 2

export const defaultCaption = '顾客编号'
export const defaultFont = "SimHei, '黑体', sans-serif"

/**
 * Text that is not valid JSON throws to the caller. An object is returned as it is, not copied, so
 * changing the result would change the template.
 */
export function parseTemplate({ template_data: data }: PrintTemplate): TemplateData {
  return typeof data === 'string' ? JSON.parse(data) : data
}

/**
 * Null, an empty string, NaN and infinities give the fallback, and '14' becomes 14. Zero and
 * negative numbers are kept, so number(0, 300) is 0.
 */
export const number = (value: unknown, fallback: number): number =>
  value == null || value === '' || !Number.isFinite(Number(value)) ? fallback : Number(value)

/** A font list is the one template text that stands in a style sheet. */
export const fontFamily = (data: TemplateData): Markup => {
  // Removes semicolons, braces, angle brackets and slashes among others, so the text can end
  // neither the rule nor the style element. 'default', or a text of which nothing but blanks is
  // left, gives defaultFont.
  const family = String(data.fontFamily || 'default').replace(/[^\p{L}\p{N} ,'_-]/gu, '')
  return { markup: family === 'default' || !family.trim() ? defaultFont : family }
}

export const px = (size: number): Markup => ({ markup: `font-size:${size}px` })

export const bold = (on: unknown): string => (on ? 'bold' : 'normal')

/**
 * The signs may be wider than the paper: the .ruler style keeps them on one line and cuts off the
 * rest.
 */
export const ruler = html`<div class="ruler">${'='.repeat(32)}</div>`

/**
 * The styles in ticketPage tell label and value apart by position, so the label has to remain the
 * first span.
 */
export const row = (label: string, value: Markup | string): Markup =>
  html`<div class="row"><span>${label}</span><span>${value}</span></div>`

/**
 * An empty order_time falls through to created_at as well, because of the || operator.
 */
export const orderTime = (order: PrintedOrder, pattern: string): string =>
  formatDate(order.order_time || order.created_at, pattern)

/**
 * The !! turns a gift flag of 0 into false, so the number itself is not handed to the markup.
 */
export const nameTags = (line: PrintedLine, smaller: Markup): Markup =>
  html`${line.combo_name && html`<span style="color:#1565c0;${smaller}"> [${line.combo_name}]</span>`}${!!line.is_gift && html`<span style="color:#2e7d32;${smaller}"> [赠]</span>`}`

interface Ticket {
  data: TemplateData
  fontSize: number
  lineHeight: number
  title: Markup
  /** Whose it is, with which each further page of a long ticket begins. */
  guests: Markup
  content: Markup
}

/**
 * The table is there for printing: browsers repeat a thead on each page, so guests heads every
 * page while the title, outside the table, appears once. The cloned box decoration gives each page
 * its own padding. A dish is not split where it fits on a page, and a ruler or total avoids
 * starting a new one. Without fontBold in the template the text is bold, and without a width the
 * page is 300px wide.
 */
export function ticketPage({ data, fontSize, lineHeight, title, guests, content }: Ticket): string {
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
          table {
            width: 100%;
            table-layout: fixed;
            border-collapse: collapse;
          }
          td {
            padding: 0;
          }
          .dish {
            break-inside: avoid;
          }
          .ruler,
          .total {
            break-before: avoid;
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
          .total > span:first-child {
            flex: 0 1 auto;
          }
          .total > span:last-child {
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
        ${title}
        <table>
          <thead>
            <tr>
              <td>${guests}</td>
            </tr>
          </thead>
          <tbody>
            <tr>
              <td>${content}</td>
            </tr>
          </tbody>
        </table>
      </body>
    </html>`.markup
}

/**
 * An empty object passes as a section; only an absent one throws. A template without a font size
 * gets 16.
 */
export function ticketSections(template: PrintTemplate) {
  const data = parseTemplate(template)
  const { header, body, footer } = data
  if (!header || !body || !footer) throw new Error('打印模板缺少 header、body 或 footer')
  return { data, header, body, footer, fontSize: number(data.fontSize, 16) }
}

/** The readable text of a line's chosen specification. */
export function formatSpecText(line: PrintedLine | null | undefined): string {
  if (!line) return ''
  // A stored name wins, and the selections are then not even parsed.
  if (line.spec_name) return line.spec_name
  let selections = line.spec_selections
  // An empty string is left out here because JSON.parse would throw on it; it ends at the last
  // return instead.
  if (typeof selections === 'string' && selections) {
    try {
      selections = JSON.parse(selections)
    } catch (error) {
      // Broken selections cost only the specification: the error is logged and the document still
      // prints.
      console.error('解析规格选择失败:', error)
      return ''
    }
  }
  // Arrays have to be handled first, since typeof calls them 'object' too. An entry with neither
  // item_name nor name stays an object and is filtered out: [{"name":"微辣"},"加蛋",{}] reads 微辣/加蛋.
  if (Array.isArray(selections)) {
    return selections
      .map((selection) => selection?.item_name || selection?.name || selection)
      .filter((text) => typeof text !== 'object' && text)
      .join('/')
  }
  if (selections && typeof selections === 'object') {
    // Only strings count as readable here, so lists of ids under a key are passed over.
    return Object.values(selections)
      .filter((value) => typeof value === 'string' && value)
      .join('/')
  }
  return ''
}

/**
 * Each call builds a new object, so a caller may change its copy without affecting later ones.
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
