import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net'
import { browserProgram, startBrowserAhead, usePagesPort } from '@/shell/browser'
import { showBox } from '@/shell/dialogs'
import { acceptDownloads } from '@/shell/downloads'
import { hasDisplay } from '@/shell/hasDisplay'
import { becomeOnlyHost } from '@/shell/instance'
import { servePages } from '@/shell/pages'
import { startAppLog } from './utils/appLog'
import { failReady } from './utils/fatal'
import { debugLog } from './utils/log'

async function startBrowser() {
  browserProgram()
  acceptDownloads()
  const { server, port } = await servePages()
  debugLog('[Init] Pages on port', port)
  usePagesPort(port)
  startBrowserAhead()
  return server
}

// A line that is slow or has a dead address first would lose payments after the default 250 ms.
setDefaultAutoSelectFamilyAttemptTimeout(2000)

const role = await becomeOnlyHost()
if (role === 'shown') console.log('程序已在运行，已显示它的窗口')
if (role === 'busy')
  showBox({
    title: '程序正在启动',
    message: '程序正在启动，或有一个提示窗口等待您处理。请先处理屏幕上的提示，或稍候片刻。',
  })
if (role !== 'only') process.exit()
startAppLog()
if (!hasDisplay()) console.log('未检测到显示器，应用将在后台运行，不显示窗口')
const server = await startBrowser().catch(failReady)
if (server) {
  // The browser takes the longest to start, so the rest of the host loads meanwhile.
  const { start } = await import('./application')
  await start(server)
}
