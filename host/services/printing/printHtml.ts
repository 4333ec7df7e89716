import { messageOf } from '@/common/error'
import { getPrintTimeout, parsePaperSizeInMicrons, type PageSize } from '@/host/utils/printer-utils'
import { withTimeout } from '@/host/utils/timeout'
import { listSystemPrinters, offline, paused, printHtml, type PrintJob } from '@/shell/printing'

export interface PagePrintRequest {
  /** A complete document. */
  html: string
  /** Without a name the system's print dialog asks. */
  printerName?: string | null
  pageSize?: PageSize
  copies?: number | null
  dpi?: number | null
  /** Follows at once on a page that this printer took, and needs no further look at it. */
  isNext?: boolean
  /** The base of the time limit, which is not in seconds. */
  timeoutSec?: number
}

type PagePrintResult = { success: true } | { success: false; error: string }

/** Nobody should have to hurry through the print dialog. */
const DIALOG_LIMIT = 5 * 60_000

/** On a busy machine starting the browser takes longer than a page may. */
const START_LIMIT = 60_000

/**
 * Prints a page, or fails when the limit has passed, counted from when the browser is up; after that
 * nothing prints any more.
 */
export async function printWithin(
  limit: number,
  timeoutText: string,
  html: string,
  job: Omit<PrintJob, 'signal' | 'onBrowserUp'>,
): Promise<void> {
  const stop = new AbortController()
  const timeout = new Promise<never>((_, reject) => {
    stop.signal.addEventListener('abort', () => {
      console.error('打印超时 - 请检查打印机是否连接')
      reject(new Error(timeoutText))
    })
  })
  const stopAfter = (ms: number) => setTimeout(() => stop.abort(), ms)
  let timer: NodeJS.Timeout | undefined = stopAfter(START_LIMIT + limit)
  const onBrowserUp = () => {
    clearTimeout(timer)
    // A job that was refused meanwhile has nothing left to stop.
    timer &&= stopAfter(limit)
  }
  try {
    await Promise.race([printHtml(html, { ...job, signal: stop.signal, onBrowserUp }), timeout])
  } finally {
    clearTimeout(timer)
    timer = undefined
  }
}

/** A printer that doesn't answer may hold up the list of all for longer than a job may take. */
const LIST_LIMIT = 2000

/** Whether the system knows the printer; a system that can't tell in time lets the job go ahead. */
export async function validatePrinterName(
  printerName: string,
): Promise<{ ok: boolean; available?: string[]; status?: number }> {
  try {
    const printers = await withTimeout(listSystemPrinters(), LIST_LIMIT, '枚举系统打印机')
    const found = printers.find(({ name }) => name === printerName)
    return { ok: !!found, available: printers.map(({ name }) => name), status: found?.status }
  } catch (error) {
    console.warn('[printHtml] 枚举系统打印机失败，跳过前置校验:', messageOf(error))
    return { ok: true }
  }
}

/** A printer that is paused or offline takes every page, and keeps it to itself. */
async function refuseUnreadyPrinter(printerName: string): Promise<void> {
  const { ok, available = [], status = 0 } = await validatePrinterName(printerName)
  if (!ok) {
    const names = available.slice(0, 5).join('、') || '无'
    throw new Error(
      `系统找不到打印机「${printerName}」（可能已删除或改名）。` +
        `请到 打印管理 重新选择打印机，当前可用：${names}`,
    )
  }
  if (status & paused)
    throw new Error(`打印机「${printerName}」已暂停，请在系统的打印机设置中恢复后重试`)
  if (status & offline)
    throw new Error(`打印机「${printerName}」脱机，请检查电源、连接和纸张后重试`)
}

/** Prints a page on a printer of the system; every failure is an answer. */
export async function printHtmlWindow(request: PagePrintRequest): Promise<PagePrintResult> {
  const { html, printerName, pageSize, copies, dpi, isNext, timeoutSec = 20 } = request
  console.log('========== 开始打印小票 ==========')
  console.log('打印机:', printerName || '默认打印机', '纸张尺寸:', pageSize)
  try {
    const permission = printerName && !isNext ? refuseUnreadyPrinter(printerName) : undefined
    // Whether it fails is asked only when the page is ready.
    permission?.catch(() => {})
    const limit = printerName ? getPrintTimeout(timeoutSec) : DIALOG_LIMIT
    await printWithin(limit, '打印超时，请检查打印机连接或驱动是否正常', html, {
      printerName: printerName || undefined,
      pageSize: parsePaperSizeInMicrons(pageSize),
      copies: copies || 1,
      dpi: dpi || 300,
      permission,
    })
    console.log('小票打印成功')
    return { success: true }
  } catch (error) {
    console.error('打印过程出错:', error)
    return { success: false, error: messageOf(error) }
  }
}
