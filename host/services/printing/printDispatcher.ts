/*
 * Takes a print job, looks up its printer and sends the content down one of three routes: a page
 * for the system's printer, ESC/POS bytes for a device, or text for a cloud service. The row's
 * print_mode picks the route, and the job's printType picks the layout within the last two.
 * Refusals are returned as answers, and the helpers let their exceptions rise to dispatchPrintJob,
 * which turns them into answers as well.
 */
import { messageOf } from '@/common/error'
import { readRecord } from '@/common/json'
import { buildPrinterConfigFromRow, type PrinterRow } from '@/common/printerConfig'
import type { Connection } from '@/host/db/connection'
import { createLogger } from '@/host/utils/log'
import { print as printInCloud, type Endpoints } from './cloudPrintService'
import { noticeLines, printKitchen, printLines, printReceipt } from './escpos/documents'
import { printHtmlWindow } from './printHtml'
import type { PrintJob, PrintResult } from './printJob'
import { buildKitchenText, buildNoticeText, buildReceiptText } from './receiptText'

const log = createLogger('PrintDispatcher')

interface DispatchOptions {
  baseUrls?: Partial<Endpoints>
  htmlPrinter?: typeof printHtmlWindow
}

/**
 * The mode is left out entirely when there is none, rather than set to undefined, so the answer
 * has no such key.
 */
const refuse = (error: string, mode?: string): PrintResult => ({
  success: false,
  error,
  ...(mode && { mode }),
})

/**
 * Prints one job on its printer, whatever kind of printer that is. Never throws: a sale that asks
 * for a receipt goes on without it.
 */
export async function dispatchPrintJob(
  db: Connection,
  job: PrintJob,
  { baseUrls, htmlPrinter = printHtmlWindow }: DispatchOptions = {},
): Promise<PrintResult> {
  try {
    // Covers a missing job as well as a missing id, and an id of 0 counts as missing.
    if (!job?.printerId) return refuse('缺少 printerId')
    const printer = db.prepare('SELECT * FROM printers WHERE id = ?').get<PrinterRow>(job.printerId)
    if (!printer) return refuse(`打印机不存在: id=${job.printerId}`)
    if (printer.status !== 1) return refuse(`打印机已停用: ${printer.name}`)

    // Null and empty text both mean the page route; any other unknown value reaches the default
    // case and is refused by name.
    const mode = printer.print_mode || 'html'
    switch (mode) {
      case 'html': {
        if (!printer.device_name?.trim()) {
          return refuse(
            `打印机「${printer.name}」未指定系统打印机（HTML 通道 device_name 为空），` +
              '请到 打印管理 编辑该打印机并选择系统打印机',
            mode,
          )
        }
        const result = await htmlPrinter({
          html: job.html ?? '',
          printerName: printer.device_name,
          pageSize: printer.paper_size || '80mm',
          dpi: printer.dpi || 300,
          copies: 1,
        })
        return { ...result, mode }
      }
      case 'escpos':
        // Awaited inside the try, so that a rejection from the device ends in the catch below and
        // not at the caller. The same holds for the other two routes.
        return { ...(await printOnDevice(printer, job)), mode }
      case 'cloud':
        return { ...(await printOnline(printer, job, baseUrls)), mode }
      default:
        return refuse(`不支持的打印模式: ${mode}`, mode)
    }
  } catch (error) {
    log.error('打印分发失败:', error)
    return refuse(messageOf(error))
  }
}

async function printOnDevice(printer: PrinterRow, job: PrintJob): Promise<PrintResult> {
  const device = buildPrinterConfigFromRow(printer)
  // Notices come first because they carry no order: the check for orderData below would refuse
  // them.
  if (job.printType === 'notice')
    return printLines(noticeLines(job.notice, printer.paper_size), device, printer.paper_size)
  if (!job.orderData) return refuse('escpos 通道缺少 orderData')
  const print = job.printType === 'kitchen' ? printKitchen : printReceipt
  return print(job.orderData, device, printer.paper_size)
}

async function printOnline(
  printer: PrinterRow,
  job: PrintJob,
  baseUrls?: Partial<Endpoints>,
): Promise<PrintResult> {
  // The same column that holds device settings on the ESC/POS route holds the cloud account here.
  // The service is checked before the content, so a job that lacks both is told about the service.
  const config = readRecord(printer.escpos_config)
  if (!config.service) return refuse('云打印配置缺少 service（服务商）')

  let text: string
  if (job.printType === 'notice') {
    text = buildNoticeText(job.notice ?? {}, config.service, printer.paper_size)
  } else if (!job.orderData) {
    return refuse('cloud 通道缺少 orderData')
  } else {
    // Only "kitchen" has a layout of its own here; a missing or unknown type becomes a receipt, as
    // on the ESC/POS route.
    const build = job.printType === 'kitchen' ? buildKitchenText : buildReceiptText
    text = build(job.orderData, config.service, printer.paper_size)
  }
  return printInCloud(text, config, { baseUrls })
}
