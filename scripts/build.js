import { spawnSync } from 'node:child_process'
import { readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const sources = [
  ...['common', 'customer-display', 'host', 'shell', 'ui'],
  ...['package-lock.json', 'vite.config.ts'],
]
const stamp = 'dist/.built'

/**
 * When a file, or anything in a folder, last changed. A folder's own time tells of what was removed.
 * @param {string} path
 * @returns {number}
 */
function changedAt(path) {
  const stats = statSync(path, { throwIfNoEntry: false })
  if (!stats) return 0
  if (!stats.isDirectory()) return stats.mtimeMs
  return Math.max(stats.mtimeMs, ...readdirSync(path).map((name) => changedAt(join(path, name))))
}

/** Builds the application when its sources have changed since the last time. */
export function build() {
  // Under Vitest the pages get Vue's slow form, which warns; the store must not start on that one.
  const kind = process.env.NODE_ENV || 'production'
  const built = changedAt(stamp)
  const isOfKind = built && readFileSync(stamp, 'utf8') === kind
  if (isOfKind && sources.every((source) => changedAt(source) < built)) return
  console.log('正在构建应用…')
  const started = new Date()
  const { status } = spawnSync(
    process.execPath,
    ['node_modules/vite/bin/vite.js', 'build', '--app', '--logLevel', 'warn'],
    { stdio: ['ignore', 'inherit', 'inherit'] },
  )
  if (status !== 0) {
    console.error('\n构建失败，原因见上。')
    process.exit(1)
  }
  writeFileSync(stamp, kind)
  utimesSync(stamp, started, started)
}

/** Vitest calls this before the tests that drive the application. */
export const setup = build
