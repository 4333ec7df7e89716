import { setTimeout as delay } from 'node:timers/promises'
import { messageOf } from '@/common/error'
import { tillWindows } from '@/host/windows/till'
import { quit, restart } from '@/shell/app'
import { showMessageBox } from '@/shell/dialogs'
import { pageProcesses } from '@/shell/pageGone'
import { keepOpenWhile } from '@/shell/windows'
import { makeErrorLogDir, writeErrorLog, type CrashType } from './errorLogs'
import { uploadErrorLog } from './reportService'

async function showErrorDialog(error: unknown, uploaded: boolean): Promise<void> {
  const fate = uploaded ? '错误日志已自动上传。' : '错误日志已保存在本机。'
  try {
    const answer = await showMessageBox({
      type: 'error',
      title: '应用错误',
      message: '应用遇到了一个错误',
      detail: `错误信息：${messageOf(error)}\n\n${fate}`,
      buttons: ['重启应用', '继续运行', '退出'],
      // A scanner's Enter presses it, and must not end a till that is in use.
      defaultId: tillWindows().length > 0 ? 1 : 0,
      cancelId: 1,
    })
    if (answer === 0) await restart()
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
    await showErrorDialog(error, await Promise.race([uploaded, delay(5000, false)]))
  } catch (failure) {
    console.error('记录和上传错误日志失败:', failure)
  }
}

/** Leaves a crash log of every failure that nothing caught, and of every page that died. */
export function setupErrorHandlers(): void {
  makeErrorLogDir()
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
