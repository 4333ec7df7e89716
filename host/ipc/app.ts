import { sendToAll } from '@/host/bridge/server'
import { getLogPath, readLog } from '@/host/services/diagnostics/readAppLog'
import { syncService } from '@/host/services/sync/syncService'
import { clockAsStarted } from '@/host/utils/clock'
import { openLink, showFolder } from '@/host/utils/open'
import { closeCashierWindow, createCashierWindow } from '@/host/windows/cashier'
import { quit } from '@/shell/app'
import { appDir, appVersion } from '@/shell/build'
import { userDataDir } from '@/shell/paths'
import { answerDone } from './answer'

export const appHandlers = {
  'app:getVersion': () => appVersion,
  'app:getUserDataPath': () => userDataDir(),
  'app:getAppPath': () => appDir,
  'app:getLogPath': getLogPath,
  'app:openLogDirectory': () =>
    answerDone('打开日志目录失败', () => showFolder(userDataDir(), '目录不存在')),
  'app:readLog': readLog,
  'app:clockAsStarted': clockAsStarted,
  'app:quit': quit,
  'shell:openExternal': (address: string) =>
    answerDone('打开外部链接失败', () => openLink(address)),
  'shell:openPath': (path: string) =>
    answerDone('打开文件夹失败', () => showFolder(path, '文件夹不存在')),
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
  'table:changed': () => {
    relay('table:changed', '广播桌台变更失败:')
    syncService.schedulePush(['table'])
  },
}
