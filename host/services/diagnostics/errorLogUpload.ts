import { messageOf } from '@/common/error'
import { debugLog } from '@/host/utils/log'
import { getErrorLogs } from './errorLogs'
import { checkNetwork, uploadErrorLog } from './reportService'

const EVERY = 3 * 60 * 60 * 1000
const NEWEST = 5

let timer: NodeJS.Timeout | undefined

/** Sends the newest crash logs again: of a fatal failure, nothing was sent at the time. */
async function uploadNewestErrorLogs(): Promise<void> {
  debugLog('[ErrorLog] 执行定期错误日志上报...')
  const network = await checkNetwork()
  if (!network.success) return debugLog('[ErrorLog] 网络未连接，跳过错误日志上报')
  const logs = getErrorLogs().slice(0, NEWEST)
  if (logs.length === 0) return debugLog('[ErrorLog] 没有错误日志需要上报')
  let sent = 0
  for (const { path, filename } of logs) {
    const { success, message } = await uploadErrorLog(path)
    if (!success) {
      console.error('[ErrorLog] 错误日志上报失败:', filename, message)
      continue
    }
    sent += 1
    debugLog('[ErrorLog] 错误日志上报成功:', filename)
  }
  debugLog(`[ErrorLog] 定期上报完成，成功上报 ${sent}/${logs.length} 个错误日志`)
}

/** Called whenever the main window has loaded; only the first time of a run counts. */
export function startPeriodicErrorLogUpload(): void {
  timer ??= setTimeout(() => {
    debugLog('[ErrorLog] 启动定期错误日志上报（每3小时一次）')
    const failed = (error: unknown) =>
      console.error('[ErrorLog] 定期错误日志上报失败:', messageOf(error))
    timer = setInterval(() => void uploadNewestErrorLogs().catch(failed), EVERY)
  }, 3000)
}

export function stopPeriodicErrorLogUpload(): void {
  clearTimeout(timer)
  debugLog('[ErrorLog] 已停止定期错误日志上报')
}
