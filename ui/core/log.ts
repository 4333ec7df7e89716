/**
 * Makes loggers that print to the console behind a prefix of time, level and module. Their
 * printing methods all go through `write`, which drops whatever ranks below `lowest`. The rank is
 * the position in this array, so the order here matters: in production `debug` at 0 is below
 * `info` at 1 and is not printed.
 */
const levels = ['debug', 'info', 'warn', 'error'] as const
type Level = (typeof levels)[number]

const colours: Record<Level, string> = {
  debug: '#6b7280',
  info: '#1d5fbf',
  warn: '#b45309',
  error: '#b91c1c',
}

const lowest: Level = import.meta.env.PROD ? 'info' : 'debug'

function write(level: Level, module: string, values: unknown[]) {
  if (levels.indexOf(level) < levels.indexOf(lowest)) return
  const prefix = [new Date().toLocaleTimeString('zh-CN', { hour12: false }), level.toUpperCase()]
  // Without a module name the prefix ends after the level, so no empty brackets appear.
  if (module) prefix.push(module)
  const text = prefix.map((part) => `[${part}]`).join(' ')
  // Installed tills copy the console into a log file, where style marks would only be noise.
  if (import.meta.env.PROD) console[level](text, ...values)
  else console[level](`%c${text}`, `font-weight: bold; color: ${colours[level]}`, ...values)
}

/** The log tells what happened, not how long it took. */
const notMeasured: (label: string) => void = () => {}

export const createLogger = (module = '') => ({
  debug: (...values: unknown[]) => write('debug', module, values),
  info: (...values: unknown[]) => write('info', module, values),
  warn: (...values: unknown[]) => write('warn', module, values),
  error: (...values: unknown[]) => write('error', module, values),
  // Written at debug level, so these marks are missing from production logs.
  enter: (name: string, data: unknown = '') => write('debug', module, [`→ ${name}`, data]),
  exit: (name: string, data: unknown = '') => write('debug', module, [`← ${name}`, data]),
  time: notMeasured,
  timeEnd: notMeasured,
})
