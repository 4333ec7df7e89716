import type { Browser } from 'puppeteer-core'
import { findBrowser } from './browser-path.js'
import { pageProcesses } from './page-gone'

/** Starting a browser takes most of a print job's time, and an idle one takes memory. */
const KEEP_IDLE = 5 * 60_000

let browser: Promise<Browser> | undefined
let jobs = 0
let idle: NodeJS.Timeout | undefined

/** A browser apart from the till's, so that no document can reach or disturb its pages. */
async function start(): Promise<Browser> {
  const executablePath = findBrowser()
  if (!executablePath) throw new Error('找不到浏览器，无法打印')
  const { launch } = await import('puppeteer-core')
  return launch({
    executablePath,
    pipe: true,
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
    args: [
      '--host-resolver-rules=MAP * ~NOTFOUND',
      // The browser's sandbox refuses to run as the system's administrator.
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ],
  })
}

async function end(ending: Promise<Browser> | undefined): Promise<void> {
  if (browser === ending) browser = undefined
  await ending?.then((started) => started.close()).catch(() => {})
}

/** Makes a PDF of a document that carries its own page size, without running its scripts. */
export async function renderPdf(html: string, signal?: AbortSignal): Promise<Uint8Array> {
  clearTimeout(idle)
  jobs += 1
  const current = (browser ??= start())
  // Whatever held up the job must not hold up the next one.
  const giveUp = () => void end(current)
  signal?.addEventListener('abort', giveUp)
  try {
    const page = await (await current).newPage()
    page.on('error', () => {
      pageProcesses.emit('gone', { reason: 'crashed', exitCode: 1 })
      giveUp()
    })
    await page.setJavaScriptEnabled(false)
    await page.setContent(html)
    const pdf = await page.pdf({ preferCSSPageSize: true, printBackground: true })
    void page.close().catch(() => {})
    return pdf
  } catch (error) {
    giveUp()
    throw error
  } finally {
    signal?.removeEventListener('abort', giveUp)
    jobs -= 1
    if (jobs === 0) idle = setTimeout(() => void end(browser), KEEP_IDLE).unref()
  }
}
