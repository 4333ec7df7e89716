import { execFile } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import type * as PdfToPrinter from 'pdf-to-printer'
import { findBrowser } from './browser-path.js'
import { hasDisplay } from './display'
import { onPath } from './on-path.js'
import { renderPdf } from './pdf'
import { powershell } from './powershell'
import { keepOpenWhile } from './windows'

const run = promisify(execFile)

export interface SystemPrinter {
  name: string
  displayName: string
  description: string
  /** 0 is ready. */
  status: number
  isDefault: boolean
  options: Record<string, string>
}

export interface PrintJob {
  /** Without a name the system's print dialog asks. */
  printerName?: string
  /** In thousandths of a millimetre. */
  pageSize: { width: number; height: number }
  copies?: number
  dpi?: number
  /** Ends the job early and closes its page. */
  signal?: AbortSignal
  /** The page is made meanwhile, but goes to the printer only once this has succeeded. */
  permission?: Promise<void>
}

const windowsPrinters = `
  ConvertTo-Json -Compress @(Get-CimInstance Win32_Printer | ForEach-Object { @{
    name = $_.Name; description = "$($_.Comment)"; isDefault = $_.Default
    status = [int]$_.PrinterState + 128 * [int]$_.WorkOffline } })`

const paused = 1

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

export async function listSystemPrinters(): Promise<SystemPrinter[]> {
  if (process.platform === 'win32') {
    const { program, args, env } = powershell(windowsPrinters)
    const { stdout } = await run(program, args, { env, windowsHide: true })
    const found = JSON.parse(stdout) as Omit<SystemPrinter, 'displayName' | 'options'>[]
    return found.map((printer) => ({ ...printer, displayName: printer.name, options: {} }))
  }
  // A system without CUPS has no system printers.
  if (!onPath('lpstat')) return []
  const env = { ...process.env, LC_ALL: 'C.UTF-8' }
  const { stdout } = await run('lpstat', ['-l', '-p', '-d'], { env }).catch((error) => {
    if (String(error.stderr).includes('No destinations added')) return { stdout: '' }
    throw error
  })
  return parsePrinters(stdout)
}

/** Sends a PDF to a named printer; it is queued there when this ends. */
async function sendToPrinter(pdf: string, name: string, job: PrintJob): Promise<void> {
  const { copies = 1, dpi = 300, signal } = job
  if (process.platform === 'win32') {
    const windows = createRequire(import.meta.url)('pdf-to-printer') as typeof PdfToPrinter
    return windows.print(pdf, { printer: name, copies, scale: 'noscale', silent: true })
  }
  const { width, height } = job.pageSize
  const options = [
    `media=Custom.${width / 1000}x${height / 1000}mm`,
    `printer-resolution=${dpi}dpi`,
    'print-scaling=none',
  ].flatMap((option) => ['-o', option])
  const args = ['-d', name, '-n', String(copies), ...options, '--', pdf]
  await run('lp', args, { signal }).catch((error) => {
    throw error.stderr ? new Error(error.stderr.trim()) : error
  })
}

/**
 * The document as it is printed: on its paper, and with a policy that lets it reach nothing, no
 * script of its own included. The meta element must come after the doctype, or the page is laid out
 * by other rules.
 */
export function printable(html: string, { width, height }: PrintJob['pageSize'], script = '') {
  const nonce = randomBytes(16).toString('hex')
  const policy = `default-src 'none'; img-src data:; font-src data:; style-src 'unsafe-inline'; script-src 'nonce-${nonce}'`
  const doctype = /^\s*<!doctype[^>]*>/i.exec(html)?.[0] ?? '<!doctype html>'
  const rest = html.slice(/^\s*<!doctype/i.test(html) ? doctype.length : 0)
  return `${doctype}<meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${policy}">
<style>@page { size: ${width / 1000}mm ${height / 1000}mm !important; margin: 0 !important }</style>
${script && `<script nonce="${nonce}">${script}</script>`}${rest}`
}

/** Asks with the system's print dialog, in a browser apart from the till's. */
async function printWithDialog(html: string, job: PrintJob, folder: string): Promise<void> {
  const browser = findBrowser()
  if (!browser) throw new Error('找不到浏览器，无法打印')
  if (!hasDisplay()) throw new Error('没有显示器，无法打开打印对话框')
  const page = join(folder, 'page.html')
  const script = 'onload = () => setTimeout(() => { print(); close() })'
  await writeFile(page, printable(html, job.pageSize, script))
  const args = [
    `--user-data-dir=${join(folder, 'browser')}`,
    '--host-resolver-rules=MAP * ~NOTFOUND',
    '--no-first-run',
    '--test-type',
    '--no-default-browser-check',
    '--disable-print-preview',
    // The browser's sandbox refuses to run as the system's administrator.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    `--app=${pathToFileURL(page)}`,
  ]
  await run(browser, args, { signal: job.signal })
}

async function printOn(
  printerName: string,
  html: string,
  job: PrintJob,
  folder: string,
): Promise<void> {
  const pdf = join(folder, 'page.pdf')
  await writeFile(pdf, await renderPdf(printable(html, job.pageSize), job.signal))
  await job.permission
  job.signal?.throwIfAborted()
  await sendToPrinter(pdf, printerName, job)
}

/** Prints a document without running its scripts and without network. */
export async function printHtml(html: string, job: PrintJob): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'mensaro-print-'))
  try {
    await keepOpenWhile(
      job.printerName
        ? printOn(job.printerName, html, job, folder)
        : printWithDialog(html, job, folder),
    )
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
