import { WebSocket } from 'ws'
import { messageOf } from '@/common/error'
import { isRecord, readRecord } from '@/common/json'
import type { PaymentResult } from '@/host/bridge/events'
import { sendToAll } from '@/host/bridge/server'
import { refuseBeyondLoopback } from '@/host/utils/loopback'
import { enabledAccount } from './config'
import { recordResult, tryToRecord } from './records'
import { socketAddress } from './relay'
import { announceResult } from './results'

const WS_MAX_RECONNECT_ATTEMPTS = 10
const WS_RECONNECT_INTERVAL = 5000
const WS_HEARTBEAT_INTERVAL = 30_000
/** A relay that never answers the handshake would leave the socket connecting for good. */
const HANDSHAKE_WITHIN = 30_000

type WsEventCallback = (event: 'connected' | 'disconnected' | 'error', detail: object) => void

let wsConnection: WebSocket | undefined
let wsReconnectTimer: NodeJS.Timeout | undefined
let wsHeartbeatTimer: NodeJS.Timeout | undefined
let wsReconnectAttempts = 0
let wsEventCallback: WsEventCallback | undefined

const TAG = '[PaymentGateway] WebSocket:'

const isOpen = () => wsConnection?.readyState === WebSocket.OPEN

/** What a socket's event or a timer throws would end the till; a restore closes the database. */
function guarded(work: () => unknown): void {
  try {
    work()
  } catch (error) {
    console.error(TAG, messageOf(error))
  }
}

function handleWsMessage(frame: string): void {
  const { type, data } = readRecord(frame)
  if (type === 'heartbeat') return
  if (type === 'connected') return console.log(TAG, '服务端已确认连接')
  if (type !== 'payment_result' || !isRecord(data)) return console.warn(TAG, '已忽略消息', type)
  const result = data as unknown as PaymentResult
  tryToRecord(() => recordResult(result))
  announceResult(result.orderNo, result)
}

/** A failure to send reaches the socket's own error listener. */
const send = (frame: object) => wsConnection?.send(JSON.stringify(frame))

const stopHeartbeat = () => clearInterval(wsHeartbeatTimer)

function startHeartbeat(): void {
  stopHeartbeat()
  wsHeartbeatTimer = setInterval(() => {
    if (isOpen()) send({ type: 'heartbeat', timestamp: Date.now() })
  }, WS_HEARTBEAT_INTERVAL)
}

function scheduleReconnect(): void {
  if (wsReconnectTimer) return
  if (wsReconnectAttempts >= WS_MAX_RECONNECT_ATTEMPTS)
    return console.log('[PaymentGateway] WebSocket: 达到最大重连次数，停止重连')
  if (!enabledAccount()) return
  wsReconnectAttempts++
  wsReconnectTimer = setTimeout(
    () => {
      wsReconnectTimer = undefined
      guarded(connectWebSocket)
    },
    WS_RECONNECT_INTERVAL * Math.min(wsReconnectAttempts, 5),
  )
}

const announceClose = (code: number, reason: Buffer) =>
  sendToAll('ws-disconnected', { connected: false, code, reason: String(reason) })

function follow(socket: WebSocket): void {
  const whileCurrent =
    <Details extends unknown[]>(work: (...details: Details) => void) =>
    (...details: Details) => {
      if (socket === wsConnection) guarded(() => work(...details))
    }
  socket.on(
    'open',
    whileCurrent(() => {
      wsReconnectAttempts = 0
      startHeartbeat()
      sendToAll('ws-connected', { connected: true })
      wsEventCallback?.('connected', { connected: true })
    }),
  )
  socket.on(
    'message',
    whileCurrent((frame) => handleWsMessage(String(frame))),
  )
  // Stays on a socket that was let go: closing one that still connects raises an error.
  socket.on(
    'error',
    whileCurrent((error) => {
      console.error(TAG, error.message)
      wsEventCallback?.('error', { error: error.message })
    }),
  )
  socket.on(
    'close',
    whileCurrent((code, reason) => {
      stopHeartbeat()
      wsConnection = undefined
      announceClose(code, reason)
      wsEventCallback?.('disconnected', { connected: false, code })
      scheduleReconnect()
    }),
  )
}

/** Answers before the socket is open; the outcome arrives as an event. */
export function connectWebSocket(): { success: boolean; message: string } {
  const account = enabledAccount()
  if (!account) return { success: false, message: '支付网关未启用' }
  if (isOpen()) return { success: true, message: '已连接' }
  if (wsConnection?.readyState !== WebSocket.CONNECTING) {
    try {
      const address = socketAddress(account)
      refuseBeyondLoopback(address.hostname)
      wsConnection = new WebSocket(address, { handshakeTimeout: HANDSHAKE_WITHIN })
    } catch (error) {
      return { success: false, message: messageOf(error) }
    }
    follow(wsConnection)
  }
  return { success: true, message: '正在连接...' }
}

export function disconnectWebSocket() {
  clearTimeout(wsReconnectTimer)
  wsReconnectTimer = undefined
  wsReconnectAttempts = 0
  stopHeartbeat()
  const socket = wsConnection
  wsConnection = undefined
  socket?.once('close', (code, reason) => {
    if (!wsConnection) announceClose(code, reason)
  })
  socket?.close()
  return { success: true as const }
}

export const getWsStatus = () => ({
  connected: isOpen(),
  readyState: wsConnection?.readyState ?? -1,
  reconnectAttempts: wsReconnectAttempts,
  available: true,
})

export function bindDevice(deviceId: string) {
  if (!isOpen()) return { success: false as const, message: 'WebSocket未连接' }
  send({ type: 'bind_device', deviceId })
  return { success: true as const }
}

/** The one listener inside the host; pages listen to the events. */
export function setWsEventCallback(listener: WsEventCallback | undefined): void {
  wsEventCallback = listener
}
