import { mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { inspect } from 'node:util'
import { messageOf } from '@/common/error'
import { quit, restart } from '@/shell/app'
import { browserVersions } from '@/shell/browser'
import { appVersion } from '@/shell/build'
import { showMessageBox } from '@/shell/dialogs'
import { pageProcesses } from '@/shell/pageGone'
import { userDataDir } from '@/shell/paths'
import { keepOpenWhile } from '@/shell/windows'
import { uploadErrorLog } from './reportService'

type CrashType = 'UnhandledRejection' | 'UncaughtException' | 'RenderProcessGone'

export const getErrorLogDir = (): string => join(userDataDir(), 'logs', 'errors')

function writeErrorLog(type: CrashType, error: unknown): string {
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

async function offerRestart(error: unknown, uploaded: boolean): Promise<void> {
  const fate = uploaded ? '错误日志已自动上传。' : '错误日志已保存在本机。'
  try {
    const answer = await showMessageBox({
      type: 'error',
      title: '应用错误',
      message: '应用遇到了一个错误',
      detail: `错误信息：${messageOf(error)}\n\n${fate}`,
      buttons: ['重启应用', '继续运行', '退出'],
      defaultId: 0,
      cancelId: 1,
    })
    if (answer === 0) restart()
    if (answer === 2) quit()
  } catch (failure) {
    console.error('显示错误对话框失败:', failure)
  }
}

async function upload(path: string): Promise<boolean> {
  const { success, message } = await uploadErrorLog(path)
  if (success) console.log(message)
  else console.error('错误日志上传失败:', message)
  return success
}

async function logAndUploadError(type: CrashType, error: unknown): Promise<void> {
  try {
    const uploaded = upload(writeErrorLog(type, error))
    if (type !== 'RenderProcessGone') return
    // A slow network must not keep anybody waiting before a dead page.
    await offerRestart(error, await Promise.race([uploaded, delay(5000, false)]))
  } catch (failure) {
    console.error('记录和上传错误日志失败:', failure)
  }
}

/** Leaves a crash log of every failure that nothing caught, and of every page that died. */
export function setupErrorHandlers(): void {
  try {
    if (mkdirSync(getErrorLogDir(), { recursive: true }))
      console.log('错误日志目录已创建:', getErrorLogDir())
  } catch (error) {
    console.error('创建错误日志目录失败:', error)
  }
  process.on('unhandledRejection', (reason) => {
    console.error('未处理的Promise拒绝:', reason)
    void logAndUploadError('UnhandledRejection', reason)
  })
  process.on('uncaughtException', (error) => {
    console.error('未捕获的异常:', error)
    void logAndUploadError('UncaughtException', error)
  })
  pageProcesses.on('gone', (details) => {
    console.error('渲染进程崩溃:', details)
    const error = `页面进程已终止（${details.reason}，退出码 ${details.exitCode}）`
    // The dead page may have been the last, and the question still needs its answer.
    void keepOpenWhile(logAndUploadError('RenderProcessGone', error))
  })
  console.log('全局错误处理器已设置')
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

const DAY = 24 * 60 * 60 * 1000

/** An emptied field, or anything else that is no count of days, keeps the usual 30 days. */
export function cleanOldErrorLogs(daysToKeep?: number | string | null) {
  try {
    const days = Number.parseFloat(String(daysToKeep))
    const oldest = Date.now() - (days >= 0 ? days : 30) * DAY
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
