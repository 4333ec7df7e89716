import { closeSync, mkdirSync, openSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { appDir, appVersion, isPackaged } from '@/shell/build'
import { userDataDir } from '@/shell/paths'

const LEVELS = ['log', 'error', 'warn', 'info', 'debug'] as const

export const appLogPath = (): string => join(userDataDir(), 'app.log')

let file: number | undefined
let closed = false

/** An error among the values would be an empty record in JSON. */
function textOf(value: unknown): string {
  if (value instanceof Error) return value.stack ?? String(value)
  if (typeof value !== 'object') return String(value)
  try {
    const inner = (_: string, part: unknown) =>
      part instanceof Error ? { ...part, message: part.message, stack: part.stack } : part
    return JSON.stringify(value, inner, 2) ?? String(value)
  } catch {
    return String(value)
  }
}

/** Written at once, so that the last lines before an end are there; a full disk costs only lines. */
function write(level: string, values: unknown[]): void {
  if (closed) return
  try {
    file ??= openSync(appLogPath(), 'a')
    const message = values.map(textOf).join(' ')
    writeSync(file, `[${level.toUpperCase()} ${new Date().toISOString()}] ${message}\n`)
  } catch {
    // The console still has the line, and the next one tries again.
  }
}

/** Copies every later console line into `app.log`; a development run has only its console. */
export function startAppLog(): void {
  if (!isPackaged) return
  try {
    mkdirSync(userDataDir(), { recursive: true })
  } catch {
    // The database will say what is wrong with the folder.
  }
  for (const level of LEVELS) {
    const print = console[level].bind(console)
    console[level] = (...values: unknown[]) => {
      write(level, values)
      print(...values)
    }
  }
  const facts = {
    version: appVersion,
    shell: appVersion,
    node: process.versions.node,
    platform: `${process.platform}/${process.arch}`,
    packaged: isPackaged,
    logFile: appLogPath(),
    userData: userDataDir(),
    appPath: appDir,
    cwd: process.cwd(),
  }
  console.log(`=== Application Started === ${JSON.stringify(facts)}`)
}

export function closeAppLog(): void {
  closed = true
  if (file !== undefined) closeSync(file)
  file = undefined
}
