/*
 * Keeps the list of undecided online orders in step with head office and tells the renderer what
 * has changed. A timer polls every 15 seconds and the socket asks for polls in between; both go
 * through poll, which runs one at a time. onPendingOrders then compares the reply with the orders
 * already announced and listed. A poll that a stop overtakes drops its result.
 */
import type { Engine } from '@/host/services/sync/engine'
import { syncService } from '@/host/services/sync/syncService'
import { configReady, ensureToken, fetchPending, reasonOf, type OnlineOrder } from './cloudOrders'
import { log } from './log'
import { OrderSocket } from './orderSocket'

const POLL_INTERVAL_MS = 15_000

const numbersOf = (orders: OnlineOrder[]) => orders.map(({ orderNo }) => orderNo)

/** The guests' online orders that wait for a till to accept or reject them. */
export class OnlineOrderService {
  pendingOrders: OnlineOrder[] = []
  lastPollAt: string | null = null
  lastError: string | null = null

  private timer: NodeJS.Timeout | undefined
  private polling = false
  /**
   * A counter and not a flag: if a start follows the stop, a poll from before still sees that the
   * number has moved on.
   */
  private stops = 0
  /**
   * The numbers in the last reply, by which a new order is told from a known one.
   */
  private notifiedOrderNos = new Set<unknown>()
  private readonly socket: OrderSocket

  constructor(readonly engine: Engine) {
    this.socket = new OrderSocket(engine, () => void this.poll())
  }

  get running(): boolean {
    return this.timer !== undefined
  }

  init(): void {
    log.info('初始化在线订单收件箱...')
    if (configReady(this.engine.config)) this.start()
    log.info(`初始化完成，running=${this.running}`)
  }

  start(): void {
    // Clearing the old timer first means that repeated starts leave one timer, and that a start
    // without a complete configuration ends the polling.
    clearInterval(this.timer)
    this.timer = undefined
    if (!configReady(this.engine.config)) return log.info('同步未启用或配置不完整，不启动轮询')
    log.info(`启动待接单轮询，间隔 ${POLL_INTERVAL_MS / 1000}s`)
    // The interval fires only after its first 15 seconds, so the first poll is made by hand.
    void this.poll()
    this.timer = setInterval(() => void this.poll(), POLL_INTERVAL_MS)
    this.socket.start()
  }

  stop(): void {
    if (this.running) log.info('停止待接单轮询')
    clearInterval(this.timer)
    this.timer = undefined
    this.stops++
    this.socket.stop()
  }

  /** Never fails; is dropped while another poll waits for its reply. */
  async poll(): Promise<void> {
    if (this.polling || !configReady(this.engine.config)) return
    const { stops } = this
    this.polling = true
    try {
      await ensureToken(this.engine)
      // The service may be stopped during each wait, so this is checked after the sign-in and
      // again after the fetch.
      if (this.stops !== stops) return
      const orders = await fetchPending(this.engine)
      if (this.stops !== stops) return
      this.lastError = null
      this.lastPollAt = new Date().toISOString()
      this.onPendingOrders(orders)
    } catch (error) {
      // The list and lastPollAt keep their last good values; a failed poll does not empty the
      // inbox.
      this.lastError = reasonOf(error)
      log.warn('轮询失败:', this.lastError)
    } finally {
      this.polling = false
    }
  }

  find(orderNo: string): OnlineOrder | undefined {
    return this.pendingOrders.find((order) => order.orderNo === orderNo)
  }

  /** The order has been decided. */
  remove(orderNo: string): void {
    // notifiedOrderNos keeps the number, so a reply that still holds the order does not announce
    // it as new.
    this.pendingOrders = this.pendingOrders.filter((order) => order.orderNo !== orderNo)
    this.engine.journal.sendToRenderer('online-order:pending-changed', this.pendingOrders)
  }

  private onPendingOrders(orders: OnlineOrder[]): void {
    const { journal } = this.engine
    for (const order of orders) {
      if (this.notifiedOrderNos.has(order.orderNo)) continue
      // Noted at once, so a number that occurs twice in one reply is announced once.
      this.notifiedOrderNos.add(order.orderNo)
      log.info(`新在线订单: ${order.orderNo} 桌台=${order.tableName} 金额=${order.finalAmount}`)
      journal.sendToRenderer('online-order:new', order)
    }
    // Replaced and not added to: an order that leaves the list is forgotten and announced again if
    // it returns.
    this.notifiedOrderNos = new Set(numbersOf(orders))
    // Only the numbers and their sequence count. Other changed fields reach pendingOrders but send
    // no event.
    const changed =
      JSON.stringify(numbersOf(orders)) !== JSON.stringify(numbersOf(this.pendingOrders))
    this.pendingOrders = orders
    if (changed) journal.sendToRenderer('online-order:pending-changed', orders)
  }
}

export const onlineOrderService = new OnlineOrderService(syncService)
