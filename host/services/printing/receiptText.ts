import { formatAmount } from '@/common/money'
import { formatSlashDateTime } from '@/common/time'
import { withoutCommands } from './plainText'
import type { OrderData, PrintNotice } from './printJob'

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

const widthOf = (paperSize?: string | null) => (paperSize === '58mm' ? 24 : 32)

/** A name or remark that looks like a tag would cut the paper or open the cash drawer. */
const safe = (value: unknown): string =>
  withoutCommands(String(value ?? ''))
    .replaceAll('\n', ' ')
    .replace(/<(?=[a-z/])/gi, '＜')

const amount = (value: unknown): string => formatAmount(Number(value) || 0)

/** The name, cut to fit, with its quantity and amount at the right edge. */
function itemLine(name: string, tail: string, width: number): string {
  const characters = [...name].slice(0, Math.max(1, width - tail.length - 1))
  return (
    characters.join('') + ' '.repeat(Math.max(0, width - tail.length - characters.length)) + tail
  )
}

const ticket = (lines: string[], tags: Tags): string =>
  lines.join(tags.lineBreak) + tags.lineBreak + tags.cut

export function buildReceiptText(
  order: Partial<OrderData>,
  vendor: unknown,
  paperSize?: string | null,
): string {
  const tags = tagsOf(vendor)
  const width = widthOf(paperSize)
  const divider = '-'.repeat(width)
  const items = (order.items ?? []).flatMap((item) => [
    itemLine(safe(item.dish_name), `x${safe(item.quantity)} ¥${amount(item.subtotal)}`, width),
    ...(item.remark ? [`  备注: ${safe(item.remark)}`] : []),
  ])
  const fees = (order.additionalFees ?? []).map((fee) =>
    tags.right(`${safe(fee.fee_name)}: ¥${amount(fee.amount)}`),
  )
  const discount = Number(order.discountAmount) > 0
  return ticket(
    [
      tags.centredLarge(safe(order.storeName || 'Lumeno餐饮管理系统')),
      divider,
      `订单号: ${safe(order.orderNo || '-')}`,
      `桌台号: ${safe(order.tableName || '-')}`,
      `时间: ${safe(order.orderTime || '-')}`,
      `收银员: ${safe(order.cashier || '系统')}`,
      divider,
      '菜品明细:',
      ...items,
      divider,
      tags.right(`原价: ¥${amount(order.originalAmount)}`),
      ...fees,
      ...(discount ? [tags.right(`折扣: -¥${amount(order.discountAmount)}`)] : []),
      tags.bold(tags.right(`实付: ¥${amount(order.finalAmount)}`)),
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
  const divider = '='.repeat(widthOf(paperSize))
  const items = (order.items ?? []).flatMap((item, index) => [
    ...(item.is_added ? [tags.bold('【加菜】')] : []),
    tags.centredLarge(`${index + 1}. ${safe(item.dish_name)} x${safe(item.quantity)}`),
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
      ...items,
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
  const divider = '-'.repeat(widthOf(paperSize))
  return ticket(
    [
      tags.centredLarge(safe(notice.title || '通知')),
      divider,
      ...(notice.lines ?? []).map(safe),
      divider,
      safe(notice.timeText || formatSlashDateTime(new Date())),
      '',
      '',
    ],
    tags,
  )
}
