/*
 * Carries requests, one-way notices and events between the app's windows and the host over
 * WebSockets. `giveBridge` has to come first for a window: it stores a line under the window's
 * secret and injects the client script together with that secret, by which the upgrade request
 * later finds its line. Each decoded message is then answered from the `served` tables under its
 * own id, while `sendTo` and `sendToAll` push events under id 0. Both directions meet in the
 * `lines` map.
 */
import { readFileSync } from 'node:fs'
import type { Server } from 'node:http'
import { join } from 'node:path'
import { WebSocket, WebSocketServer, type RawData } from 'ws'
import { messageOf } from '@/common/error'
import { isAfterCut } from '@/host/db'
import { browserVersions } from '@/shell/browser'
import { appDir, appVersion } from '@/shell/build'
import { BRIDGE_ADDRESS, isFromOurPage, pagesOrigin } from '@/shell/pages'
import type { AppWindow } from '@/shell/windows'
import type { EventChannel, Events } from './events'
import { decode, encode } from './wire'

type Handler = (...args: never[]) => unknown

interface Served {
  requests: Record<string, Handler>
  /** One-way messages from pages. */
  notices: Record<string, () => void>
}

interface Line {
  window: AppWindow
  socket?: WebSocket
  /** Sent while the page was still connecting. */
  waiting: (string | Uint8Array)[]
}

/**
 * Bounds the memory held for a page that never connects: the first 100 messages are kept, later
 * ones dropped.
 */
const MOST_WAITING = 100

/**
 * Keyed by the window's secret. An entry lives until its window closes, so it outlasts the single
 * pages and sockets.
 */
const lines = new Map<string, Line>()
let caller: AppWindow | undefined

/** The window whose request is being handled; a handler asks before it waits for anything. */
export const callingWindow = (): AppWindow | undefined => caller

export type Payload<C extends EventChannel> = Events[C] extends void ? [] : [payload: Events[C]]

/**
 * A closed socket stays in its line but is no longer OPEN, so messages queue again until the next
 * page connects.
 */
function deliver(line: Line | undefined, message: string | Uint8Array): void {
  if (line?.socket?.readyState === WebSocket.OPEN) line.socket.send(message)
  else if (line && line.waiting.length < MOST_WAITING) line.waiting.push(message)
}

export function sendTo<C extends EventChannel>(
  window: AppWindow | null | undefined,
  channel: C,
  ...payload: Payload<C>
): void {
  if (window) deliver(lines.get(window.secret), encode([0, channel, ...payload]))
}

export function sendToAll<C extends EventChannel>(channel: C, ...payload: Payload<C>): void {
  const message = encode([0, channel, ...payload])
  for (const line of lines.values()) deliver(line, message)
}

async function answer(
  { window, socket }: Line,
  served: Served,
  [id, channel, ...args]: unknown[],
): Promise<void> {
  if (id === 0) {
    if (Object.hasOwn(served.notices, String(channel))) served.notices[String(channel)]()
    return
  }
  let reply: string | Uint8Array
  try {
    // Only own keys count, so a channel named `toString` finds no inherited function.
    if (!Object.hasOwn(served.requests, String(channel)))
      throw new Error(`No handler for channel: ${channel}`)
    // Nothing is awaited between this line and the handler's start. After its first wait, another
    // request may have replaced `caller`.
    caller = window
    // Encoding happens inside the `try`, so a result that cannot cross, such as a function, also
    // becomes an error reply.
    reply = encode([id, true, await served.requests[String(channel)](...(args as never[]))])
  } catch (error) {
    reply = encode([id, false, messageOf(error)])
  }
  // A page that has gone meanwhile no longer wants to know.
  if (socket?.readyState === WebSocket.OPEN) socket.send(reply)
}

const bytesOf = (data: RawData): Uint8Array => {
  // A Buffer may be a window onto a larger shared block, hence the offset and length.
  const { buffer, byteOffset, length } = data as Buffer
  return new Uint8Array(buffer, byteOffset, length)
}

function welcome(socket: WebSocket, line: Line, served: Served): void {
  // Without a listener, an `error` event would be thrown and could end the process.
  socket.on('error', () => {})
  socket.on('message', (data, isBinary) => {
    let message: unknown[]
    try {
      message = decode(isBinary ? bytesOf(data) : String(data))
    } catch {
      return socket.close(1008)
    }
    // The copy ties the answer to the socket that asked, even if a newer page has taken over the
    // line.
    answer({ ...line, socket }, served, message).catch((error: unknown) =>
      console.error('处理页面请求失败:', error),
    )
  })
  line.socket = socket
  for (const message of line.waiting.splice(0)) socket.send(message)
}

/** Answers the windows that were given the bridge, and nobody else who finds the port. */
export function serveBridge(server: Server, served: Served): void {
  const sockets = new WebSocketServer({ noServer: true })
  server.on('upgrade', (request, socket, head) => {
    socket.on('error', () => {})
    // The secret comes with the handshake, so that a stranger never gets to send a frame.
    const line =
      isFromOurPage(request) && lines.get(request.headers['sec-websocket-protocol'] ?? '')
    if (!line) return socket.end('HTTP/1.1 403 Forbidden\r\n\r\n', () => socket.destroy())
    sockets.handleUpgrade(request, socket, head, (connected) => welcome(connected, line, served))
  })
}

let script: string | undefined

/** Gives a window's later pages the object `window.mensaro`. */
export function giveBridge(window: AppWindow): void {
  lines.set(window.secret, { window, waiting: [] })
  window.once('closed', () => lines.delete(window.secret))
  // Read once, at the first window, and reused for later ones.
  script ??= readFileSync(join(appDir, 'dist/bridge/client.js'), 'utf8')
  const facts = {
    origin: pagesOrigin,
    address: BRIDGE_ADDRESS,
    secret: window.secret,
    process: {
      platform: process.platform,
      arch: process.arch,
      startedAt: performance.timeOrigin,
      isAfterCut: isAfterCut(),
      versions: { node: process.versions.node, shell: appVersion, ...browserVersions() },
    },
  }
  // The outer braces keep `mensaroWindow` out of the page's global scope.
  window.inject(`{const mensaroWindow=${JSON.stringify(facts)};${script}}`)
}
