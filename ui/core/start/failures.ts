import type { App } from 'vue'
import { createLogger } from '@/ui/core/log'

const log = createLogger('App')

const frame = '='.repeat(60)

const stackOf = (error: unknown) => (error instanceof Error ? error.stack : undefined)

/** One console call per failure, so that the log file keeps it together. */
export function report(title: string, details: Record<string, unknown>, write = console.error) {
  const lines = Object.entries(details)
    .filter(([, value]) => value != null && value !== '')
    .map(([name, value]) => `${name}: ${value}`)
  write([frame, title, ...lines, frame].join('\n'))
}

/** The browser's two notices about a size observer that has more to tell in the next frame. */
const harmless = /^ResizeObserver loop/

function catchWindowErrors() {
  window.addEventListener('error', (event) => {
    if (harmless.test(event.message)) {
      event.stopImmediatePropagation()
      event.preventDefault()
      return
    }
    report('=== Global Error ===', {
      Message: event.message,
      Filename: event.filename,
      Line: `${event.lineno} Column: ${event.colno}`,
      Error: event.error,
      Stack: stackOf(event.error),
    })
  })
  window.addEventListener('unhandledrejection', ({ reason }) => {
    report('=== Unhandled Promise Rejection ===', { Reason: reason, Stack: stackOf(reason) })
  })
}

function traceRequests() {
  const { fetch } = window
  window.fetch = async (input, init) => {
    const address = input instanceof Request ? input.url : String(input)
    log.debug('[Fetch]', address)
    try {
      return await fetch(input, init)
    } catch (error) {
      console.error('[Fetch Error]', address, error)
      throw error
    }
  }
}

/** Reports what no page handles itself; nothing here stops the application. */
export function watchWindow() {
  catchWindowErrors()
  traceRequests()
}

export function watchComponents(app: App) {
  app.config.errorHandler = (error, component, info) => {
    report('=== Component Error ===', {
      Message: error,
      Stack: stackOf(error),
      Info: info,
      Component: component?.$options.name ?? component?.$options.__name ?? 'Unknown',
    })
  }
  app.config.warnHandler = (message, component, trace) => {
    report('=== Component Warning ===', {
      Message: message,
      Component: component?.$options.name ?? component?.$options.__name ?? 'Unknown',
      Trace: trace,
    })
  }
}

/** Says on the bare page why the application could not start. */
export function showStartFailure(error: unknown) {
  report('=== Application Mount Failed ===', { Error: error, Stack: stackOf(error) })
  const element = (tag: string, text: string) => {
    const made = document.createElement(tag)
    made.textContent = text
    return made
  }
  document.body.replaceChildren(
    element('h1', '应用启动失败 / Application Failed to Start'),
    element(
      'p',
      '请按 Ctrl+Shift+I 打开开发者工具查看详情 / Press Ctrl+Shift+I to open the developer tools for details',
    ),
    element('h2', '错误信息 / Error Details:'),
    element('pre', stackOf(error) ?? String(error)),
    element('h2', '环境信息 / Environment:'),
    element(
      'pre',
      [
        `User Agent: ${navigator.userAgent}`,
        `Window Size: ${innerWidth} x ${innerHeight}`,
        `Bridge: ${'mensaro' in window}`,
        `Timestamp: ${new Date().toISOString()}`,
      ].join('\n'),
    ),
  )
}
