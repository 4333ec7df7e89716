/**
 * Channels of areas that do not exist yet: their arguments and replies are fixed, so that pages
 * can be written against them, and every call answers a plain failure. An area that is built
 * takes its channels from here into its own file.
 */

const notYet = async () => {
  const message = '该功能尚未提供'
  return { success: false as const, error: message, message }
}

type Failure = Awaited<ReturnType<typeof notYet>>
type Answer<Fields = object> = Promise<({ success: true } & Fields) | Failure>
type Fields = Record<string, unknown>

export const unbuiltHandlers = {
  'sync:pull': notYet as (
    dataTypes?: string[],
  ) => Answer<{ appliedCount: number; hasMore: false; serverTime: string }>,
  'sync:push': notYet as (dataTypes?: string[]) => Answer<{
    successCount?: number
    failCount?: number
    appliedCount?: number
    message?: string
  }>,
  'sync:getStatus': async () => ({
    enabled: false,
    serverUrl: '',
    storeId: '',
    deviceId: '',
    deviceNo: null as number | null,
    deviceName: '',
    lastSyncTime: '',
    isRunning: false,
    pendingCount: 0,
  }),
  'sync:enable': notYet as (config: Fields) => Answer,
  'sync:disable': notYet as () => Answer,
  'sync:saveConfig': notYet as (config: Fields) => Answer,
  'sync:setConflictStrategy': notYet as (strategy: string) => Answer,
  'sync:getConflictStrategy': notYet as () => Answer,
  'sync:getLastFailures': notYet as () => Answer,
  'sync:getSyncLogs': notYet as (limit?: number) => Answer,
  'sync:getDirtyCounts': notYet as () => Answer,

  'onlineOrder:getPending': notYet as () => Answer<{ data: Fields[] }>,
  'onlineOrder:refresh': notYet as () => Answer<{ data: Fields[] }>,
  'onlineOrder:accept': notYet as (request: { orderNo: string; operatorName?: string }) => Answer,
  'onlineOrder:reject': notYet as (request: {
    orderNo: string
    reason?: string
    refundAmount?: number
    operatorName?: string
  }) => Answer,
  'onlineOrder:start': notYet as () => Answer,
  'onlineOrder:stop': notYet as () => Answer,
}
