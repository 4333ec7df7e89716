/*
 * Sends jobs to the print service and keeps a history of them. printCopies repeats
 * printWithHistory, which wraps one print given as a callback: it creates a pending entry, prints,
 * then records the outcome. dispatchPrint is a sender that answers with a failed reply where the
 * service call rejects. A history that can't be written is reported on the console and does not
 * change the reply.
 */
import { messageOf } from '@/common/error'
import type { PrintJob } from '@/host/services/printing/printJob'
import { createLogger } from '@/ui/core/log'
import type { Printer } from './printSetup'

const kitchenLog = createLogger('KitchenPrint')
const otherLog = createLogger('Print')

type Job = { printer: Printer } & Omit<PrintJob, 'printerId'>

/**
 * The job carries only the id of the printer, not the printer object itself.
 */
export async function dispatchPrint({ printer, ...job }: Job) {
  try {
    return await window.mensaro.print.dispatch({ printerId: printer.id, ...job })
  } catch (error) {
    console.error('[打印分发] 调用异常:', error)
    return { success: false, error: messageOf(error) }
  }
}

interface HistoryEntry {
  printer: Printer
  printType: 'receipt' | 'kitchen' | 'label'
  contentType: 'order' | 'notice' | 'dish'
  orderNo?: string | null
  tableNo?: string | null
  paperSize?: string
  /** Which print the log speaks of. */
  job?: '打印清单'
}

type PrintReply = { success: boolean; error?: string }

/** Prints one copy and keeps its outcome in the print history, which never stops the print. */
export async function printWithHistory(
  entry: HistoryEntry,
  print: () => Promise<PrintReply>,
  copy = '1/1',
) {
  // Taken before the entry is created, so the recorded duration includes that step.
  const startedAt = Date.now()
  const { printer } = entry
  const isForKitchen = entry.printType === 'kitchen'
  const log = isForKitchen ? kitchenLog : otherLog
  const job = isForKitchen ? '厨房打印' : (entry.job ?? '打印')
  // A rejection is turned into a failed result, so the ticket still prints when the history is out
  // of order.
  const created = await window.mensaro.print
    .addHistory({
      printer_id: printer.id,
      printer_name: printer.name,
      print_type: entry.printType,
      content_type: entry.contentType,
      order_no: entry.orderNo,
      table_no: entry.tableNo,
      status: 'pending',
      print_mode: printer.print_mode || 'html',
      paper_size: entry.paperSize || printer.paper_size || '80mm',
      copies: 1,
    })
    .catch((error: unknown) => ({ success: false as const, error }))
  if (created.success) {
    log.debug(`[${job}] 历史记录已创建, ID: ${created.data.id}, 份数: ${copy}`)
  } else {
    console.error(`[${job}] 创建历史记录失败:`, created.error)
  }

  // The callback has to report failure in its reply. If it threw, the exception would reach the
  // caller and the entry would stay pending.
  const reply = await print()
  // Without a created entry there is no id to update.
  if (created.success) {
    const updated = await window.mensaro.print
      .updateHistory({
        id: created.data.id,
        status: reply.success ? 'success' : 'failed',
        errorMessage: reply.success ? null : reply.error,
        duration: Date.now() - startedAt,
      })
      .catch((error: unknown) => ({ success: false as const, error }))
    if (!updated.success) console.error(`[${job}] 更新历史记录失败:`, updated.error)
  }
  return reply
}

/** Prints the copies one after another; one that came out is enough. */
export async function printCopies(
  copies: number,
  entry: HistoryEntry,
  print: () => Promise<PrintReply>,
): Promise<PrintReply> {
  // Starting as failed means that zero copies count as a failure, one without an error text.
  let result: PrintReply = { success: false }
  for (let copy = 1; copy <= copies; copy++) {
    const reply = await printWithHistory(entry, print, `${copy}/${copies}`)
    // A later failure can't replace an earlier success: failed, printed, failed ends as printed.
    // If all fail, the last error is kept.
    if (reply.success || !result.success) result = reply
  }
  return result
}
