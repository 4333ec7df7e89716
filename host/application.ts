import type { Server } from 'node:http'
import { app } from '@/shell/app'
import { closeBrowser } from '@/shell/browser'
import { closeDialogs } from '@/shell/dialogs'
import { workDone } from '@/shell/windows'
import { initAutoBackup, stopAutoBackup } from './autoBackup'
import { initAutoLaunch } from './autoLaunch'
import { serveBridge } from './bridge/server'
import * as database from './db'
import { handlers } from './ipc'
import { notices } from './ipc/app'
import { removeLeftovers } from './services/backup/files'
import { setupErrorHandlers } from './services/diagnostics/errorHandler'
import { stopPeriodicErrorLogUpload } from './services/diagnostics/errorLogUpload'
import { initImageDirs } from './services/images/imageManager'
import { migrateDishDetailImages } from './services/images/upkeep'
import { initDatabase as initPaymentGateway } from './services/payment/tables'
import { checkPrintRecords } from './services/printing/records/tables'
import { onlineOrderService } from './services/sync/inbox/onlineOrderService'
import { syncService } from './services/sync/syncService'
import { debugLog, failStart } from './utils/fatal'
import { withTimeout } from './utils/timeout'
import { createWindow, showMainWindow } from './windows/main'

let started = false

async function initialize(server: Server): Promise<void> {
  console.log('=== App Ready - Starting initialization ===')
  await removeLeftovers().catch(console.warn)
  debugLog('[Init] Initializing database...')
  database.init()
  debugLog('[Init] Database initialized successfully')
  syncService.init()
  onlineOrderService.init()
  checkPrintRecords()
  initPaymentGateway(database.getDb())
  initImageDirs()
  migrateDishDetailImages(database.getDb())
  void initAutoLaunch()
  debugLog('[Init] Auto backup initialized:', initAutoBackup().message)
  console.log('[IPC] 注册自动启动处理器...')
  serveBridge(server, { requests: handlers, notices })
  console.log('[IPC] ✓ 自动启动处理器注册完成')
  console.log('数据库 IPC 处理器已注册')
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
  closeDialogs()
  await withTimeout(workDone(), LAST_PRINT_WITHIN, '关闭前的打印').catch(console.warn)
  stopPeriodicErrorLogUpload()
  stopAutoBackup()
  database.close()
  process.exit(0)
}

const endInOrder = () => void shutDown().catch(failStart)

/** Starts everything in its order, and ends it when the last window has closed. */
export async function start(server: Server): Promise<void> {
  setupErrorHandlers()
  app.on('activate', () => started && showMainWindow())
  app.on('allClosed', endInOrder)
  app.on('quit', endInOrder)
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, endInOrder)
  await initialize(server).catch((error) => {
    // A start that is broken off has not failed.
    if (!ending) failStart(error)
  })
}
