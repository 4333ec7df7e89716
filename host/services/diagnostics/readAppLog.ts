import { existsSync } from 'node:fs'
import { messageOf } from '@/common/error'
import { appLogPath } from '@/host/utils/appLog'
import { readLastLines } from '@/host/utils/lastLines'
import { isPackaged } from '@/shell/build'
import { userDataDir } from '@/shell/paths'

export function getLogPath() {
  if (!isPackaged) return { logPath: null, exists: false, message: '开发环境下日志输出到控制台' }
  return {
    logPath: appLogPath(),
    exists: existsSync(appLogPath()),
    userDataPath: userDataDir(),
  }
}

const DEFAULT_LINES = 1000
const MOST_LINES = 20_000

export async function readLog(limit?: number | string) {
  if (!isPackaged) return { success: false as const, message: '开发环境下无日志文件' }
  if (!existsSync(appLogPath())) return { success: false as const, message: '日志文件不存在' }
  try {
    const wanted = Number.parseInt(String(limit), 10) || DEFAULT_LINES
    const lines = await readLastLines(appLogPath(), Math.min(Math.max(wanted, 1), MOST_LINES))
    return { success: true as const, ...lines }
  } catch (error) {
    console.error('读取日志失败:', error)
    return { success: false as const, error: messageOf(error) }
  }
}
