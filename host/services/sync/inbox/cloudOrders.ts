/*
 * Asks head office for the store's online orders, either all that are pending or one by its
 * number. The two differ in what they expect: fetchPending does not sign in, so ensureToken has to
 * run before it, and it throws on failure. fetchStoreOrder signs in by itself and turns any
 * failure into a log line and undefined.
 */
import { messageOf } from '@/common/error'
import { isRecord } from '@/common/json'
import type { SyncConfig } from '@/host/services/sync/config'
import type { Engine } from '@/host/services/sync/engine'
import type { Fields } from '@/host/services/sync/fields'
import { auth, storeQuery } from '@/host/services/sync/signIn'
import { dataOf, HttpError, send } from '@/host/services/sync/transport'
import { log } from './log'

/** An online order as head office holds it. */
export type OnlineOrder = Fields

const POLL_TIMEOUT_MS = 20_000
const QUERY_TIMEOUT_MS = 10_000

export const configReady = (config: SyncConfig): boolean => config.enabled && config.isComplete

export async function ensureToken(engine: Engine): Promise<void> {
  if (!engine.config.syncToken) await auth(engine)
}

/** Head office's own words where it gave any. */
export const reasonOf = (error: unknown): string =>
  (error instanceof HttpError && error.reason) || messageOf(error)

async function get({ config }: Engine, path: string, idleTimeout: number, failure: string) {
  const { origin, syncToken } = config
  try {
    const request = { method: 'GET', headers: { Authorization: syncToken }, idleTimeout }
    return dataOf(await send(`${origin}/api/ordering/store/${path}`, request), failure)
  } catch (error) {
    // When the message speaks of the token or of authentication, the token is dropped, and the
    // next ensureToken signs in again. It was read before the request, so dropToken is told which
    // one was refused.
    if (/令牌|认证/.test(messageOf(error))) config.dropToken(syncToken)
    throw error
  }
}

export async function fetchPending(engine: Engine): Promise<OnlineOrder[]> {
  const path = `pending?${storeQuery(engine.config)}`
  // No data counts as no orders; anything else that is not a list is an error.
  const orders = (await get(engine, path, POLL_TIMEOUT_MS, '轮询失败')) ?? []
  if (!Array.isArray(orders)) throw new Error('云端应答格式不正确')
  return orders.filter(isRecord)
}

/** None when head office does not know the order, or cannot be asked. */
export async function fetchStoreOrder(engine: Engine, orderNo: string) {
  try {
    await ensureToken(engine)
    const path = `order?${storeQuery(engine.config)}&orderNo=${encodeURIComponent(orderNo)}`
    const order = await get(engine, path, QUERY_TIMEOUT_MS, '查询失败')
    return isRecord(order) ? order : undefined
  } catch (error) {
    log.warn(`查询在线订单失败: ${orderNo}`, reasonOf(error))
    return undefined
  }
}
