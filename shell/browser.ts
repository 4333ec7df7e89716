import { spawn, type ChildProcess } from 'node:child_process'
import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as delay } from 'node:timers/promises'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import { findBrowser } from './browserPath.js'
import { browserArguments, prepareProfile } from './browserSetup'
import { hasDisplay } from './hasDisplay'
import { chineseLocale } from './locale'
import { fromDevServer, newPageAddress } from './pages'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

/** One page of the browser, driven over the debugging pipe. */
export interface Page {
  id: string
  send<T extends keyof Commands>(
    method: T,
    params?: Commands[T]['paramsType'][0],
  ): Promise<Commands[T]['returnType']>
  on<T extends keyof Events>(event: T, listener: (params: Events[T][0]) => void): void
}

interface Message {
  id?: number
  method?: string
  params?: unknown
  sessionId?: string
  result?: unknown
  error?: { message: string }
}

interface Call {
  method: string
  resolve(result: never): void
  reject(error: Error): void
}

interface Browser {
  process: ChildProcess
  send: Page['send']
  exited: Promise<number | null>
  /** Asked to close, it has not crashed, however it ends. */
  closing?: boolean
}

interface BrowserEvents {
  started: []
  pageCrashed: [id: string, details: { reason: string; exitCode: number }]
  pageClosed: [id: string]
  /** The browser ended by itself, with all its pages. */
  crashed: [exitCode: number]
  /** Somebody opened a page that the host did not ask for; it is closed again at once. */
  uninvited: []
  downloadStarted: [Events['Browser.downloadWillBegin'][0]]
  downloadProgress: [Events['Browser.downloadProgress'][0]]
}

export const browserEvents = new EventEmitter<BrowserEvents>()

/** An old computer that starts the till at log-in has much else to do. */
const OPEN_TIMEOUT = 60_000

let pagesPort = 0
let running: Browser | undefined
// One that is still starting would outlive a failed host, and keep the profile from the next.
process.once('exit', () => running?.process.kill())
const sessions = new Map<string, { id: string; events: EventEmitter }>()
const expected = new Map<string, (page: Page) => void>()

export const browserIsRunning = (): boolean => running !== undefined

/** Where the browser finds our pages; told once, before the first window. */
export const usePagesPort = (port: number): void => void (pagesPort = port)

/** The program that shows the pages; raises when there is none. */
export function browserProgram(): string {
  const path = findBrowser()
  if (!path)
    throw new Error('未找到浏览器，请安装 Google Chrome、Microsoft Edge 或 Chromium 后重试')
  return path
}

function launch(): Browser {
  prepareProfile()
  const child = spawn(
    browserProgram(),
    [...browserArguments(pagesPort), '--remote-debugging-pipe', '--no-startup-window'],
    { env: chineseLocale(), stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] },
  )
  const [, , , commands, answers] = child.stdio as unknown as [null, null, null, Writable, Readable]
  const calls = new Map<number, Call>()
  let lastId = 0

  const sendTo =
    (sessionId?: string): Page['send'] =>
    (method, params) =>
      new Promise((resolve, reject) => {
        if (running !== browser) return reject(new Error('浏览器已关闭'))
        lastId += 1
        calls.set(lastId, { method, resolve, reject })
        commands.write(`${JSON.stringify({ id: lastId, method, params, sessionId })}\0`)
      })

  const receive = (message: Message) => {
    if (message.id !== undefined) {
      const call = calls.get(message.id)
      calls.delete(message.id)
      if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`))
      else call?.resolve(message.result as never)
    } else if (message.sessionId) {
      sessions.get(message.sessionId)?.events.emit(message.method!, message.params)
    } else {
      receiveFromBrowser(message.method!, message.params, sendTo)
    }
  }

  const parts: Buffer[] = []
  answers.on('data', (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      parts.push(chunk.subarray(start, end))
      const text = Buffer.concat(parts).toString()
      parts.length = 0
      start = end + 1
      receive(JSON.parse(text))
    }
    if (start < chunk.length) parts.push(chunk.subarray(start))
  })
  // The end of the process is what counts; a broken pipe only announces it.
  commands.on('error', () => {})
  answers.on('error', () => {})

  const exited = new Promise<number | null>((resolve) => {
    const end = () => {
      resolve(child.exitCode)
      if (running !== browser) return
      running = undefined
      for (const { reject } of calls.values()) reject(new Error('浏览器已关闭'))
      const lost = [...sessions.values()]
      sessions.clear()
      if (child.exitCode !== 0 && lost.length && !browser.closing)
        browserEvents.emit('crashed', child.exitCode ?? -1)
      for (const { id } of lost) browserEvents.emit('pageClosed', id)
    }
    child.once('exit', end)
    child.once('error', end)
  })
  const browser: Browser = { process: child, send: sendTo(), exited }
  return browser
}

const isTools = ({ url }: { url: string }) => url.startsWith('devtools:')

/** Their console reaches the bridge, and no script can keep their keys from a page that has none. */
const isForbiddenTools = (target: { url: string }) => isTools(target) && !fromDevServer

function receiveFromBrowser(
  method: string,
  params: unknown,
  sendTo: (sessionId: string) => Page['send'],
): void {
  if (method === 'Target.attachedToTarget') {
    const { sessionId, targetInfo } = params as Events['Target.attachedToTarget'][0]
    const send = sendTo(sessionId)
    const opened = expected.get(targetInfo.url)
    if (!opened) {
      if (isForbiddenTools(targetInfo)) return
      // A page that waits for its start would hold up the one that opened it.
      send('Runtime.runIfWaitingForDebugger').catch(() => {})
      if (isTools(targetInfo)) return
      send('Page.close').catch(() => {})
      browserEvents.emit('uninvited')
      return
    }
    expected.delete(targetInfo.url)
    const events = new EventEmitter()
    sessions.set(sessionId, { id: targetInfo.targetId, events })
    opened({ id: targetInfo.targetId, send, on: (event, listener) => events.on(event, listener) })
  } else if (method === 'Target.targetCreated' || method === 'Target.targetInfoChanged') {
    const { targetInfo } = params as Events['Target.targetCreated'][0]
    if (isForbiddenTools(targetInfo))
      sendToBrowser('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => {})
  } else if (method === 'Target.detachedFromTarget') {
    const { sessionId } = params as Events['Target.detachedFromTarget'][0]
    const session = sessions.get(sessionId)
    if (session && sessions.delete(sessionId)) browserEvents.emit('pageClosed', session.id)
  } else if (method === 'Target.targetCrashed') {
    const { targetId, status, errorCode } = params as Events['Target.targetCrashed'][0]
    browserEvents.emit('pageCrashed', targetId, { reason: status, exitCode: errorCode })
  } else if (method === 'Browser.downloadWillBegin') {
    browserEvents.emit('downloadStarted', params as Events['Browser.downloadWillBegin'][0])
  } else if (method === 'Browser.downloadProgress') {
    browserEvents.emit('downloadProgress', params as Events['Browser.downloadProgress'][0])
  }
}

let versions = { chrome: '', v8: '' }

/** What the browser says of itself, also after its end. */
export const browserVersions = (): { chrome: string; v8: string } => versions

async function attachTo(browser: Browser): Promise<void> {
  const filter = [{ type: 'page' }, { exclude: true }]
  const [{ product, jsVersion }] = await Promise.all([
    browser.send('Browser.getVersion'),
    browser.send('Target.setDiscoverTargets', { discover: true }),
    browser.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter,
    }),
  ])
  versions = { chrome: product.replace(/^.*\//, ''), v8: jsVersion }
}

/** The first that tells of its displays. */
const OLDEST_VERSION = 141

async function refuseOldBrowser(): Promise<void> {
  if (parseInt(versions.chrome) >= OLDEST_VERSION) return
  await closeBrowser()
  throw new Error(
    `浏览器版本过旧：${browserProgram()} 的版本是 ${versions.chrome}，` +
      `本软件需要 ${OLDEST_VERSION} 或更高版本。请更新浏览器后重试`,
  )
}

/** How a start ends while another browser, still closing, has the profile: with or without a window. */
const PROFILE_IN_USE = [0, 21]
/** Also when it can't reach the X server. */
const FAILED = 1

async function start(): Promise<Browser> {
  for (const deadline = Date.now() + OPEN_TIMEOUT; ; await delay(200)) {
    const browser = launch()
    running = browser
    try {
      await attachTo(browser)
    } catch {
      const code = await browser.exited
      // An earlier session's DISPLAY must not keep the till from starting in this one.
      if (code === FAILED && process.env.DISPLAY && process.env.WAYLAND_DISPLAY && !browser.closing)
        delete process.env.DISPLAY
      else if (browser.closing || !PROFILE_IN_USE.includes(code ?? -1) || Date.now() > deadline)
        throw new Error(`浏览器无法启动（退出码 ${code}）`)
      continue
    }
    await refuseOldBrowser()
    browserEvents.emit('started')
    return browser
  }
}

let starting: Promise<Browser> | undefined

/** The browser, started if need be; it has no window until a page is opened. */
const startedBrowser = async (): Promise<Browser> =>
  starting ?? running ?? (starting = start().finally(() => (starting = undefined)))

/** Starts the browser while no page is needed yet; the first page tries again and tells of a failure. */
export const startBrowserAhead = (): void => void startedBrowser().catch(() => {})

let opening: Promise<unknown> = Promise.resolve()
let lastPage = 0

/** Opens a window out of sight, whose page waits with its first document until it is told to run. */
export function openPage(): Promise<Page> {
  const opened = new Promise<Page>((resolve, reject) => {
    const late = setTimeout(() => {
      expected.clear()
      reject(new Error('窗口无法打开'))
    }, OPEN_TIMEOUT)
    void opening
      .then(openNow)
      .then(resolve, reject)
      .finally(() => clearTimeout(late))
  })
  opening = opened.catch(() => {})
  return opened
}

async function openNow(): Promise<Page> {
  const browser = await startedBrowser()
  lastPage += 1
  const address = newPageAddress(lastPage)
  const attached = new Promise<Page>((resolve) => expected.set(address, resolve))
  if (!hasDisplay()) {
    await browser.send('Target.createTarget', { url: address, newWindow: true })
  } else {
    // Only a start of the program opens a window without tabs; it hands over to the running one.
    spawn(browserProgram(), [...browserArguments(pagesPort), `--app=${address}`], {
      env: chineseLocale(),
      stdio: 'ignore',
    }).on('error', () => {})
  }
  return attached
}

export const sendToBrowser: Page['send'] = (method, params) =>
  running ? running.send(method, params) : Promise.reject(new Error('浏览器已关闭'))

/** Closes the browser with everything in it, and waits for its end so that the next can start. */
export async function closeBrowser(): Promise<void> {
  const browser = running
  if (!browser) return
  browser.closing = true
  browser.send('Browser.close').catch(() => {})
  const late = setTimeout(() => browser.process.kill('SIGKILL'), 5000)
  await browser.exited
  clearTimeout(late)
}
