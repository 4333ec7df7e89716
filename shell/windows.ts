import { randomBytes } from 'node:crypto'
import { EventEmitter } from 'node:events'
import type { Protocol } from 'devtools-protocol'
import { app } from './app'
import { browserEvents, browserIsRunning, openPage, sendToBrowser, type Page } from './browser'
import { keepOnTop } from './onTop'
import { readConsole, type ConsoleMessage } from './pageConsole'
import { pageProcesses, type PageGone } from './pageGone'
import { isNewPage } from './pages'

export interface Bounds {
  x: number
  y: number
  width: number
  height: number
}

interface LoadFailure {
  code: string
  description: string
  address: string
  mainFrame: boolean
}

interface WindowEvents {
  /** Told once: the page has painted or, where the hidden window leaves no room for that, loaded. */
  ready: []
  loading: []
  navigating: [{ address: string; inPlace: boolean; mainFrame: boolean }]
  domReady: []
  loaded: []
  failed: [LoadFailure]
  console: [ConsoleMessage]
  gone: [PageGone]
  unresponsive: []
  responsive: []
  closed: []
}

type WindowState = 'normal' | 'maximized' | 'fullscreen'

const LOOK_EVERY = 5000
const HANGS_AFTER = 15_000
const SETTLED_AFTER = 300
const CLOSE_AGAIN_AFTER = 1000

const windows = new Map<string, AppWindow>()
const work = new Set<Promise<unknown>>()

export const openWindows = (): AppWindow[] => [...windows.values()]

function announceAllClosed(): void {
  if (windows.size > 0 || work.size > 0) return
  // On a Mac an application outlives its windows until somebody ends it.
  if (process.platform === 'darwin' && browserIsRunning()) return
  app.emit('allClosed')
}

/** Counts as an open window while the work runs, so that the last receipt is still printed. */
export async function keepOpenWhile<T>(task: Promise<T>): Promise<T> {
  work.add(task)
  try {
    return await task
  } finally {
    work.delete(task)
    announceAllClosed()
  }
}

/** Settles when everything that keeps the application open has ended. */
export const workDone = (): Promise<unknown> => Promise.allSettled(work)

/** An address without its query and its route. */
const documentOf = (address: string) => address.replace(/[?#].*/s, '')

function reportGone(window: AppWindow, details: PageGone): void {
  window.emit('gone', details)
  pageProcesses.emit('gone', details)
}

/** A window of the application: out of sight until it is shown. */
export class AppWindow extends EventEmitter<WindowEvents> {
  /** Proves to the host that a request comes from this window. */
  readonly secret = randomBytes(24).toString('base64url')
  isVisible = false
  isClosed = false
  private bounds: Bounds | undefined
  private state: WindowState = 'normal'
  private leastSize = { width: 0, height: 0 }
  /** The only document that may come into this window: the one that the host loaded. */
  private ownDocument = ''
  private document = ''
  private isReady = false
  /** What has to be in place before the first document. */
  private readonly preparations: Promise<unknown>[] = []

  constructor(readonly page: Page) {
    super()
    windows.set(page.id, this)
    this.prepare('Page.enable')
    this.prepare('Page.setLifecycleEventsEnabled', { enabled: true })
    this.prepare('Fetch.enable', { patterns: [{ resourceType: 'Document' }] })
    page.on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) =>
      this.emit('navigating', {
        address: url,
        inPlace: navigationType === 'sameDocument',
        mainFrame: frameId === page.id,
      }),
    )
    page.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return
      // The browser's own error page stands for a document that did not come.
      const isPage = !frame.unreachableUrl && !isNewPage(frame.url)
      this.document = isPage ? frame.loaderId : ''
    })
    page.on('Page.lifecycleEvent', ({ name, loaderId }) => {
      if (loaderId !== this.document) return
      if (name === 'DOMContentLoaded') this.emit('domReady')
      if (name === 'load') this.emit('loaded')
      if ((name === 'firstContentfulPaint' || name === 'load') && !this.isReady) {
        this.isReady = true
        this.emit('ready')
      }
    })
    page.on('Fetch.requestPaused', ({ requestId, request }) => {
      // A refusal without an error page: the page that stands there stays.
      if (documentOf(request.url) === this.ownDocument)
        this.tell('Fetch.continueRequest', { requestId })
      else this.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    })
    this.watchForHanging()
    this.watchShape()
  }

  /** Sends a command whose failure only means that the window has closed meanwhile. */
  tell: (...command: Parameters<Page['send']>) => void = (...command) => {
    this.page.send(...command).catch(() => {})
  }

  private prepare: (...command: Parameters<Page['send']>) => void = (...command) => {
    const done = this.page.send(...command)
    done.catch(() => {})
    this.preparations.push(done)
  }

  /** Runs a script in every later page of this window, before the page's own scripts. */
  inject(source: string): void {
    this.prepare('Page.addScriptToEvaluateOnNewDocument', { source })
  }

  async load(address: string): Promise<void> {
    this.ownDocument = documentOf(address)
    this.emit('loading')
    await Promise.all(this.preparations)
    const loading = this.page.send('Page.navigate', { url: address })
    // A new page has waited, so that whatever was injected is there before its first document.
    this.tell('Runtime.runIfWaitingForDebugger')
    const { errorText } = await loading
    if (errorText)
      this.emit('failed', {
        code: errorText.replace(/^net::/, ''),
        description: errorText,
        address,
        mainFrame: true,
      })
  }

  /** Where the window stands when it is shown in its normal size. */
  place(bounds: Bounds): void {
    this.bounds = bounds
    if (this.isVisible) this.arrange()
  }

  /** Whether the middle of the window lies there. */
  async isWithin({ x, y, width, height }: Bounds): Promise<boolean> {
    const { bounds } = await this.page.send('Browser.getWindowForTarget')
    const { left = 0, top = 0, width: ownWidth = 0, height: ownHeight = 0 } = bounds
    const middle = { x: left + ownWidth / 2 - x, y: top + ownHeight / 2 - y }
    return middle.x >= 0 && middle.x < width && middle.y >= 0 && middle.y < height
  }

  keepAtLeast(width: number, height: number): void {
    this.leastSize = { width, height }
  }

  show(state: WindowState = 'normal'): void {
    if (this.isVisible && state === this.state) return
    this.isVisible = true
    this.state = state
    this.arrange()
  }

  /** Brings the window before the user, also when it was minimised. */
  focus(): void {
    this.page
      .send('Browser.getWindowForTarget')
      .then(({ bounds }) => {
        if (bounds.windowState === 'minimized') this.arrange()
        this.tell('Page.bringToFront')
      })
      .catch(() => {})
  }

  /** Covers a whole display, above other programs, and leaves the focus with the till. */
  showOn(display: { bounds: Bounds }): void {
    this.place(display.bounds)
    this.show('fullscreen')
    this.keepOnTop().catch(() => {})
    openWindows()
      .findLast((window) => window !== this && window.isVisible)
      ?.focus()
  }

  /** From now on, what the page writes to its console arrives as `console`. */
  watchConsole(): void {
    readConsole(this.page, (message) => this.emit('console', message))
  }

  openDevTools(): void {
    // Their window starts out of sight like every other.
    const bounds = { left: 100, top: 100, width: 1000, height: 600 }
    sendToBrowser('Target.openDevTools', { targetId: this.page.id })
      .then((tools) => sendToBrowser('Browser.getWindowForTarget', tools))
      .then(({ windowId }) => sendToBrowser('Browser.setWindowBounds', { windowId, bounds }))
      .catch(() => {})
  }

  /** Asks until the window has gone: the browser forgets a close while a document is on its way. */
  close(): void {
    if (this.isClosed) return
    const ask = () =>
      void sendToBrowser('Target.closeTarget', { targetId: this.page.id }).catch(() => {})
    ask()
    const asking = setInterval(ask, CLOSE_AGAIN_AFTER)
    this.once('closed', () => clearInterval(asking))
  }

  private async keepOnTop(): Promise<void> {
    const { targetInfo } = await this.page.send('Target.getTargetInfo')
    keepOnTop(targetInfo.title)
  }

  /** A page that does not even answer is busy for too long, or for ever. */
  private watchForHanging(): void {
    let askedAt: number | undefined
    let hangs = false
    const look = setInterval(() => {
      if (askedAt !== undefined) {
        if (hangs || Date.now() - askedAt < HANGS_AFTER) return
        hangs = true
        this.emit('unresponsive')
        return
      }
      askedAt = Date.now()
      const answered = () => {
        askedAt = undefined
        if (hangs) this.emit('responsive')
        hangs = false
      }
      // Between two documents the answer is an error, and says nothing.
      const askAgain = () => (askedAt = undefined)
      this.page.send('Runtime.evaluate', { expression: '0' }).then(answered, askAgain)
    }, LOOK_EVERY)
    this.once('gone', () => clearInterval(look))
    this.once('closed', () => clearInterval(look))
  }

  /** The browser knows no least size, and a held Escape ends full screen: both are undone after. */
  private watchShape(): void {
    let settled: NodeJS.Timeout | undefined
    this.page.on('Page.frameResized', () => {
      clearTimeout(settled)
      settled = setTimeout(() => void this.restoreShape().catch(() => {}), SETTLED_AFTER)
    })
  }

  private async restoreShape(): Promise<void> {
    if (!this.isVisible) return
    const { bounds } = await this.page.send('Browser.getWindowForTarget')
    const { windowState, width = 0, height = 0 } = bounds
    if (windowState === 'minimized' || windowState === 'fullscreen') return
    if (this.state === 'fullscreen') return this.arrange()
    const least = this.leastSize
    if (windowState === 'normal' && (width < least.width || height < least.height))
      this.setBounds({
        width: Math.max(width, least.width),
        height: Math.max(height, least.height),
      })
  }

  private arrange(): void {
    const bounds = this.bounds
    const { x: left, y: top, width, height } = bounds ?? { x: 0, y: 0, width: 1200, height: 700 }
    this.setBounds({ left, top, width, height, windowState: 'normal' })
    if (this.state !== 'normal') this.setBounds({ windowState: this.state })
  }

  private setBounds(bounds: Protocol.Browser.Bounds): void {
    this.page
      .send('Browser.getWindowForTarget')
      .then(({ windowId }) => this.page.send('Browser.setWindowBounds', { windowId, bounds }))
      .catch(() => {})
  }
}

browserEvents.on('pageCrashed', (id, details) => {
  const window = windows.get(id)
  if (window) reportGone(window, details)
})

browserEvents.on('crashed', (exitCode) => {
  const [window] = windows.values()
  reportGone(window, { reason: 'browser-crashed', exitCode })
})

browserEvents.on('pageClosed', (id) => {
  const window = windows.get(id)
  if (!window) return
  windows.delete(id)
  window.isClosed = true
  window.emit('closed')
  announceAllClosed()
})

browserEvents.on('uninvited', () => {
  if (windows.size === 0) app.emit('activate')
})

export const openWindow = async (): Promise<AppWindow> => new AppWindow(await openPage())
