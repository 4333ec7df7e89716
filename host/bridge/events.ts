/*
 * Gives the payload type of each event that the host sends to pages. The bridge types its
 * listeners by these entries, and the table of functions accepts only their keys as channels for
 * notices, listeners, subscriptions and removers.
 */
import type { DisplayConfig } from '@/common/displayConfig'
import type { Screen } from '@/host/services/customerDisplay/screens'

export interface LogLine {
  timestamp: string
  level: string
  message: string
}

export type PaymentChannel = 'wechat' | 'alipay'

/**
 * Only the order number and the status are certain, so a page has to allow for a missing amount or
 * trade number even on `success`.
 */
export interface PaymentResult {
  orderNo: string
  outTradeNo?: string
  status: 'pending' | 'success' | 'failed' | 'closed' | 'refunded' | 'not_exist'
  tradeNo?: string
  payTime?: string
  amount?: number
  channel?: PaymentChannel
}

/** The one-way channels on which pages can listen, each with its payload. */
export interface Events {
  'dish:changed': void
  'table:changed': void
  'print:scanProgress': {
    currentSubnet: number
    totalSubnets: number
    foundPrinters: number
    percentage: number
  }
  'print:discoveryLog': LogLine
  'print:testLog': LogLine
  'payment-gateway:payment-result': PaymentResult
  'ws-connected': { connected: true }
  'ws-disconnected': { connected: false; code: number; reason: string }
  'sync:progress': { stage: string; current: number; total: number; message: string }
  'sync:failed': { direction: 'pull' | 'push'; message: string }
  'sync:conflicts': unknown[]
  'sync:conflictsResolved': { strategy: string; count: number; resolvedCount: number }
  'online-order:new': Record<string, unknown>
  'online-order:pending-changed': Record<string, unknown>[]
  'customer-screen:update': Screen
  'customer-screen:config': DisplayConfig
}

/**
 * A new entry in `Events` extends this union by itself.
 */
export type EventChannel = keyof Events
