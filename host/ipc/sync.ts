import { messageOf } from '@/common/error'
import { enabledAccount } from '@/host/services/payment/config'
import { connectWebSocket, disconnectWebSocket } from '@/host/services/payment/resultSocket'
import type { ConfigChange } from '@/host/services/sync/config'
import { accept, reject, type Rejection } from '@/host/services/sync/inbox/decisions'
import { onlineOrderService as inbox } from '@/host/services/sync/inbox/onlineOrderService'
import { log } from '@/host/services/sync/log'
import { getDirtyCounts } from '@/host/services/sync/push/dirtyCounts'
import { syncService } from '@/host/services/sync/syncService'
import { answerWithMessage } from './answer'

const { config, journal } = syncService
const done = { success: true as const }

/** Online payment is offered only while sync is on, so its socket goes with the switch. */
function switchGateway(work: () => unknown): void {
  try {
    work()
  } catch (error) {
    log.warn('切换支付网关连接失败:', messageOf(error))
  }
}

export const syncHandlers = {
  'sync:getStatus': () => syncService.getStatus(),
  'sync:pull': (dataTypes?: string[] | null) => syncService.pull(dataTypes),
  'sync:push': (dataTypes?: string[] | null) => syncService.push(dataTypes),
  'sync:enable': (account?: Omit<ConfigChange, 'lastSyncTime'> | null) =>
    answerWithMessage('启用云端同步失败', () => {
      syncService.enable(account)
      switchGateway(() => enabledAccount() && connectWebSocket())
      return done
    }),
  'sync:disable': () => {
    syncService.disable()
    switchGateway(disconnectWebSocket)
    return done
  },
  'sync:saveConfig': (fields: ConfigChange) => {
    syncService.saveConfig(fields)
    return done
  },
  'sync:setConflictStrategy': (strategy: string) => {
    config.set('conflictStrategy', String(strategy ?? ''))
    return done
  },
  'sync:getConflictStrategy': () => config.strategy,
  'sync:getLastFailures': () => syncService.getFailures(),
  'sync:closeNote': (note: string) =>
    answerWithMessage('操作失败', () => {
      syncService.closeNote(note)
      return done
    }),
  'sync:getSyncLogs': (limit?: number) => journal.readSyncLog(limit),
  'sync:getDirtyCounts': () => getDirtyCounts(syncService.db),

  'onlineOrder:getPending': () => {
    const { pendingOrders: data, lastPollAt, lastError, running } = inbox
    return { ...done, data, lastPollAt, lastError, running }
  },
  'onlineOrder:refresh': async () => {
    await inbox.poll()
    const { pendingOrders: data, lastPollAt, lastError } = inbox
    return { success: !lastError, message: lastError, data, lastPollAt }
  },
  'onlineOrder:start': () => {
    inbox.start()
    return { ...done, running: inbox.running }
  },
  'onlineOrder:stop': () => {
    inbox.stop()
    return done
  },
  'onlineOrder:accept': ({ orderNo, operatorName }: { orderNo: string; operatorName?: string }) =>
    accept(inbox, orderNo, operatorName),
  'onlineOrder:reject': ({ orderNo, ...rejection }: { orderNo: string } & Rejection) =>
    reject(inbox, orderNo, rejection),
}
