/*
 * Prints the customer labels of one order, a separate print for each piece and copy. A web lock
 * named 'labels' makes a second call wait until the first has finished, so the labels of two
 * orders do not mix. The html of a line is built once and sent again for each of its labels, and
 * each send passes through the print history. Failures are counted by line and thrown together at
 * the end, so one bad label does not hold back the rest.
 */
import { messageOf } from '@/common/error'
import { createLogger } from '@/ui/core/log'
import { parseTemplate, type PrintedLine, type PrintedOrder } from '@/ui/lib/printing/documents'
import { dishText } from '@/ui/lib/printing/kitchenTicket'
import { generateLabelHtml, labelSize } from '@/ui/lib/printing/label'
import { fitToPaper } from './fitToPaper'
import { printWithHistory } from './printJobs'
import { getActivePrinter, getCustomerNoLabel, getDefaultTemplate } from './printSetup'

const log = createLogger('Print')

export interface SoldLine extends PrintedLine {
  is_weight: 0 | 1 | null
}

/** A weighed dish goes over the counter in one piece. */
const piecesOf = ({ is_weight, quantity }: SoldLine) => (is_weight ? 1 : Math.ceil(quantity))

type Label = Parameters<typeof window.mensaro.print.label>[0]

/**
 * A rejected call becomes a failed reply here because printWithHistory does not catch what its
 * callback throws: an exception would end the loop and leave the history entry pending.
 */
async function printLabel(label: Label) {
  try {
    return await window.mensaro.print.label(label)
  } catch (error) {
    return { success: false, error: messageOf(error) }
  }
}

/**
 * Prints a label for each piece, once those of the last order are out. Throws at the end for those
 * that did not come out.
 */
export const printLabels = (order: PrintedOrder, lines: SoldLine[]): Promise<void> =>
  navigator.locks.request('labels', () => printInTurn(order, lines))

async function printInTurn(order: PrintedOrder, lines: SoldLine[]): Promise<void> {
  const template = await getDefaultTemplate('label')
  // Without a default label template nothing is printed and nothing is thrown. This comes before
  // the printer check, so a store without labels needs no label printer.
  if (!template) return
  const printer = await getActivePrinter('label')
  if (!printer?.device_name?.trim()) {
    throw new Error('没有可用的标签打印机，请到 打印管理 添加标签打印机并填写设备名称')
  }
  const { device_name: printerName } = printer
  const data = parseTemplate(template)
  const customerNoLabel = await getCustomerNoLabel()
  const { width, height } = labelSize(data)
  const paperSize = `${width}x${height}mm`
  // Keeps the copies between 1 and 5: 2.7 gives 2, 0 or a value that is no number gives 1, and 9
  // gives 5.
  const copies = Math.min(5, Math.max(1, Math.trunc(Number(data.printCopies)) || 1))
  const { order_no: orderNo, table_no: tableNo } = order

  const missing: string[] = []
  let reason: string | undefined
  let isNext = false
  for (const line of lines) {
    const html = fitToPaper(generateLabelHtml(order, line, template, customerNoLabel))
    log.debug('========== 顾客标签打印内容 ==========', orderNo, html)
    let failed = 0
    // With 2 copies, a quantity of 2.5 makes 3 pieces and so 6 labels; the same 2.5 of a weighed
    // dish makes one piece and 2 labels.
    for (let label = 0; label < copies * piecesOf(line); label++) {
      const reply = await printWithHistory(
        { printer, printType: 'label', contentType: 'dish', orderNo, tableNo, paperSize },
        () => printLabel({ html, printerName, pageSize: paperSize, isNext }),
      )
      // Tells the next print whether the label before it came out. It carries over from line to
      // line and is false for the first label and after a failure.
      isNext = reply.success
      if (isNext) continue
      failed++
      reason = reply.error
    }
    if (failed) missing.push(dishText(line, failed))
  }
  if (missing.length) throw new Error(`${missing.join('、')}。${reason || '请检查标签打印机'}`)
}
