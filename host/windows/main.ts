import { readdirSync } from 'node:fs'
import { giveBridge } from '@/host/bridge/server'
import { startPeriodicErrorLogUpload } from '@/host/services/diagnostics/errorLogUpload'
import { syncService } from '@/host/services/sync/syncService'
import { debugLog } from '@/host/utils/log'
import { displays } from '@/shell/displays'
import { fromDevServer, pagesDir, pagesOrigin } from '@/shell/pages'
import { openWindow, type AppWindow, type Bounds } from '@/shell/windows'
import { joinTill, tillWindows } from './till'

const MIN_WIDTH = 1200
const MIN_HEIGHT = 700
const SHOW_WITHIN = 3000

let mainWindow: AppWindow | undefined

export const pageAddress = (route = ''): string => `${pagesOrigin}/ui/${route && `#${route}`}`

/** The middle of the work area; the place comes from the computed size, before the least size. */
export function mainWindowBounds(workArea: { width: number; height: number }): Bounds {
  const width = Math.min(1400, workArea.width - 100)
  const height = Math.min(900, workArea.height - 100)
  return {
    x: Math.floor((workArea.width - width) / 2),
    y: Math.floor((workArea.height - height) / 2),
    width: Math.max(width, MIN_WIDTH),
    height: Math.max(height, MIN_HEIGHT),
  }
}

/** Writes what happens in the page to the host's log. */
function logPage(window: AppWindow): void {
  window.watchConsole()
  window.on('console', ({ level, text, source, line }) => {
    console.log(`[RENDERER-${level}] ${text}`)
    if (source && line) console.log(`  at ${source}:${line}`)
  })
  window.on('gone', (details) => console.error('Render process gone:', details))
  window.on('unresponsive', () => console.error('Render process unresponsive'))
  window.on('responsive', () => console.log('Render process responsive again'))
  window.on('loading', () => debugLog('[WebContents] did-start-loading'))
  window.on('navigating', (navigation) =>
    debugLog('[WebContents] did-start-navigation', navigation),
  )
  window.on('domReady', () => debugLog('[WebContents] dom-ready'))
}

/** For those who look for a page that does not come. */
function logPageSource(): void {
  if (fromDevServer) return console.log('Loading pages from the development server:', pagesOrigin)
  try {
    const entries = readdirSync(pagesDir, { withFileTypes: true })
    debugLog('[Window] Pages in', pagesDir)
    for (const entry of entries) debugLog(`  ${entry.isDirectory() ? 'DIR' : 'FILE'} ${entry.name}`)
  } catch (error) {
    console.error('[Window] Page folder cannot be read:', error)
  }
}

export async function createWindow(): Promise<AppWindow> {
  const window = await openWindow()
  mainWindow = window
  joinTill(window)
  giveBridge(window)
  syncService.setMainWindow(window)
  logPage(window)
  const display = (await displays()).find(({ primary }) => primary)
  debugLog('[Window] Screen:', display)
  const bounds = mainWindowBounds(display?.workArea ?? { width: 1500, height: 1000 })
  debugLog('[Window] Bounds:', bounds)
  window.place(bounds)
  window.keepAtLeast(MIN_WIDTH, MIN_HEIGHT)

  const showMaximised = () => window.show('maximized')
  window.once('ready', () => {
    debugLog('Window ready to show')
    showMaximised()
  })
  window.on('loaded', () => {
    debugLog('[WebContents] did-finish-load')
    if (!window.isVisible) showMaximised()
    if (fromDevServer) window.openDevTools()
    startPeriodicErrorLogUpload()
  })
  window.on('failed', ({ code, description, address, mainFrame }) => {
    console.error('[WebContents] did-fail-load:')
    console.error('  Error code:', code)
    console.error('  Error description:', description)
    console.error('  Validated URL:', address)
    console.error('  Is main frame:', mainFrame)
    if (!window.isVisible) window.show()
  })
  const guard = setTimeout(() => {
    if (window.isVisible) return
    console.warn('Window not shown after 3s, forcing show')
    window.show()
  }, SHOW_WITHIN)
  window.once('closed', () => {
    clearTimeout(guard)
    if (mainWindow === window) mainWindow = undefined
  })
  logPageSource()
  await window.load(pageAddress())
  return window
}

let opening: Promise<AppWindow> | undefined

/** Brings the main window before the user, and makes a new one when it has been closed. */
export function showMainWindow(): void {
  debugLog('[Event] App activated')
  if (mainWindow) {
    // Its page may have crashed.
    if (!tillWindows().includes(mainWindow))
      mainWindow.load(pageAddress()).catch((error) => console.error('主窗口无法加载:', error))
    return mainWindow.focus()
  }
  console.log('[Event] No windows found, creating new window...')
  opening ??= createWindow()
  opening
    .catch((error) => console.error('主窗口无法打开:', error))
    .finally(() => (opening = undefined))
}
