import { showBox } from '@/shell/dialogs'
import { appLogPath, closeAppLog } from './appLog'

function safeConsoleError(...values: unknown[]): void {
  try {
    console.error(...values)
  } catch {
    // A till that cannot write its log still has to end in order.
  }
}

function messageOf(error: unknown): string {
  try {
    return (error instanceof Error && error.message) || String(error)
  } catch {
    return '未知错误'
  }
}

const stackOf = (error: unknown) => (error instanceof Error ? error.stack : undefined)

/** Ends the process once the other listeners of the same failure have had their turn. */
function fatalExit(code = 1): void {
  closeAppLog()
  setImmediate(() => process.exit(code))
}

function showFatalAndExit(title: string, detail: string): void {
  safeConsoleError('=== Initialization Error ===')
  safeConsoleError(detail)
  try {
    showBox({ type: 'error', title, message: detail })
  } catch (error) {
    safeConsoleError('错误弹窗显示失败:', error)
  }
  fatalExit(1)
}

const TITLE = '软件启动失败'

const detailOf = (sentence: string, error: unknown) =>
  [sentence, '', `错误信息：${messageOf(error)}`, ''].join('\n')

const withLogFile = (detail: string) =>
  `${detail}\n日志文件：${appLogPath()}\n请联系技术支持并提供上述日志文件。`

function logBanner(headline: string, error: unknown): void {
  const line = '===================================='
  for (const values of [
    [line],
    [headline],
    [line],
    ['Error:', error],
    ['Stack:', stackOf(error)],
    [line],
  ])
    safeConsoleError(...values)
}

/** Ends a start-up in which a step failed; the user may need other words than the log. */
export function failStart(error: unknown, told = error): void {
  logBanner('=== Initialization Error ===', error)
  showFatalAndExit(TITLE, withLogFile(detailOf('软件初始化失败，无法继续运行。', told)))
}

/** Ends a start-up on a computer that cannot show any window. */
export function failReady(error: unknown): void {
  logBanner('=== App Ready Failed ===', error)
  const detail = detailOf('软件启动环境初始化失败，无法继续运行。', error)
  showFatalAndExit(TITLE, `${detail}\n请联系技术支持。`)
}

process.on('uncaughtException', (error) => {
  safeConsoleError('未捕获异常:', stackOf(error) ?? messageOf(error))
  showFatalAndExit(TITLE, withLogFile(detailOf('软件发生未处理的错误，无法继续运行。', error)))
})
process.on('unhandledRejection', (reason) => {
  safeConsoleError('未处理的 Promise 拒绝:', reason)
})
// A closed terminal must not end the till.
process.stdout.on('error', () => {})
process.stderr.on('error', () => {})
