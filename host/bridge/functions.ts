/*
 * Describes each function of a page as plain data: its kind, its channel and, for packed ones, the
 * names of its fields. The client script turns the kind into a working function, while the bridge
 * type reads the same entries at compile time. For that the helpers keep the exact strings,
 * through `as const` and their type parameters; a channel widened to `string` would match no
 * request and be typed as a function without arguments. A new kind therefore needs a builder in
 * the client and, unless it takes no arguments and returns nothing, a branch in the type.
 */
import type { EventChannel } from './events'

/**
 * The one table of what a page finds on `window.mensaro`. The page's object, its type and the
 * lists of channels that `invoke` and `events` admit all come from here.
 */

const request = <C extends string>(channel: C) => ({ kind: 'request', channel }) as const

/** Sends its arguments as one record with these fields. */
const packed = <C extends string, F extends readonly string[]>(channel: C, ...fields: F) =>
  ({ kind: 'packed', channel, fields }) as const

/**
 * Tells the host something without waiting for an answer. The message carries the number 0 and the
 * channel only, so the function takes no arguments, returns nothing and cannot report a failure.
 * The channel must be one of the events, because the same name serves both ways:
 * `dish.notifyChanged` sends `dish:changed`, and `dish.onChanged` listens for it. The host needs
 * an entry for it among its `notices`.
 */
const notice = <C extends EventChannel>(channel: C) => ({ kind: 'notice', channel }) as const

/**
 * Passes on the payload alone, without the delivery object that `events.on` hands over first.
 * Registering returns nothing, so a single listener cannot be taken back; it stays until a remover
 * empties the channel. A page that registers each time it opens has to call the remover when it
 * closes, or each event reaches it several times. A misspelled channel does not compile here,
 * while `request` accepts any string and leaves that to the test that compares the table with the
 * handlers.
 */
const listener = <C extends EventChannel>(channel: C) => ({ kind: 'listener', channel }) as const

/** A listener without payload whose registration returns its own unsubscribe function. */
const subscription = <C extends EventChannel>(channel: C) =>
  ({ kind: 'subscription', channel }) as const

/**
 * Drops every listener of the channel at once, whoever registered it, including those added
 * through `events.on` or a subscription. Two parts of a page that listen on the same channel thus
 * lose their events together. Calling it when nobody listens does nothing.
 */
const remover = <C extends EventChannel>(channel: C) => ({ kind: 'remover', channel }) as const

/**
 * These stand directly on the page's object, as in `mensaro.getVersion()`. A name here must differ
 * from the names of the groups and from `invoke`, `events` and `process`: the client script writes
 * those into the same object afterwards, and the later one would win. The key is what pages call
 * and the channel is what the host answers to, so either can be renamed without the other, as long
 * as its own side follows.
 */
export const topLevelFunctions = {
  getVersion: request('app:getVersion'),
  getUserDataPath: request('app:getUserDataPath'),
  getLogPath: request('app:getLogPath'),
  getAppPath: request('app:getAppPath'),
  openLogDirectory: request('app:openLogDirectory'),
  readLog: request('app:readLog'),
  clockAsStarted: request('app:clockAsStarted'),
  quit: request('app:quit'),
}

/**
 * Each group becomes an object of its own, as in `mensaro.db.query(...)`. The order of packed
 * fields is the order of the arguments: `onlineOrder.reject('7', 'closed')` sends `orderNo: '7'`
 * and `reason: 'closed'`, with the other two undefined. A field put in the middle would shift the
 * arguments of existing callers, so new ones belong at the end. `print.label` and `print.receipt`
 * share one channel, so the handler cannot tell from it which was called. Each listener here has a
 * remover on its channel, while the subscriptions of `dish` and `table` return their own.
 */
export const functionGroups = {
  shell: {
    openExternal: request('shell:openExternal'),
    openPath: request('shell:openPath'),
  },
  window: {
    openCashierFullscreen: request('window:openCashierFullscreen'),
    closeCashierFullscreen: request('window:closeCashierFullscreen'),
  },
  db: {
    query: packed('db:query', 'sql', 'params'),
    run: packed('db:run', 'sql', 'params'),
    get: packed('db:get', 'sql', 'params'),
    transaction: request('db:transaction'),
    generateCustomerNo: request('db:generateCustomerNo'),
    getInfo: request('db:getInfo'),
  },
  print: {
    receipt: request('print:receipt'),
    kitchen: request('print:kitchen'),
    label: request('print:receipt'),
    getPrinters: request('print:getPrinters'),
    checkUSBAvailability: request('print:checkUSBAvailability'),
    getUSBPrinters: request('print:getUSBPrinters'),
    escposReceipt: request('print:escposReceipt'),
    escposKitchen: request('print:escposKitchen'),
    testEscpos: request('print:testEscpos'),
    testEscposDetailed: request('print:testEscposDetailed'),
    testCloud: request('print:testCloud'),
    dispatch: request('print:dispatch'),
    scanNetworkPrinters: request('print:scanNetworkPrinters'),
    testNetworkConnection: request('print:testNetworkConnection'),
    getLocalIPs: request('print:getLocalIPs'),
    onScanProgress: listener('print:scanProgress'),
    removeScanProgressListener: remover('print:scanProgress'),
    discoverAllDevices: request('print:discoverAllDevices'),
    testDeviceConnection: request('print:testDeviceConnection'),
    onDiscoveryLog: listener('print:discoveryLog'),
    onTestLog: listener('print:testLog'),
    removeDiscoveryLogListener: remover('print:discoveryLog'),
    removeTestLogListener: remover('print:testLog'),
    discoverAllDevicesEnhanced: request('print:discoverAllDevicesEnhanced'),
    getWindowsPrintersWMI: request('print:getWindowsPrintersWMI'),
    discoverBonjourPrinters: request('print:discoverBonjourPrinters'),
    testThermalPrinter: request('print:testThermalPrinter'),
    thermalPrint: request('print:thermalPrint'),
    getVendorInfo: request('print:getVendorInfo'),
    getVendorSDKStatus: request('print:getVendorSDKStatus'),
    getVendorDetails: request('print:getVendorDetails'),
    saveVendorConfig: request('print:saveVendorConfig'),
    discoverVendorDevices: request('print:discoverVendorDevices'),
    vendorTestPrint: request('print:vendorTestPrint'),
    getMDNSStatus: request('print:getMDNSStatus'),
    getMDNSInstallGuide: request('print:getMDNSInstallGuide'),
    discoverMDNSPrinters: request('print:discoverMDNSPrinters'),
    sendRawCommands: request('print:sendRawCommands'),
    getHistory: request('print:getHistory'),
    getHistoryStats: request('print:getHistoryStats'),
    addHistory: request('print:addHistory'),
    updateHistory: request('print:updateHistory'),
    cleanHistory: request('print:cleanHistory'),
    addToQueue: request('print:addToQueue'),
    getQueue: request('print:getQueue'),
    updateQueue: request('print:updateQueue'),
    cleanQueue: request('print:cleanQueue'),
    deleteQueue: request('print:deleteQueue'),
    forceCreateTables: request('print:forceCreateTables'),
    diagnoseDatabase: request('print:diagnoseDatabase'),
    rebuildDatabase: request('print:rebuildDatabase'),
  },
  printer: {
    getAllStatus: request('printer:getAllStatus'),
    updateStatus: request('printer:updateStatus'),
  },
  backup: {
    create: request('backup:create'),
    createSql: request('backup:createSql'),
    list: request('backup:list'),
    restore: request('backup:restore'),
    restoreSql: request('backup:restoreSql'),
    delete: request('backup:delete'),
    export: request('backup:export'),
    import: request('backup:import'),
    getDbInfo: request('backup:db-info'),
  },
  autoBackup: {
    getConfig: request('autoBackup:getConfig'),
    updateConfig: request('autoBackup:updateConfig'),
    getFailure: request('autoBackup:getFailure'),
    getStats: request('autoBackup:getStats'),
    trigger: request('autoBackup:trigger'),
    cleanup: request('autoBackup:cleanup'),
  },
  file: {
    selectFile: request('file:select'),
    saveFile: request('file:save'),
  },
  image: {
    select: request('image:select'),
    saveDataURL: request('image:saveDataURL'),
    delete: request('image:delete'),
    getPath: request('image:getPath'),
    copy: request('image:copy'),
    cleanTemp: request('image:cleanTemp'),
    getStorageInfo: request('image:getStorageInfo'),
    readAsDataURL: request('image:readAsDataURL'),
  },
  dish: {
    notifyChanged: notice('dish:changed'),
    onChanged: subscription('dish:changed'),
  },
  table: {
    notifyChanged: notice('table:changed'),
    onChanged: subscription('table:changed'),
  },
  payment: {
    refund: request('payment:refund'),
    queryRefund: request('payment:query-refund'),
    getTransactions: request('payment:get-transactions'),
  },
  paymentGateway: {
    getConfig: request('payment-gateway:get-config'),
    saveConfig: request('payment-gateway:save-config'),
    testConnection: request('payment-gateway:test-connection'),
    createOrder: request('payment-gateway:create-order'),
    micropay: request('payment-gateway:micropay'),
    queryOrder: request('payment-gateway:query-order'),
    closeOrder: request('payment-gateway:close-order'),
    getOrders: request('payment-gateway:get-orders'),
    startPolling: request('payment-gateway:start-polling'),
    stopPolling: request('payment-gateway:stop-polling'),
    onPaymentResult: listener('payment-gateway:payment-result'),
    offPaymentResult: remover('payment-gateway:payment-result'),
    wsConnect: request('payment-gateway:ws-connect'),
    wsDisconnect: request('payment-gateway:ws-disconnect'),
    wsStatus: request('payment-gateway:ws-status'),
    wsBindDevice: request('payment-gateway:ws-bind-device'),
    onWsConnected: listener('ws-connected'),
    onWsDisconnected: listener('ws-disconnected'),
    offWsConnected: remover('ws-connected'),
    offWsDisconnected: remover('ws-disconnected'),
  },
  log: {
    upload: request('log:upload'),
    getErrorLogs: request('log:getErrorLogs'),
    uploadError: request('log:uploadError'),
    cleanOldErrors: request('log:cleanOldErrors'),
    openErrorLogDir: request('log:openErrorLogDir'),
  },
  network: {
    check: request('network:check'),
  },
  updater: {
    checkForUpdates: request('updater:check'),
    getAppVersion: request('updater:getVersion'),
  },
  autoLaunch: {
    set: request('auto-launch:set'),
    get: request('auto-launch:get'),
    getInfo: request('auto-launch:info'),
  },
  customerScreen: {
    getDisplays: request('customer-screen:get-displays'),
    open: request('customer-screen:open'),
    close: request('customer-screen:close'),
    getConfig: request('customer-screen:get-config'),
    updateConfig: request('customer-screen:update-config'),
    getStatus: request('customer-screen:get-status'),
    clearIdleTimer: request('customer-screen:clear-idle-timer'),
    showOrder: request('customer-screen:show-order'),
    showPayment: request('customer-screen:show-payment'),
    showPaymentComplete: request('customer-screen:show-payment-complete'),
    showIdle: request('customer-screen:show-idle'),
    showPromotion: request('customer-screen:show-promotion'),
    showCallNumber: request('customer-screen:show-call-number'),
  },
  sync: {
    pull: request('sync:pull'),
    push: request('sync:push'),
    getStatus: request('sync:getStatus'),
    enable: request('sync:enable'),
    disable: request('sync:disable'),
    saveConfig: request('sync:saveConfig'),
    setConflictStrategy: request('sync:setConflictStrategy'),
    getConflictStrategy: request('sync:getConflictStrategy'),
    getLastFailures: request('sync:getLastFailures'),
    getSyncLogs: request('sync:getSyncLogs'),
    getDirtyCounts: request('sync:getDirtyCounts'),
    onSyncProgress: listener('sync:progress'),
    onSyncFailed: listener('sync:failed'),
    onSyncConflicts: listener('sync:conflicts'),
    onSyncConflictsResolved: listener('sync:conflictsResolved'),
    removeSyncProgressListener: remover('sync:progress'),
    removeSyncFailedListener: remover('sync:failed'),
    removeSyncConflictsListener: remover('sync:conflicts'),
    removeSyncConflictsResolvedListener: remover('sync:conflictsResolved'),
  },
  onlineOrder: {
    getPending: request('onlineOrder:getPending'),
    refresh: request('onlineOrder:refresh'),
    accept: packed('onlineOrder:accept', 'orderNo', 'operatorName'),
    reject: packed('onlineOrder:reject', 'orderNo', 'reason', 'refundAmount', 'operatorName'),
    start: request('onlineOrder:start'),
    stop: request('onlineOrder:stop'),
    onNewOrder: listener('online-order:new'),
    onPendingChanged: listener('online-order:pending-changed'),
    removeNewOrderListener: remover('online-order:new'),
    removePendingChangedListener: remover('online-order:pending-changed'),
  },
}
