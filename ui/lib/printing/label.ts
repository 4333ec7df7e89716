import { formatAmount } from '@/common/money'
import { formatDate } from '@/ui/lib/format'
import { html, type Markup } from '@/ui/lib/html'
import {
  bold,
  defaultCaption,
  fontFamily,
  formatSpecText,
  nameTags,
  number,
  parseTemplate,
  type PrintedLine,
  type PrintedOrder,
  type PrintTemplate,
  type TemplateData,
} from './documents'

interface LabelSize {
  width: number
  height: number
}

/** The paper of a label in millimetres; a vertical label is the same paper, turned. */
export function labelSize(data: TemplateData): LabelSize {
  // Without sizes the label is 70 by 40 mm. A vertical label swaps them, so the page becomes 40
  // wide and 70 high.
  const width = number(data.labelWidth, 70)
  const height = number(data.labelHeight, 40)
  return data.orientation === 'vertical' ? { width: height, height: width } : { width, height }
}

/** A border that ends within a pixel is cut off with the paper. */
const wholePixels = (millimetres: number) => Math.floor((millimetres * 96) / 25.4)

/**
 * Makes the label for a single line, whatever its quantity. The body is rounded down to whole
 * pixels: 70 by 40 mm is about 264.6 by 151.2, which gives 264 by 151.
 */
export function generateLabelHtml(
  order: PrintedOrder,
  line: PrintedLine,
  template: PrintTemplate,
  customerNoLabel = defaultCaption,
): string {
  const data = parseTemplate(template)
  const { content } = data
  // An empty content section passes and gives a label without texts; only an absent one throws.
  if (!content) throw new Error('标签模板缺少 content')
  const { width, height } = labelSize(data)
  const lineSpacing = number(data.lineSpacing, 2)
  // The ?? applies only to null or undefined, so a template without the switch has a border and
  // one with false has none.
  const border = (data.showBorder ?? true) ? `${number(data.borderWidth, 1)}px solid #000` : 'none'
  // Only these two words pass into the style sheet; whatever else the template says becomes left.
  const align = ['center', 'right'].includes(String(data.textAlign))
    ? String(data.textAlign)
    : 'left'
  /** For the lines that have no switch of their own. */
  const allBold = data.fontBold ?? true
  // A size of 0 or less writes no font-size, so the line inherits the page's. The fallback is 0,
  // except for the customer number, which gets 12pt.
  const style = (size: unknown, isBold: unknown, fallback = 0): Markup => {
    const points = number(size, fallback)
    return { markup: `${points > 0 ? `font-size:${points}pt;` : ''}font-weight:${bold(isBold)}` }
  }
  const spec = formatSpecText(line)
  // Tags are two points smaller than the dish name, so 12 gives 10. The lower bound of 1 keeps
  // very small names from leading to a size of zero or less.
  const tags = { markup: `font-size:${Math.max(1, number(content.dishNameSize, 12) - 2)}pt` }

  // Each text is a flex item whose basis is the line spacing plus 2mm, the last without the 2mm.
  // Items may shrink but not grow, while the text's own line height stays at 1.2 or below: a
  // spacing of 2 moves lines apart without stretching a wrapped one. A missing price and a price
  // of 0 print no line, and the date is the time of printing, not of the order.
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
        ${!!content.showCategory && line.category_name && html`<div style="${style(content.categorySize, allBold)}">${line.category_name}</div>`}
        ${!!content.showSpec && spec && html`<div style="${style(content.specSize, allBold)}">${spec}</div>`}
        ${!!content.showDate && html`<div style="${style(content.dateSize, allBold)}">${formatDate(new Date(), 'MM-DD HH:mm')}</div>`}
      </body>
    </html>`.markup
}
