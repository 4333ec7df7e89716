import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import puppeteer, { type Browser, type Page } from 'puppeteer-core'

export interface RunningApplication {
  browser: Browser
  /** The main window's page, loaded. */
  page: Page
  dataDir: string
  /** What the host has printed so far. */
  output(): string
  /** The host's exit code, once it has ended. */
  exited: Promise<number | null>
  pid: number
  /** Closes the application in order, and removes its data folder unless it was given. */
  stop(): Promise<void>
}

interface Options {
  env?: Record<string, string>
  /** An existing data folder, such as that of an earlier run. */
  dataDir?: string
}

const START_WITHIN = 30_000
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** The value, as soon as there is one. */
export async function eventually<T>(
  look: () => T | undefined | false | Promise<T | undefined | false>,
  what = 'the expected state',
  within = START_WITHIN,
): Promise<T> {
  for (const deadline = Date.now() + within; Date.now() < deadline; await pause(20)) {
    const found = await look()
    if (found) return found
  }
  throw new Error(`Waited in vain for ${what}`)
}

/** Runs the built host, without waiting for a window; without a display unless `env` names one. */
export function startHost({ env = {}, dataDir }: Options = {}) {
  const folder = dataDir ?? mkdtempSync(join(tmpdir(), 'mensaro-'))
  const host = spawn(process.execPath, ['dist/host/main.js'], {
    env: {
      ...process.env,
      DISPLAY: undefined,
      WAYLAND_DISPLAY: undefined,
      NODE_ENV: undefined,
      MENSARO_DATA_DIR: folder,
      MENSARO_DEVTOOLS_PORT: '0',
      ...env,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let output = ''
  for (const stream of [host.stdout, host.stderr])
    stream.setEncoding('utf8').on('data', (text) => (output += text))
  const exited = new Promise<number | null>((resolve) => host.once('close', resolve))
  return { host, folder, exited, output: () => output }
}

/**
 * Starts the whole built application on an empty store, in the real browser. Dialogs are answered
 * through `answerDialogs` of `testing/dialogs`, also before the start.
 */
export async function startApplication(options: Options = {}): Promise<RunningApplication> {
  const { host, folder, exited, output } = startHost(options)
  let ended = false
  void exited.then(() => (ended = true))
  const stop = async () => {
    host.kill('SIGTERM')
    const late = setTimeout(() => host.kill('SIGKILL'), 10_000)
    await exited
    clearTimeout(late)
    // A browser whose host ended at once still writes for a moment.
    if (!options.dataDir) await rm(folder, { recursive: true, force: true, maxRetries: 10 })
  }
  try {
    const portFile = join(folder, 'browser', 'DevToolsActivePort')
    const address = await eventually(() => {
      if (ended) throw new Error(`The host ended:\n${output()}`)
      if (!output().includes('Initialization completed') || !existsSync(portFile)) return false
      const [port, path] = readFileSync(portFile, 'utf8').split('\n')
      return path && `ws://127.0.0.1:${port}${path}`
    }, 'the application to start')
    const browser = await puppeteer.connect({ browserWSEndpoint: address, defaultViewport: null })
    const page = await eventually(
      async () => (await browser.pages()).find((each) => each.url().includes('/ui/')),
      'the main window',
    )
    await page.waitForFunction(() => document.readyState === 'complete')
    const disconnectAndStop = async () => {
      await browser.disconnect().catch(() => {})
      await stop()
    }
    return {
      browser,
      page,
      dataDir: folder,
      output,
      exited,
      pid: host.pid!,
      stop: disconnectAndStop,
    }
  } catch (error) {
    await stop()
    throw new Error(`${(error as Error).message}\n${output()}`, { cause: error })
  }
}
