/*
 * Builds `window.mensaro` in a page and carries its calls to the host over one WebSocket. A
 * request gets a number, under which its promise waits in `replies` until the answer or the loss
 * of the connection settles it. Messages with number 0 expect no answer: notices going out, and
 * events coming in for the `listeners` of their channel. The connection is opened again whenever
 * it closes, and listeners stay registered through that.
 */
import '@/shell/pageGuard'
import { lostReplies } from '@/common/lostReply'
import type { Bridge } from './bridge'
import { functionGroups, topLevelFunctions } from './functions'
import { decode, encode } from './wire'

/** What the host writes in front of this script, for one window. */
declare const mensaroWindow: {
  origin: string
  address: string
  secret: string
  process: Bridge['process']
}

type Listener = (delivery: object, payload: unknown) => void

interface BridgeFunction {
  kind: 'request' | 'packed' | 'notice' | 'listener' | 'subscription' | 'remover'
  channel: string
  fields?: readonly string[]
}

const RECONNECT_AFTER = 300

const listeners = new Map<string, Listener[]>()
const replies = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
/**
 * Encoded messages sent before the socket is open, in their order.
 */
let waiting: (string | Uint8Array<ArrayBuffer>)[] = []
let socket: WebSocket
let lastId = 0

/**
 * An event is `[0, channel, payload]`, an answer `[id, succeeded, value]`, where the value of a
 * failed one is the error text.
 */
function receive(message: unknown[]): void {
  const [id, second, value] = message as [number, unknown, unknown]
  if (id === 0) {
    for (const listener of [...(listeners.get(second as string) ?? [])]) {
      // An error in one listener is reported, and the others still get the event.
      try {
        listener({ channel: second }, value)
      } catch (error) {
        reportError(error)
      }
    }
    return
  }
  // An answer whose number is no longer known is dropped.
  const reply = replies.get(id)
  replies.delete(id)
  if (second) reply?.resolve(value)
  else reply?.reject(new Error(value as string))
}

function connect(): void {
  socket = new WebSocket(mensaroWindow.address, mensaroWindow.secret)
  // The default, a Blob, could be read only asynchronously, while `decode` needs the bytes at
  // once.
  socket.binaryType = 'arraybuffer'
  socket.onopen = () => {
    for (const message of waiting) socket.send(message)
    waiting = []
  }
  socket.onmessage = ({ data }) =>
    receive(decode(typeof data === 'string' ? data : new Uint8Array(data)))
  // A failed attempt to connect ends here too. Unsent messages are dropped along with the
  // promises, so that a request already told as lost is not carried out after reconnecting.
  socket.onclose = () => {
    const lost = [...replies.values()]
    replies.clear()
    waiting = []
    for (const { reject } of lost) reject(new Error(lostReplies.hostGone))
    setTimeout(connect, RECONNECT_AFTER)
  }
}

function send(message: unknown[]): void {
  const data = encode(message)
  if (socket.readyState === WebSocket.OPEN) socket.send(data)
  else waiting.push(data)
}

async function request(channel: string, args: unknown[]): Promise<unknown> {
  // Arguments left out at the end are not sent: `('a', undefined)` goes out as `'a'` alone.
  while (args.length && args.at(-1) === undefined) args.pop()
  lastId += 1
  const id = lastId
  send([id, channel, ...args])
  // The entry is made after sending, which is early enough, because a socket's messages arrive in
  // a later task. If encoding throws, no entry is left behind.
  return new Promise((resolve, reject) => replies.set(id, { resolve, reject }))
}

/**
 * Makes a new array, so a delivery under way keeps its own list. A listener added twice is called
 * twice.
 */
const listen = (channel: string, listener: Listener): void =>
  void listeners.set(channel, [...(listeners.get(channel) ?? []), listener])

const kinds: Record<BridgeFunction['kind'], (described: BridgeFunction) => unknown> = {
  request:
    ({ channel }) =>
    (...args: unknown[]) =>
      request(channel, args),
  packed:
    ({ channel, fields = [] }) =>
    (...args: unknown[]) =>
      request(channel, [Object.fromEntries(fields.map((field, index) => [field, args[index]]))]),
  notice:
    ({ channel }) =>
    () =>
      send([0, channel]),
  listener:
    ({ channel }) =>
    (listener: (payload: unknown) => void) =>
      listen(channel, (_, payload) => listener(payload)),
  subscription:
    ({ channel }) =>
    (listener: () => void) => {
      // A wrapper of its own for each registration, so that unsubscribing removes just this one,
      // even if the same function was registered twice.
      const own = () => listener()
      listen(channel, own)
      return () =>
        void listeners.set(
          channel,
          (listeners.get(channel) ?? []).filter((other) => other !== own),
        )
    },
  remover:
    ({ channel }) =>
    () =>
      void listeners.delete(channel),
}

const build = (group: Record<string, BridgeFunction>) =>
  Object.fromEntries(
    Object.entries(group).map(([name, described]) => [name, kinds[described.kind](described)]),
  )

const all: BridgeFunction[] = [topLevelFunctions, ...Object.values(functionGroups)].flatMap(
  (group) => Object.values(group),
)
const channelsOf = (admitted: (described: BridgeFunction) => boolean) =>
  new Set(all.filter(admitted).map(({ channel }) => channel))
const isRequest = ({ kind }: BridgeFunction) => kind === 'request' || kind === 'packed'
/**
 * This channel has no function in the table and is reached only through `invoke`.
 */
const requests = channelsOf(isRequest).add('db:backup')
const events = channelsOf((described) => !isRequest(described))
  .add('customer-screen:update')
  .add('customer-screen:config')

function admit(channels: Set<string>, channel: string): void {
  if (!channels.has(channel)) throw new Error(`Unknown channel: ${channel}`)
}

/**
 * Freezes nested objects first. Functions are passed over, but the properties holding them can no
 * longer be replaced.
 */
const freeze = <T extends object>(value: T): T => {
  for (const part of Object.values(value)) if (typeof part === 'object') freeze(part)
  return Object.freeze(value)
}

// Documents inside the page, and whatever else the window may show, get no bridge.
if (window === top && origin === mensaroWindow.origin) {
  connect()
  // Properties defined this way are neither writable nor configurable unless told so, which keeps
  // page scripts from replacing the object.
  Object.defineProperty(window, 'mensaro', {
    enumerable: true,
    value: freeze({
      ...build(topLevelFunctions),
      ...Object.fromEntries(
        Object.entries(functionGroups).map(([name, group]) => [name, build(group)]),
      ),
      // Being async, it rejects on an unknown channel, whereas `events.on` throws at once.
      invoke: async (channel: string, ...args: unknown[]) => {
        admit(requests, channel)
        return request(channel, args)
      },
      events: {
        on: (channel: string, listener: Listener) => {
          admit(events, channel)
          listen(channel, listener)
        },
        removeAllListeners: (channel: string) => {
          admit(events, channel)
          listeners.delete(channel)
        },
      },
      process: mensaroWindow.process,
    }),
  })
}
