import { execFile } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { messageOf } from '@/common/error'
import { onPath } from './onPath.js'
import { runPowershell } from './powershell'
import { printWithDialog, renderPdf } from './printBrowser'
import { keepOpenWhile } from './windows'
import { driverPaper, forgetPapers, type PaperSize } from './windowsPrinters'

const run = promisify(execFile)

export interface SystemPrinter {
  name: string
  displayName: string
  description: string
  /** 0 is ready; else its marks, as `paused` and `offline`. */
  status: number
  isDefault: boolean
  options: Record<string, string>
}

export interface PrintJob {
  /** Without a name the system's print dialog asks. */
  printerName?: string
  pageSize: PaperSize
  copies?: number
  dpi?: number
  /** Ends the job early and closes its page. */
  signal?: AbortSignal
  /** Told when the browser that makes the page has started, or was there already. */
  onBrowserUp?: () => void
  /** The page is made meanwhile, but goes to the printer only once this has succeeded. */
  permission?: Promise<void>
}

// All properties of a printer take a slow computer longer than a page waits for its state.
const windowsPrinters = `
  $read = 'Name', 'Comment', 'Default', 'PrinterState', 'WorkOffline'
  ConvertTo-Json -Compress @(Get-CimInstance Win32_Printer -Property $read | ForEach-Object { @{
    name = $_.Name; description = "$($_.Comment)"; isDefault = $_.Default
    status = [int]$_.PrinterState -bor (128 * [int]$_.WorkOffline) } })`

export const paused = 1
export const offline = 128

/** A print server that is gone would hold up the list for good. */
const LIST_LIMIT = 15_000

/** Reads the answer of `lpstat -l -p -d`. */
export function parsePrinters(text: string): SystemPrinter[] {
  const defaultName = /^system default destination: (.+)$/m.exec(text)?.[1]
  return text.split(/^printer /m).flatMap((entry, index) => {
    const name = index > 0 && /^\S+/.exec(entry)?.[0]
    if (!name) return []
    const description = /^\s+Description: (.*)$/m.exec(entry)?.[1] ?? ''
    return {
      name,
      displayName: description || name,
      description,
      status: /^\S+ disabled /.test(entry) ? paused : 0,
      isDefault: name === defaultName,
      options: {},
    }
  })
}

async function askForPrinters(): Promise<SystemPrinter[]> {
  if (process.platform === 'win32') {
    const json = await runPowershell(windowsPrinters, null, { timeout: LIST_LIMIT })
    const found = JSON.parse(json) as Omit<SystemPrinter, 'displayName' | 'options'>[]
    return found.map((printer) => ({ ...printer, displayName: printer.name, options: {} }))
  }
  // A system without CUPS has no system printers.
  if (!onPath('lpstat')) return []
  const env = { ...process.env, LC_ALL: 'C.UTF-8' }
  const { stdout } = await run('lpstat', ['-l', '-p', '-d'], { env, timeout: LIST_LIMIT }).catch(
    (error) => {
      if (String(error.stderr).includes('No destinations added')) return { stdout: '' }
      throw error
    },
  )
  return parsePrinters(stdout)
}

/** The system's own complaint, which is English and quotes the command, is left to the log. */
export function listSystemPrinters(): Promise<SystemPrinter[]> {
  return askForPrinters().catch((cause: unknown) => {
    console.warn('读取系统打印机列表失败:', messageOf(cause))
    throw new Error('系统打印服务未启动或没有响应', { cause })
  })
}

/**
 * Windows prints PDFs with the program that `pdf-to-printer` brings along. The package itself could
 * not end it, and a printer that comes back would still print what was given up long ago.
 */
export function windowsCommand(pdf: string, name: string, job: PrintJob, paper?: number) {
  const folder = dirname(createRequire(import.meta.url).resolve('pdf-to-printer'))
  const program = readdirSync(folder).find((file) => file.endsWith('.exe'))!
  const settings = ['noscale', `${job.copies ?? 1}x`, ...(paper ? [`paperkind=${paper}`] : [])]
  // The program would turn a wide page, and the paper cut it.
  if (job.pageSize.width > job.pageSize.height) settings.push('landscape')
  return {
    program: join(folder, program),
    args: ['-print-to', name, '-silent', '-print-settings', settings.join(','), pdf],
  }
}

function cupsCommand(pdf: string, name: string, { copies = 1, dpi = 300, pageSize }: PrintJob) {
  const options = [
    `media=Custom.${pageSize.width / 1000}x${pageSize.height / 1000}mm`,
    `printer-resolution=${dpi}dpi`,
    'print-scaling=none',
  ].flatMap((option) => ['-o', option])
  return { program: 'lp', args: ['-d', name, '-n', String(copies), ...options, '--', pdf] }
}

/** Sends a PDF to a named printer; it is queued there when this ends. */
async function sendToPrinter(pdf: string, name: string, job: PrintJob, paper?: number) {
  const { program, args } =
    process.platform === 'win32'
      ? windowsCommand(pdf, name, job, paper)
      : cupsCommand(pdf, name, job)
  await run(program, args, { signal: job.signal, windowsHide: true }).catch((error) => {
    throw new Error(error.stderr?.trim() || '打印失败，请检查打印机', { cause: error })
  })
}

const policy = "default-src 'none'; img-src data:; font-src data:; style-src 'unsafe-inline'"

/**
 * The document as it is printed: on its paper, and without reaching anything. The meta element must
 * come after the doctype, or the page is laid out by other rules. A word that left the paper would
 * have the browser shrink the whole page.
 */
function printable(html: string, { width, height }: PrintJob['pageSize']): string {
  const doctype = /^\s*<!doctype[^>]*>/i.exec(html)?.[0] ?? ''
  return `${doctype || '<!doctype html>'}<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${policy}">
<style>@page { size: ${width / 1000}mm ${height / 1000}mm !important; margin: 0 !important }
html { overflow-wrap: break-word }</style>
${html.slice(doctype.length)}`
}

/** The browser failed, so the printer was never asked. */
export class PageNotMade extends Error {}

async function printOn(printerName: string, page: string, job: PrintJob): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'mensaro-print-'))
  try {
    const pdf = join(folder, 'page.pdf')
    const [document, paper] = await Promise.all([
      renderPdf(page, job.signal, job.onBrowserUp).catch((cause: unknown) => {
        throw new PageNotMade(messageOf(cause), { cause })
      }),
      driverPaper(printerName, job.pageSize),
      job.permission,
    ])
    await writeFile(pdf, document)
    job.signal?.throwIfAborted()
    await sendToPrinter(pdf, printerName, job, paper)
  } catch (error) {
    forgetPapers()
    throw error
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

/** Prints a document without running its scripts and without network. */
export async function printHtml(html: string, job: PrintJob): Promise<void> {
  const page = printable(html, job.pageSize)
  const { printerName, signal } = job
  await keepOpenWhile(printerName ? printOn(printerName, page, job) : printWithDialog(page, signal))
}

/** In a process of its own: a printer without paper holds up whoever writes to its device file. */
export async function writeToDevice(path: string, bytes: Buffer): Promise<void> {
  const safely = ['conv=nocreat,notrunc', 'oflag=append']
  const writing = run('dd', [`of=${path}`, ...safely], { timeout: 10_000 })
  writing.child.stdin!.on('error', () => {}).end(bytes)
  await writing
}
