import { isPackaged } from '@/shell/build'

export const LOG_LEVELS = { DEBUG: 0, INFO: 1, WARN: 2, ERROR: 3, NONE: 4 } as const

const threshold = isPackaged ? LOG_LEVELS.WARN : LOG_LEVELS.DEBUG

/** A module's logger: its lines carry level, time and the module's name. */
export function createLogger(moduleName: string) {
  const at =
    (level: 'DEBUG' | 'INFO' | 'WARN' | 'ERROR') =>
    (...values: unknown[]): void => {
      if (LOG_LEVELS[level] < threshold) return
      const prefix = `[${level}] [${new Date().toISOString()}] [${moduleName}]`
      console[level.toLowerCase() as 'debug' | 'info' | 'warn' | 'error'](prefix, ...values)
    }
  const debug = at('DEBUG')
  return {
    debug,
    info: at('INFO'),
    warn: at('WARN'),
    error: at('ERROR'),
    enter: (name: string, data: unknown = '') => debug(`→ ${name}`, data),
    exit: (name: string, data: unknown = '') => debug(`← ${name}`, data),
  }
}

export const isDebugging = (): boolean => !isPackaged || process.env.MENSARO_DEBUG === 'true'

/** A line about start-up and windows, for those who look for a fault there. */
export function debugLog(...values: unknown[]): void {
  if (isDebugging()) console.log(...values)
}
