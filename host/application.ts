import type { Server } from 'node:http'
import { app } from '@/shell/app'
import { closeBrowser } from '@/shell/browser'
import { closeDialogs } from '@/shell/dialogs'
import { startIsOver } from '@/shell/runningHost.js'
import { workDone } from '@/shell/windows'
import { initAutoBackup, makeUpOverdueRuns, stopAutoBackup } from './autoBackup'
import { initAutoLaunch } from './autoLaunch'
import * as database from './db'
import { registerHandlers } from './ipc'
import { refuseEmptiedStore, startFailure } from './services/backup/damage'
import { removeLeftovers } from './services/backup/files'
import { setupErrorHandlers } from './services/diagnostics/errorHandler'
import { stopPeriodicErrorLogUpload } from './services/diagnostics/errorLogUpload'
import { initImageDirs } from './services/images/imageManager'
import { migrateDishDetailImages } from './services/images/upkeep'
import { followPendingPayments } from './services/payment/payments'
import { initDatabase as initPaymentGateway } from './services/payment/tables'
import { checkPrintRecords } from './services/printing/records/tables'
import { onlineOrderService } from './services/sync/inbox/onlineOrderService'
import { syncService } from './services/sync/syncService'
import { failStart } from './utils/fatal'
import { debugLog } from './utils/log'
import { withTimeout } from './utils/timeout'
import { createWindow, showMainWindow } from './windows/main'

/** The first page has the computer to itself for a moment. */
const BACKUPS_AFTER = 10_000

let started = false

async function initialize(server: Server): Promise<void> {
  console.log('=== App Ready - Starting initialization ===')
  await removeLeftovers().catch(console.warn)
  debugLog('[Init] Initializing database...')
  refuseEmptiedStore()
  database.init()
  debugLog('[Init] Database initialized successfully')
  syncService.init()
  debugLog('[Init] Sync service initialized')
  onlineOrderService.init()
  debugLog('[Init] Online order inbox initialized')
  checkPrintRecords()
  initPaymentGateway(database.getDb())
  registerHandlers(server)
  debugLog(
    '[Init] All IPC handlers registered (database/printer/print-history/backup/imageManager/payment/autoLaunch/customerScreen/file/paymentGateway)',
  )
  initImageDirs()
  migrateDishDetailImages(database.getDb())
  debugLog('[Init] Image storage initialized')
  void initAutoLaunch().then(({ message }) => debugLog('[Init] Auto launch initialized:', message))
  debugLog('[Init] Auto backup initialized:', initAutoBackup(database.getDb()).message)
  await createWindow()
  started = true
  startIsOver()
  followPendingPayments().catch(console.error)
  setTimeout(() => void makeUpOverdueRuns(), BACKUPS_AFTER)
  console.log(
    '[Init] Initialization completed (db/sync/onlineOrder/ipc/image/autoLaunch/autoBackup/window)',
  )
}

const LAST_PRINT_WITHIN = 20_000
let ending = false

/** Online orders and the gateway end with the process: nothing runs after the database closes. */
async function shutDown(): Promise<void> {
  if (ending) return
  ending = true
  // A start from now on waits for the end and takes over.
  app.removeAllListeners('activate')
  await closeBrowser()
  closeDialogs()
  await withTimeout(workDone(), LAST_PRINT_WITHIN, '关闭前的打印').catch(console.warn)
  await syncService.pushBeforeEnd().catch(console.warn)
  stopPeriodicErrorLogUpload()
  stopAutoBackup()
  database.close()
  process.exit(0)
}

const endInOrder = () => void shutDown().catch(failStart)

/** Starts everything in its order, and ends it when the last window has closed. */
export async function start(server: Server): Promise<void> {
  setupErrorHandlers()
  app.on('activate', () => {
    // A restore has closed the store for good: this start takes the place of the host.
    if (started && !database.getDb().open) endInOrder()
    else if (started) showMainWindow()
  })
  app.on('allClosed', endInOrder)
  app.on('quit', endInOrder)
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, endInOrder)
  await initialize(server).catch((error) => {
    // A start that is broken off has not failed.
    if (!ending) failStart(error, startFailure(error))
  })
}
