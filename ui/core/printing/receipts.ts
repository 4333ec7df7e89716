import { h } from 'vue'
import { messageOf } from '@/common/error'
import { yuanText } from '@/common/money'
import { leaveToStaff, refuse, succeed } from '@/ui/core/actions'
import { dbGet, dbQuery } from '@/ui/core/database'
import { confirmAction } from '@/ui/core/dialogs'
import { createLogger } from '@/ui/core/log'
import { readBilledOrder } from '@/ui/lib/checkout/orderBill'
import type { OpenOrder } from '@/ui/lib/orders/openOrder'
import { plainReason } from '@/ui/lib/plainReason'
import { excessLabel } from '@/ui/lib/pricing/bill'
import { isReturned, parseTemplate, type PrintedLine } from '@/ui/lib/printing/documents'
import { generateReceiptHtml } from '@/ui/lib/printing/receipt'
import { readDepositExcess } from '@/ui/lib/tables/deposits'
import { printLabels, type SoldLine } from './labels'
import {
  buildPrintOrderData,
  getTableNumberByOrderNo,
  guestsOfOrder,
  type OrderToPrint,
} from './orderData'
import { failToPrint } from './printFailure'
import { dispatchPrint, printCopies } from './printJobs'
import {
  getActivePrinter,
  getCustomerNoLabel,
  getDefaultTemplate,
  getPrintCopies,
  getStoreName,
} from './printSetup'

const log = createLogger('Print')

/** As many copies as the store wants, or as given. Without a printer it says so and gives null. */
export async function printReceiptCopies(
  order: OrderToPrint,
  lines: PrintedLine[],
  { copies: wanted, job }: { copies?: number; job?: '打印清单' } = {},
) {
  const printer = await getActivePrinter('cashier')
  if (!printer) {
    refuse('未找到可用的收银打印机，请先在打印管理中添加收银打印机')
    return null
  }
  const [template, storeName, customerNoLabel, copies] = await Promise.all([
    getDefaultTemplate('receipt'),
    getStoreName(),
    getCustomerNoLabel(),
    wanted ?? getPrintCopies(),
  ])
  const { order_no: orderNo, table_no: tableNo } = order
  const html = generateReceiptHtml(order, lines, template, storeName, customerNoLabel)
  log.debug('========== 收银小票打印内容 ==========', orderNo, html)
  const orderData = await buildPrintOrderData(order, lines, {
    storeName,
    tableName: tableNo,
    customerNoLabel,
    showDiscount: !!parseTemplate(template).footer?.showDiscount,
  })
  const result = await printCopies(
    copies,
    { printer, printType: 'receipt', contentType: 'order', orderNo, tableNo, job },
    () => dispatchPrint({ printer, printType: 'receipt', html, orderData }),
  )
  return { ...result, copies }
}

type StoredReceipt = OrderToPrint & Pick<OpenOrder, 'remark' | 'discount_rate'>

/** A stored order as its receipt takes it, with the dishes that were not returned. */
export async function readReceipt(orderNo: string) {
  const stored = await dbGet<StoredReceipt>(
    `SELECT *, (SELECT name FROM members WHERE id = o.member_id) AS member_name,
       (SELECT name FROM payment_transactions p JOIN employees e ON e.id = p.operator_id
        WHERE transaction_no = 'PAY' || o.order_no) AS cashier_name
     FROM orders o WHERE order_no = ?`,
    [orderNo],
  )
  if (!stored.success || !stored.data) throw new Error('获取订单信息失败')
  // What was returned before may still lie in it, and its last amounts.
  if (['merged', 'split'].includes(stored.data.status!)) throw new Error('菜品已转到目标订单')
  const lines = await dbQuery<SoldLine>(
    `SELECT oi.*, d.is_weight, c.name AS category_name FROM order_items oi
     LEFT JOIN dishes d ON d.id = oi.dish_id
     LEFT JOIN dish_categories c ON c.id = d.category_id
     WHERE oi.order_no = ? ORDER BY oi.id`,
    [orderNo],
  )
  if (!lines.success || !lines.data.length) throw new Error('获取订单明细失败')
  const order: OrderToPrint = {
    ...stored.data,
    ...(await readBilledOrder(dbQuery, stored.data)),
    table_no: await getTableNumberByOrderNo(orderNo),
  }
  return { order, lines: lines.data.filter((line) => !isReturned(line)) }
}

export async function printReceipt(
  orderNo: string,
  { failure }: { failure?: string } = {},
): Promise<void> {
  try {
    const { order, lines } = await readReceipt(orderNo)
    const result = await printReceiptCopies(order, lines)
    if (!result) return
    if (result.success) succeed('打印成功')
    else {
      const reasons = [failure, result.error && plainReason(result.error)].filter(Boolean)
      failToPrint('打印失败：', reasons.join('：') || undefined)
    }
  } catch (error) {
    failToPrint('打印失败：', plainReason(messageOf(error)))
  }
}

/** In letters that are read from a step away. */
const fact = (label: string, value: string) =>
  h('p', [`${label}：`, h('strong', { style: 'font-size: 28px; line-height: 1.5' }, value)])

/**
 * Asks beside what the customer is waiting for: the number to be called and the change. The labels
 * come whatever the answer is, but not between the copies of the receipt.
 */
export async function promptPrintReceipt(orderNo: string, { labels }: { labels: boolean }) {
  const sale = await dbGet<{ customer_no: string | null; change_amount: number | null }>(
    'SELECT customer_no, change_amount FROM orders WHERE order_no = ?',
    [orderNo],
  )
  const { customer_no: number, change_amount: change } = (sale.success && sale.data) || {}
  const excess = await readDepositExcess(dbQuery, orderNo).catch(() => undefined)
  const question = h('div', [
    h('p', '结账成功！是否需要打印小票？'),
    number && fact(await getCustomerNoLabel(), number),
    !!change && fact('找零', yuanText(change)),
    excess && fact(excessLabel(excess), yuanText(excess.amount)),
  ])
  const choice = { title: '打印提醒', confirm: '打印', cancel: '不打印', type: 'success' } as const
  if (await confirmAction(question, choice))
    await printReceipt(orderNo, { failure: '全部份数打印失败' })
  if (!labels) return
  try {
    const { order, lines } = await readReceipt(orderNo)
    await printLabels(order, lines)
  } catch (error) {
    leaveToStaff(`${await guestsOfOrder(orderNo)} 的标签没有打印：${plainReason(messageOf(error))}`)
  }
}
