import { debugLog, failReady, failStart } from './utils/fatal'
import { startAppLog } from './utils/app-log'
import { app } from '../shell/app'
import { browserProgram, closeBrowser, usePagesPort } from '../shell/browser'
import { acceptDownloads } from '../shell/downloads'
import { becomeOnlyHost } from '../shell/instance'
import { servePages } from '../shell/pages'
import { workDone } from '../shell/windows'
import { initAutoBackup, stopAutoBackup } from './autoBackup'
import { initAutoLaunch } from './autoLaunch'
import { serveBridge } from './bridge/server'
import * as database from './db'
import { handlers } from './ipc'
import { notices } from './ipc/app'
import { checkPrintRecords } from './ipc/print-history'
import { setupErrorHandlers } from './services/errorHandler'
import { stopPeriodicErrorLogUpload } from './services/errorLogUpload'
import { withTimeout } from './utils/timeout'
import { createWindow, showMainWindow } from './windows/main'

async function makeReady(): Promise<void> {
  browserProgram()
  acceptDownloads()
  const { server, port } = await servePages()
  debugLog('[Init] Pages on port', port)
  usePagesPort(port)
  serveBridge(server, { requests: handlers, notices })
  console.log('数据库 IPC 处理器已注册')
}

let started = false

async function start(): Promise<void> {
  console.log('=== App Ready - Starting initialization ===')
  debugLog('[Init] Initializing database...')
  database.init()
  debugLog('[Init] Database initialized successfully')
  checkPrintRecords()
  void initAutoLaunch()
  debugLog('[Init] Auto backup initialized:', initAutoBackup().message)
  await createWindow()
  started = true
  console.log(
    '[Init] Initialization completed (db/sync/onlineOrder/ipc/image/autoLaunch/autoBackup/window)',
  )
}

const LAST_PRINT_WITHIN = 20_000
let ending = false

async function shutDown(): Promise<void> {
  if (ending) return
  ending = true
  // A start from now on waits for the end and takes over.
  app.removeAllListeners('activate')
  await closeBrowser()
  await withTimeout(workDone(), LAST_PRINT_WITHIN, '关闭前的打印').catch(console.warn)
  stopPeriodicErrorLogUpload()
  stopAutoBackup()
  database.close()
  process.exit(0)
}

const endInOrder = () => void shutDown().catch(failStart)

setupErrorHandlers()
app.on('activate', () => started && showMainWindow())
app.on('allClosed', endInOrder)
app.on('quit', endInOrder)
for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, endInOrder)

if (!(await becomeOnlyHost())) process.exit()
startAppLog()
makeReady().then(() => start().catch(failStart), failReady)
