import { existsSync, statSync } from 'node:fs'
import { messageOf } from '@/common/error'
import type { Reply } from '@/host/bridge/reply'
import { sendToAll } from '@/host/bridge/server'
import { appLogPath } from '@/host/utils/appLog'
import { readLastLines } from '@/host/utils/lastLines'
import { closeCashierWindow, createCashierWindow } from '@/host/windows/cashier'
import { appDir, appVersion, isPackaged } from '@/shell/build'
import { openExternal, openFolder } from '@/shell/open'
import { userDataDir } from '@/shell/paths'
import { answerDone } from './answer'

const isFolder = (path: string) => statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false

async function openPath(path: string): Promise<Reply> {
  if (!isFolder(String(path))) return { success: false, error: '文件夹不存在' }
  return answerDone('打开文件夹失败', () => openFolder(path))
}

async function openLogDirectory(): Promise<Reply> {
  if (!isFolder(userDataDir())) return { success: false, error: '目录不存在' }
  return answerDone('打开日志目录失败', () => openFolder(userDataDir()))
}

const OPEN_SCHEMES = ['http:', 'https:', 'mailto:']

async function openLink(address: string): Promise<Reply> {
  const scheme = URL.parse(String(address))?.protocol
  if (scheme && !OPEN_SCHEMES.includes(scheme))
    return { success: false, error: `不允许的链接协议: ${scheme}` }
  return answerDone('打开外部链接失败', () => openExternal(new URL(address).href))
}

function getLogPath() {
  if (!isPackaged) return { logPath: null, exists: false, message: '开发环境下日志输出到控制台' }
  return {
    logPath: appLogPath(),
    exists: existsSync(appLogPath()),
    userDataPath: userDataDir(),
  }
}

const DEFAULT_LINES = 1000
const MOST_LINES = 20_000

async function readLog(limit?: number | string) {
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

export const appHandlers = {
  'app:getVersion': () => appVersion,
  'app:getUserDataPath': () => userDataDir(),
  'app:getAppPath': () => appDir,
  'app:getLogPath': getLogPath,
  'app:openLogDirectory': openLogDirectory,
  'app:readLog': readLog,
  'shell:openExternal': openLink,
  'shell:openPath': openPath,
  'window:openCashierFullscreen': () => answerDone('打开收银台全屏窗口失败', createCashierWindow),
  'window:closeCashierFullscreen': () => answerDone('关闭收银台全屏窗口失败', closeCashierWindow),
}

function relay(channel: 'dish:changed' | 'table:changed', failureLabel: string): void {
  try {
    sendToAll(channel)
  } catch (error) {
    console.error(failureLabel, error)
  }
}

/** What a page tells the host, and the host every window, the sender included. */
export const notices = {
  'dish:changed': () => relay('dish:changed', '广播菜品变更失败:'),
  'table:changed': () => relay('table:changed', '广播桌台变更失败:'),
}
