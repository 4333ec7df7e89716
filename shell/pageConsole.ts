import type { Protocol } from 'devtools-protocol'
import type { Page } from './browser'

export interface ConsoleMessage {
  level: 'VERBOSE' | 'INFO' | 'WARNING' | 'ERROR'
  text: string
  source?: string
  line?: number
}

const levels: Record<string, ConsoleMessage['level']> = {
  debug: 'VERBOSE',
  verbose: 'VERBOSE',
  warning: 'WARNING',
  error: 'ERROR',
  assert: 'ERROR',
}
const levelOf = (name: string) => levels[name] ?? 'INFO'

const propertiesOf = ({ properties, subtype, overflow }: Protocol.Runtime.ObjectPreview) => {
  const texts = properties.map(({ name, value = '' }) =>
    subtype === 'array' ? value : `${name}: ${value}`,
  )
  return [...texts, ...(overflow ? ['…'] : [])].join(', ')
}

function textOf({ type, value, description, preview }: Protocol.Runtime.RemoteObject): string {
  if (preview && preview.subtype !== 'error')
    return preview.subtype === 'array' ? `[${propertiesOf(preview)}]` : `{${propertiesOf(preview)}}`
  return type === 'string' ? value : (description ?? String(value))
}

/** Styles are for the browser's own console: a `%c` in the first text, and an argument for each. */
function withoutStyles(args: Protocol.Runtime.RemoteObject[]): Protocol.Runtime.RemoteObject[] {
  const [first, ...rest] = args
  const parts = first?.type === 'string' ? (first.value as string).split('%c') : []
  if (parts.length < 2) return args
  return [{ ...first, value: parts.join('') }, ...rest.slice(parts.length - 1)]
}

/** Hands on what a page writes to its console, its uncaught errors included. */
export function readConsole(page: Page, receive: (message: ConsoleMessage) => void): void {
  page.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    const [frame] = stackTrace?.callFrames ?? []
    receive({
      level: levelOf(type),
      text: withoutStyles(args).map(textOf).join(' '),
      ...(frame && { source: frame.url, line: frame.lineNumber + 1 }),
    })
    // The page would keep every logged object for as long as it lives.
    if (args.some(({ objectId }) => objectId))
      page.send('Runtime.releaseObjectGroup', { objectGroup: 'console' }).catch(() => {})
  })
  page.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
    const { text, exception, url, lineNumber } = exceptionDetails
    receive({
      level: 'ERROR',
      text: [text, exception?.description].filter(Boolean).join(' '),
      source: url,
      line: lineNumber + 1,
    })
  })
  page.on('Log.entryAdded', ({ entry: { level, text, url, lineNumber = 0 } }) =>
    receive({ level: levelOf(level), text, source: url, line: lineNumber + 1 }),
  )
  for (const domain of ['Runtime.enable', 'Log.enable'] as const) page.send(domain).catch(() => {})
}
