import { dirname, resolve } from 'node:path'
import {
  cleanOldErrorLogs,
  getErrorLogDir,
  getErrorLogs,
} from '@/host/services/diagnostics/errorLogs'
import { checkNetwork, uploadErrorLog, uploadLog } from '@/host/services/diagnostics/reportService'
import { checkForUpdates, getAppVersion } from '@/host/updater'
import { appLogPath } from '@/host/utils/appLog'
import { showFolder } from '@/host/utils/open'
import { isPathSafe } from '@/host/utils/pathGuard'
import { answer, answerData, answerDone } from './answer'

/** A page can have crash logs sent, and no other file of this computer. */
function uploadListedLog(path?: string) {
  const file = resolve(String(path ?? ''))
  if (isPathSafe(dirname(file), getErrorLogDir())) return uploadErrorLog(file)
  return { success: false as const, error: '仅允许上传错误日志目录内的文件' }
}

export const diagnosticsHandlers = {
  'log:upload': () => answer('上传日志失败', () => uploadLog(appLogPath())),
  'log:getErrorLogs': () => ({ success: true as const, logs: getErrorLogs() }),
  'log:uploadError': uploadListedLog,
  'log:cleanOldErrors': cleanOldErrorLogs,
  'log:openErrorLogDir': () =>
    answerDone('打开错误日志目录失败', () => showFolder(getErrorLogDir(), '错误日志目录不存在')),
  'network:check': checkNetwork,
  'updater:check': checkForUpdates,
  'updater:getVersion': () => answerData('获取版本信息失败', getAppVersion),
}
