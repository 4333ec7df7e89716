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
  'customer-screen:get-displays': notYet as () => Answer<{ displays: Fields[] }>,
  'customer-screen:open': notYet as (config?: Fields) => Answer<{ message: string }>,
  'customer-screen:close': notYet as () => Answer,
  'customer-screen:get-config': notYet as () => Answer<{ config: Fields }>,
  'customer-screen:update-config': notYet as (config: Fields) => Answer,
  'customer-screen:get-status': notYet as () => Answer<{
    status: { isOpen: boolean; currentMode: string; config: Fields; display: Fields | null }
  }>,
  'customer-screen:clear-idle-timer': notYet as () => Answer,
  'customer-screen:show-order': notYet as (order: {
    order_no?: string
    customer_no?: string
    total_amount?: number
    created_at?: string
    items: {
      id: number | string
      name: string
      image?: string | null
      quantity?: number
      price?: number
      specifications?: string
    }[]
  }) => Answer,
  'customer-screen:show-payment': notYet as (payment: {
    amount: number
    payMethod?: string
    qrCode?: string
    message?: string
  }) => Answer,
  'customer-screen:show-payment-complete': notYet as (result: {
    success?: boolean
    amount: number
    change?: number
    payMethod?: string
    message?: string
  }) => Answer,
  'customer-screen:show-idle': notYet as () => Answer,
  'customer-screen:show-promotion': notYet as (promotion: Fields) => Answer,
  'customer-screen:show-call-number': notYet as (call: {
    number?: string
    message?: string
  }) => Answer,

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
