import { mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { inspect } from 'node:util'
import { messageOf } from '@/common/error'
import { DAY_MS } from '@/common/time'
import { browserVersions } from '@/shell/browser'
import { appVersion } from '@/shell/build'
import { userDataDir } from '@/shell/paths'

export type CrashType = 'UnhandledRejection' | 'UncaughtException' | 'RenderProcessGone'

export const getErrorLogDir = (): string => join(userDataDir(), 'logs', 'errors')

export function makeErrorLogDir(): void {
  try {
    if (mkdirSync(getErrorLogDir(), { recursive: true }))
      console.log('错误日志目录已创建:', getErrorLogDir())
  } catch (error) {
    console.error('创建错误日志目录失败:', error)
  }
}

export function writeErrorLog(type: CrashType, error: unknown): string {
  const timestamp = new Date().toISOString()
  const { stack = '', message = '' } = error instanceof Error ? error : {}
  const record = {
    type,
    timestamp,
    error: error instanceof Error || typeof error === 'string' ? String(error) : inspect(error),
    stack,
    message,
    systemInfo: {
      platform: process.platform,
      arch: process.arch,
      version: appVersion,
      shell: appVersion,
      node: process.versions.node,
      chrome: browserVersions().chrome,
    },
  }
  const path = join(getErrorLogDir(), `error_${type}_${timestamp.replace(/[:.]/g, '-')}.log`)
  writeFileSync(path, JSON.stringify(record, null, 2))
  console.log('错误日志已保存:', path)
  return path
}

/** Newest first. */
export function getErrorLogs() {
  try {
    return readdirSync(getErrorLogDir())
      .filter((name) => name.startsWith('error_') && name.endsWith('.log'))
      .map((filename) => {
        const path = join(getErrorLogDir(), filename)
        const { size, birthtime: created, mtime: modified } = statSync(path)
        return { filename, path, size, created, modified }
      })
      .sort((a, b) => b.created.getTime() - a.created.getTime())
  } catch (error) {
    console.error('获取错误日志列表失败:', error)
    return []
  }
}

/** An emptied field, or anything else that is no count of days, keeps the usual 30 days. */
export function cleanOldErrorLogs(daysToKeep?: number | string | null) {
  try {
    const days = Number.parseFloat(String(daysToKeep))
    const oldest = Date.now() - (days >= 0 ? days : 30) * DAY_MS
    const paths = readdirSync(getErrorLogDir()).map((name) => join(getErrorLogDir(), name))
    const old = paths.filter((path) => statSync(path).mtimeMs < oldest)
    for (const path of old) rmSync(path)
    console.log(`已清理 ${old.length} 个旧错误日志`)
    return { success: true as const, deletedCount: old.length }
  } catch (error) {
    console.error('清理旧错误日志失败:', error)
    return { success: false as const, error: messageOf(error) }
  }
}
