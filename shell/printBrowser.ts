import { rmSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Browser } from 'puppeteer-core'
import { findBrowser } from './browserPath.js'
import { sandboxArguments } from './browserSetup'
import { hasDisplay } from './hasDisplay'
import { pageProcesses } from './pageGone'

/** A browser apart from the till's, so that no document can reach or disturb its pages. */
async function start(visible = false): Promise<Browser> {
  const executablePath = findBrowser()
  if (!executablePath) throw new Error('找不到浏览器，无法打印')
  const { launch } = await import('puppeteer-core')
  const userDataDir = await mkdtemp(join(tmpdir(), 'mensaro-browser-'))
  const everything = { recursive: true, force: true, maxRetries: 5 }
  const browser = await launch({
    executablePath,
    userDataDir,
    headless: !visible,
    pipe: true,
    // Each job has a limit of its own, and a print dialog waits for its user.
    protocolTimeout: 0,
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
    defaultViewport: null,
    ignoreDefaultArgs: visible ? ['--enable-automation', 'about:blank'] : [],
    args: [
      '--host-resolver-rules=MAP * ~NOTFOUND',
      ...sandboxArguments,
      ...(visible ? ['--app=data:text/html,', '--disable-print-preview', '--test-type'] : []),
    ],
  })
  // The host may well end before its browser does, which would still hold its profile.
  const abandon = () => {
    browser.process()?.kill('SIGKILL')
    try {
      rmSync(userDataDir, everything)
    } catch (error) {
      console.warn('未能删除打印用的临时文件:', error)
    }
  }
  process.once('exit', abandon)
  browser.process()?.once('exit', () => {
    process.off('exit', abandon)
    rm(userDataDir, everything).catch(() => {})
  })
  return browser
}

/** Starting a browser takes most of a print job's time, and an idle one takes memory. */
const KEEP_IDLE = 5 * 60_000

let kept: Promise<Browser> | undefined
let jobs = 0
let idle: NodeJS.Timeout | undefined

function dismiss(browser?: Promise<Browser>): void {
  if (kept === browser) kept = undefined
  browser?.then((started) => started.close()).catch(() => {})
}

function keptBrowser(): Promise<Browser> {
  if (kept) return kept
  const starting = start()
  const forget = () => {
    if (kept === starting) kept = undefined
  }
  starting.then((browser) => browser.once('disconnected', forget), forget)
  return (kept = starting)
}

/** A job that fails or is stopped takes its browser along, which must not hold up the next one. */
async function workIn<T>(
  starting: Promise<Browser>,
  signal: AbortSignal | undefined,
  work: (browser: Browser) => Promise<T>,
): Promise<T> {
  const giveUp = () => dismiss(starting)
  signal?.addEventListener('abort', giveUp)
  try {
    const browser = await starting
    let lose = () => {}
    // Some calls would wait for good for the answer of a browser that has ended.
    const lost = new Promise<never>((_, reject) => {
      lose = () => reject(new Error('打印页面已关闭'))
    })
    browser.once('disconnected', lose)
    try {
      return await Promise.race([work(browser), lost])
    } finally {
      browser.off('disconnected', lose)
    }
  } catch (error) {
    giveUp()
    throw error
  } finally {
    signal?.removeEventListener('abort', giveUp)
  }
}

/** Makes a PDF of a document that carries its own page size, without running its scripts. */
export async function renderPdf(
  html: string,
  signal?: AbortSignal,
  onBrowserUp?: () => void,
): Promise<Uint8Array> {
  clearTimeout(idle)
  jobs += 1
  const browser = keptBrowser()
  try {
    return await workIn(browser, signal, async (started) => {
      onBrowserUp?.()
      const page = await started.newPage()
      page.on('error', () => {
        pageProcesses.emit('gone', { reason: 'crashed', exitCode: 1 })
        dismiss(browser)
      })
      await page.setJavaScriptEnabled(false)
      await page.setContent(html)
      const pdf = await page.pdf({ preferCSSPageSize: true, printBackground: true })
      void page.close().catch(() => {})
      return pdf
    })
  } finally {
    jobs -= 1
    if (jobs === 0) idle = setTimeout(() => dismiss(kept), KEEP_IDLE).unref()
  }
}

/** Shows a document with the system's print dialog, and ends when that closes. */
export async function printWithDialog(html: string, signal?: AbortSignal): Promise<void> {
  if (!hasDisplay()) throw new Error('没有显示器，无法打开打印对话框')
  const browser = start(true)
  await workIn(browser, signal, async (started) => {
    const [page] = await started.pages()
    await page.setJavaScriptEnabled(false)
    await page.setContent(html)
    await page.evaluate('print()')
  })
  dismiss(browser)
}
