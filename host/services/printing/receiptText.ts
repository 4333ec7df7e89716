import { formatAmount } from '@/common/money'
import { paperOf } from '@/common/papers'
import { formatSlashDateTime } from '@/common/time'
import { figureLines, noticeLine } from './columns'
import { withoutCommands } from './plainText'
import { totalsOf, type OrderData, type PrintNotice } from './printJob'

/** How a cloud printer service marks up a ticket; what it cannot mark stays plain text. */
interface Tags {
  lineBreak: string
  centredLarge: (text: string) => string
  centred: (text: string) => string
  bold: (text: string) => string
  right: (text: string) => string
  cut: string
}

const inside = (tag: string) => (text: string) => `<${tag}>${text}</${tag}>`
const plain = (text: string) => text

const commonTags: Tags = {
  lineBreak: '<BR>',
  centredLarge: inside('CB'),
  centred: inside('C'),
  bold: inside('B'),
  right: inside('RIGHT'),
  cut: '<CUT>',
}

export const VENDOR_TAGS = new Map<unknown, Tags>([
  ['feie', commonTags],
  ['xprinter', { ...commonTags, right: inside('R') }],
  [
    'yilianyun',
    {
      // <BR> is its barcode.
      lineBreak: '\n',
      centredLarge: inside('FH'),
      centred: plain,
      bold: inside('FB'),
      right: plain,
      cut: '',
    },
  ],
])

function tagsOf(vendor: unknown): Tags {
  const tags = VENDOR_TAGS.get(vendor)
  if (!tags) throw new Error(`不支持的云打印服务商: ${vendor}`)
  return tags
}

/** A name or remark that looks like a tag would cut the paper or open the cash drawer. */
const safe = (value: unknown): string =>
  withoutCommands(String(value ?? ''))
    .replaceAll('\n', ' ')
    .replace(/<(?=[a-z/])/gi, '＜')

const amount = (value: unknown): string => formatAmount(Number(value) || 0)

const ticket = (lines: string[], tags: Tags): string =>
  lines.join(tags.lineBreak) + tags.lineBreak + tags.cut

const dividerOf = (character: string, paperSize?: string | null): string =>
  character.repeat(Math.min(paperSize === '58mm' ? 24 : 32, paperOf(paperSize).columns))

export function buildReceiptText(
  order: Partial<OrderData>,
  vendor: unknown,
  paperSize?: string | null,
): string {
  const tags = tagsOf(vendor)
  const { columns } = paperOf(paperSize)
  const divider = dividerOf('-', paperSize)
  const atRight = (label: string, figures: string) =>
    figureLines(columns, label, ' '.repeat(columns) + figures)
  const items = (order.items ?? []).flatMap((item) => [
    ...atRight(safe(item.dish_name), `x${safe(item.quantity)} ¥${amount(item.subtotal)}`),
    ...(item.remark ? [`  备注: ${safe(item.remark)}`] : []),
  ])
  const totals = totalsOf(order, amount).flatMap(({ label, text }) =>
    figureLines(columns, `${safe(label)}:`, ` ${safe(text)}`).map(tags.right),
  )
  const due = tags.bold(totals.pop()!)
  return ticket(
    [
      tags.centredLarge(safe(order.storeName || 'Lumeno餐饮管理系统')),
      divider,
      `订单号: ${safe(order.orderNo || '-')}`,
      // A job of the old form has the number only for the kitchen.
      ...(order.totals && order.customerNo
        ? [tags.bold(`${safe(order.customerNoLabel || '顾客编号')}: ${safe(order.customerNo)}`)]
        : []),
      `桌台号: ${safe(order.tableName || '-')}`,
      `时间: ${safe(order.orderTime || '-')}`,
      `收银员: ${safe(order.cashier || '系统')}`,
      divider,
      '菜品明细:',
      ...items,
      divider,
      ...totals,
      due,
      divider,
      ...(order.paymentMethod ? [`支付方式: ${safe(order.paymentMethod)}`] : []),
      '',
      tags.centred('谢谢惠顾，欢迎再次光临！'),
      '',
      '',
    ],
    tags,
  )
}

export function buildKitchenText(
  order: Partial<OrderData>,
  vendor: unknown,
  paperSize?: string | null,
): string {
  const tags = tagsOf(vendor)
  const { columns } = paperOf(paperSize)
  const divider = dividerOf('=', paperSize)
  const items = (order.items ?? []).flatMap((item, index) => [
    ...(item.is_added ? [tags.bold('【加菜】')] : []),
    // Large type is twice as wide.
    ...figureLines(
      Math.floor(columns / 2),
      `${index + 1}. ${safe(item.dish_name)}`,
      ` x${safe(item.quantity)}`,
    ).map(tags.centredLarge),
    ...(item.remark ? [`   备注: ${safe(item.remark)}`] : []),
    '',
  ])
  return ticket(
    [
      tags.centredLarge('厨房单'),
      divider,
      `订单号: ${safe(order.orderNo || '-')}`,
      `桌台: ${safe(order.tableName || '-')}`,
      `下单时间: ${safe(order.orderTime || '-')}`,
      `${safe(order.customerNoLabel || '顾客编号')}: ${safe(order.customerNo || '-')}`,
      divider,
      tags.bold('菜品清单'),
      ...(items.length ? items : ['暂无新菜品', '']),
      ...(order.remark ? [tags.centredLarge(`备注: ${safe(order.remark)}`)] : []),
      divider,
      `打印时间: ${safe(order.printTime || formatSlashDateTime(new Date()))}`,
      '',
      '',
    ],
    tags,
  )
}

export function buildNoticeText(
  notice: PrintNotice,
  vendor: unknown,
  paperSize?: string | null,
): string {
  const tags = tagsOf(vendor)
  const { columns } = paperOf(paperSize)
  const divider = dividerOf('-', paperSize)
  return ticket(
    [
      tags.centredLarge(safe(notice.title || '通知')),
      divider,
      ...(notice.lines ?? []).flatMap((line) => noticeLine(columns, safe(line))),
      divider,
      safe(notice.timeText || formatSlashDateTime(new Date())),
      '',
      '',
    ],
    tags,
  )
}
