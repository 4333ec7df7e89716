/*
 * Holds one WebSocket to head office and calls wake when a message reports a new or cancelled
 * order. connect signs in and opens the socket, and follow attaches the handlers and the
 * heartbeat. A failed or closed connection goes to scheduleReconnect, whose pause grows until a
 * socket opens again. A handler that would act on the connection first checks that its socket is
 * still the current one, so a socket already given up cannot disturb its successor.
 */
import { WebSocket } from 'ws'
import { messageOf } from '@/common/error'
import { readRecord } from '@/common/json'
import type { Engine } from '@/host/services/sync/engine'
import { textOf } from '@/host/services/sync/fields'
import { refuseBeyondLoopback } from '@/host/utils/loopback'
import { configReady, ensureToken } from './cloudOrders'
import { log } from './log'

const WS_RECONNECT_MIN_MS = 5000
const WS_RECONNECT_MAX_MS = 120_000
const HEARTBEAT_MS = 30_000
/**
 * Three heartbeats. It is checked only at a beat: with the last pong at 0, the beats at 30, 60 and
 * 90 seconds still ping, and the one at 120 cuts the line.
 */
const DEAD_AFTER_MS = 90_000
const HANDSHAKE_WITHIN = 30_000

/** The line on which head office tells that there is something to poll for. It carries no order. */
export class OrderSocket {
  private socket: WebSocket | undefined
  /**
   * Covers the wait for the sign-in, when socket is still unset and a second start would open
   * another one.
   */
  private connecting = false
  private stopped = true
  private reconnectDelay = WS_RECONNECT_MIN_MS
  private reconnectTimer: NodeJS.Timeout | undefined

  constructor(
    private readonly engine: Engine,
    private readonly wake: () => void,
  ) {}

  start(): void {
    this.stopped = false
    void this.connect()
  }

  stop(): void {
    const { socket } = this
    this.stopped = true
    clearTimeout(this.reconnectTimer)
    // Cleared before the close, so that the close event finds its socket no longer current and
    // plans no reconnect.
    this.socket = this.reconnectTimer = undefined
    socket?.close()
  }

  private get isWanted(): boolean {
    return !this.stopped && configReady(this.engine.config)
  }

  private async connect(): Promise<void> {
    if (!this.isWanted || this.socket || this.connecting) return
    this.connecting = true
    try {
      await ensureToken(this.engine)
      // A stop may have come during the sign-in.
      if (!this.isWanted) return
      // Only the leading http is replaced, so https becomes wss.
      const address = new URL(`${this.engine.config.origin.replace(/^http/i, 'ws')}/ws/ordering`)
      refuseBeyondLoopback(address.hostname)
      // The field is set before the handlers are attached, so the socket is the current one from
      // its first event.
      this.follow((this.socket = new WebSocket(address, { handshakeTimeout: HANDSHAKE_WITHIN })))
    } catch (error) {
      log.warn('WS 错误:', messageOf(error))
      this.scheduleReconnect()
    } finally {
      this.connecting = false
    }
  }

  private follow(socket: WebSocket): void {
    const { config } = this.engine
    // The token is remembered with its socket, so that a refusal drops the one that was sent and
    // not one obtained since.
    const { storeId, syncToken: token } = config
    const isCurrent = () => socket === this.socket
    let heartbeat: NodeJS.Timeout | undefined
    let lastPongAt = 0

    const beat = () => {
      if (!isCurrent()) return
      if (performance.now() - lastPongAt <= DEAD_AFTER_MS) return socket.ping()
      log.warn('WS 心跳超时（90s 无 pong），主动断开重连')
      // A dead peer would not answer a closing handshake, so the connection is cut at once; the
      // close event then plans the reconnect.
      socket.terminate()
    }
    socket.on('open', () => {
      if (!isCurrent()) return
      socket.send(JSON.stringify({ type: 'auth', storeId, token }))
      // Reset as soon as the socket opens, before auth-ok, so a refused token is followed by a
      // pause of 5 seconds.
      this.reconnectDelay = WS_RECONNECT_MIN_MS
      // Counts from the opening. Left at 0, it could make the first beat take a new line for a
      // dead one.
      lastPongAt = performance.now()
      heartbeat = setInterval(beat, HEARTBEAT_MS)
      log.info('WebSocket 已连接（订单实时推送）')
    })
    socket.on('pong', () => (lastPongAt = performance.now()))
    socket.on('message', (frame) => isCurrent() && this.hear(socket, token, String(frame)))
    // Does not reconnect by itself: ws emits close after an error, and the handler below plans the
    // next try.
    socket.on('error', ({ message }) => {
      if (!isCurrent()) return
      // Any other status is that of an outage, or of a proxy that lets no socket through.
      if (/^Unexpected server response: 40[13]$/.test(message)) {
        log.warn(`WS 握手被拒（${message}），清空 syncToken 待重新认证`)
        config.dropToken(token)
      } else log.warn('WS 错误:', message)
      socket.close()
    })
    socket.on('close', () => {
      // Done before the check, because a replaced socket must give up its heartbeat too.
      clearInterval(heartbeat)
      if (!isCurrent()) return
      this.socket = undefined
      this.scheduleReconnect()
    })
  }

  private hear(socket: WebSocket, token: string, frame: string): void {
    const { type, orderNo } = readRecord(frame)
    if (type === 'new-order' || type === 'order-cancelled') {
      log.info(`WS 唤醒: ${type} ${textOf(orderNo)}`)
      this.wake()
    } else if (type === 'auth-ok') {
      log.info('WS 首帧认证成功')
    } else if (type === 'auth-failed') {
      log.warn('WS 首帧认证失败，清空 syncToken 待重新认证')
      this.engine.config.dropToken(token)
      // Closing leads to a reconnect, and connect then has ensureToken supply a token before it
      // opens the next socket.
      socket.close()
    }
  }

  private scheduleReconnect(): void {
    // One pending reconnect is enough; a second request neither adds a timer nor lengthens the
    // pause.
    if (this.stopped || this.reconnectTimer) return
    const delay = this.reconnectDelay
    // The pauses run 5, 10, 20, 40 and 80 seconds, and then stay at 120 instead of 160.
    this.reconnectDelay = Math.min(delay * 2, WS_RECONNECT_MAX_MS)
    this.reconnectTimer = setTimeout(() => {
      // Cleared before connecting, or a failure of that attempt would find a timer set and plan no
      // further one.
      this.reconnectTimer = undefined
      void this.connect()
    }, delay)
    log.info(`WS ${delay / 1000}s 后重连`)
  }
}
