import { debugLog, failStart } from './utils/fatal'
import { startAppLog } from './utils/app-log'
import { app } from '../shell/app'
import { closeBrowser, usePagesPort } from '../shell/browser'
import { servePages } from '../shell/pages'
import { serveBridge } from './bridge/server'
import { initAutoLaunch } from './autoLaunch'
import * as database from './db'
import { handlers } from './ipc'
import { notices } from './ipc/app'
import { setupErrorHandlers } from './services/errorHandler'
import { stopPeriodicErrorLogUpload } from './services/errorLogUpload'
import { createWindow } from './windows/main'

async function start(): Promise<void> {
  console.log('=== App Ready - Starting initialization ===')
  debugLog('[Init] Initializing database...')
  database.init()
  debugLog('[Init] Database initialized successfully')

  void initAutoLaunch()

  const { server, port } = await servePages()
  usePagesPort(port)
  serveBridge(server, { requests: handlers, notices })

  await createWindow()
  console.log(
    '[Init] Initialization completed (db/sync/onlineOrder/ipc/image/autoLaunch/autoBackup/window)',
  )
}

let ending = false

async function shutDown(): Promise<void> {
  if (ending) return
  ending = true
  stopPeriodicErrorLogUpload()
  await closeBrowser()
  database.close()
  process.exit(0)
}

const endInOrder = () => void shutDown().catch(failStart)

setupErrorHandlers()
startAppLog()
app.on('allClosed', endInOrder)
app.on('quit', endInOrder)
for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, endInOrder)
start().catch(failStart)
