import { browserProgram, startBrowserAhead, usePagesPort } from '@/shell/browser'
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

if (!(await becomeOnlyHost())) {
  console.log('程序已在运行，已显示它的窗口')
  process.exit()
}
startAppLog()
if (!hasDisplay()) console.log('未检测到显示器，应用将在后台运行，不显示窗口')
const server = await startBrowser().catch(failReady)
if (server) {
  // The browser takes the longest to start, so the rest of the host loads meanwhile.
  const { start } = await import('./application')
  await start(server)
}
