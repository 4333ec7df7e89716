import { ElMessage, ElMessageBox } from 'element-plus'
import { messageOf } from '../../common/error'
import { dbGet, dbQuery } from './database'
import { confirmAction } from './dialogs'
import {
  buildPrintOrderData,
  dispatchPrint,
  generateReceiptHtml,
  getActivePrinter,
  getCustomerNoLabel,
  getDefaultTemplate,
  getPrintCopies,
  getStoreName,
  getTableNumberByOrderNo,
  printCopies,
  type Printer,
} from './printing'
import {
  generateLabelHtml,
  labelSize,
  parseTemplate,
  type PrintedLine,
  type PrintedOrder,
} from '../lib/printDocuments'

function showPrintFailure(message: string) {
  if (message.length <= 100 && !message.includes('\n')) {
    return void ElMessage.error(`打印失败：${message}`)
  }
  ElMessageBox.alert(message, '打印失败', { confirmButtonText: '知道了' }).catch(() => {})
}

/** Prints a label for each dish; one that fails does not keep back the others. */
async function printLabels(order: PrintedOrder, lines: PrintedLine[], customerNoLabel: string) {
  const template = await getDefaultTemplate('label')
  const printer = await getActivePrinter('label')
  if (!template || !printer) return
  const data = parseTemplate(template)
  const { width, height } = labelSize(data)
  const pageSize = `${width}x${height}mm`
  const copies = Math.min(5, Math.max(1, Math.trunc(Number(data.printCopies)) || 1))
  for (const line of lines) {
    const html = generateLabelHtml(order, line, template, customerNoLabel)
    await printCopies(
      copies,
      {
        printer,
        printType: 'label',
        contentType: 'dish',
        orderNo: order.order_no,
        tableNo: order.table_no,
        paperSize: pageSize,
      },
      () => printLabel(printer, html, pageSize),
    )
  }
}

async function printLabel(printer: Printer, html: string, pageSize: string) {
  try {
    const printerName = printer.device_name ?? ''
    return await window.mensaro.print.label({ html, printerName, pageSize })
  } catch (error) {
    return { success: false, error: messageOf(error) }
  }
}

/** Prints a paid order's receipt and, where the store wants them, the labels of its dishes. */
export async function printReceipt(orderNo: string, { labels = false } = {}): Promise<void> {
  try {
    const order = await dbGet<PrintedOrder & { discount_rate: number | null }>(
      'SELECT * FROM orders WHERE order_no = ?',
      [orderNo],
    )
    if (!order.success || !order.data) return showPrintFailure('获取订单信息失败')
    const lines = await dbQuery<PrintedLine>(
      `SELECT oi.*, c.name AS category_name FROM order_items oi
       LEFT JOIN dishes d ON d.id = oi.dish_id
       LEFT JOIN dish_categories c ON c.id = d.category_id
       WHERE oi.order_no = ? ORDER BY oi.id`,
      [orderNo],
    )
    if (!lines.success || !lines.data.length) return showPrintFailure('获取订单明细失败')

    const [tableName, template, storeName, customerNoLabel, printer, copies] = await Promise.all([
      getTableNumberByOrderNo(orderNo),
      getDefaultTemplate('receipt'),
      getStoreName(),
      getCustomerNoLabel(),
      getActivePrinter('cashier'),
      getPrintCopies(),
    ])
    if (!printer) {
      return void ElMessage.warning('未找到可用的收银打印机，请先在打印管理中添加收银打印机')
    }
    const printed = {
      ...order.data,
      table_no: tableName,
      discount_rate: Math.round(Number(order.data.discount_rate ?? 1) * 1000) / 100,
    }
    const html = await generateReceiptHtml(
      printed,
      lines.data,
      template,
      storeName,
      customerNoLabel,
    )
    const options = { storeName, tableName, customerNoLabel }
    const orderData = await buildPrintOrderData(printed, lines.data, options)
    const result = await printCopies(
      copies,
      { printer, printType: 'receipt', contentType: 'order', orderNo, tableNo: tableName },
      () => dispatchPrint({ printer, printType: 'receipt', html, orderData }),
    )
    if (!result.success) return showPrintFailure(result.error || '全部份数打印失败')
    ElMessage.success('打印成功')
    if (labels) await printLabels(printed, lines.data, customerNoLabel)
  } catch (error) {
    showPrintFailure(messageOf(error))
  }
}

export async function promptPrintReceipt(orderNo: string, options: { labels: boolean }) {
  const question = '结账成功！是否需要打印小票？'
  const choice = { title: '打印提醒', confirm: '打印', cancel: '不打印', type: 'success' } as const
  if (await confirmAction(question, choice)) await printReceipt(orderNo, options)
}
