/*
 * Plays a payment relay over HTTP and WebSocket, with orders and refunds held in memory. A request
 * is matched to an operation, its signature and body are checked, and it is recorded; then the
 * operation changes the books and its reply goes out, unless a fault for that operation spoils it.
 * Tests steer results through `outcomes`, faults through `faults`, and read the shared arrays
 * directly. Paying an order with `pay` also pushes the result to the open sockets.
 */
import { createHash } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { WebSocketServer } from 'ws'
import { roundTo, toFen } from '@/common/money'
import type { PaymentResult } from '@/host/bridge/events'

/**
 * The space in the merchant number is there to be encoded: in the socket's path it has to arrive
 * as `M%201001`.
 */
const merchant = { merchantNo: 'M 1001', apiKey: 'relay-key', apiSecret: 'relay-secret' }

/**
 * Each pattern is matched against method and URL as one line, such as `GET /api/v1/refund/A1`.
 * They are anchored, so a query string leads to a 404. The group, where there is one, is the
 * number in the path.
 */
const routes = {
  info: /^GET \/api\/v1\/merchant\/info$/,
  create: /^POST \/api\/v1\/payment\/create$/,
  micropay: /^POST \/api\/v1\/payment\/micropay$/,
  query: /^GET \/api\/v1\/payment\/query\/([^/?]+)$/,
  close: /^POST \/api\/v1\/payment\/close\/([^/?]+)$/,
  refund: /^POST \/api\/v1\/payment\/refund$/,
  queryRefund: /^GET \/api\/v1\/refund\/([^/?]+)$/,
}

type RelayOperation = keyof typeof routes

/** The fields of a body, in their order; a refund may end in `orderNo` instead. */
const bodies: Partial<Record<RelayOperation, string>> = {
  create: 'outTradeNo channel amount subject body deviceId',
  micropay: 'outTradeNo authCode amount subject body deviceId',
  refund: 'refundNo refundAmount totalAmount reason outTradeNo',
}

interface RelayRequest {
  operation: RelayOperation
  /** The order or refund number in the path. */
  number: string
  /** The body as it was sent. */
  text: string
  fields: Record<string, string | number>
}

interface RelayOrder extends PaymentResult {
  outTradeNo: string
  amount: number
}

/**
 * Amounts are kept as they were sent and turned into fen only for comparing and subtracting.
 */
interface RelayRefund {
  refundNo: string
  orderNo: string
  refundAmount: number
  status: 'success' | 'processing' | 'failed'
  refundTradeNo: string
  refundTime: string
}

/** The request is carried out all the same, unless it is `lost`: only its answer goes wrong. */
export interface RelayFault {
  /**
   * The request is recorded but not carried out. Without an `answer` of its own the fault then
   * cuts the connection.
   */
  lost?: boolean
  /** The answer waits for this. */
  until?: Promise<unknown>
  /** In place of the answer: none ever, a cut connection, half of it, or this body. */
  answer?: 'silence' | 'hang up' | 'break off' | { status?: number; body: string }
}

const granted = (data: object) => ({ success: true, data })
const refused = (message: string) => ({ success: false, message })

/**
 * The payment relay on loopback, with its result socket on the same port. It checks every
 * signature and keeps its own books; `config` is what the gateway has to save to reach it.
 */
export async function startFakeRelay() {
  const requests: RelayRequest[] = []
  const orders: RelayOrder[] = []
  const refunds: RelayRefund[] = []
  /** What the host sent over the socket. */
  const frames: Record<string, unknown>[] = []
  // One fault for each operation; it stays in force for every further request until the test
  // removes or replaces it.
  const faults = new Map<RelayOperation, RelayFault>()
  /** How the next pay codes and refunds end; `pending` is a guest who still has to confirm. */
  const outcomes = {
    payCode: 'success' as 'success' | 'pending' | 'failed',
    refund: 'success' as RelayRefund['status'],
  }
  const nonces = new Set<string>()
  // Without a server of its own, so that the upgrade handler below can check the path first.
  const sockets = new WebSocketServer({ noServer: true })

  const orderOf = (number: unknown) => orders.find(({ orderNo }) => orderNo === number)

  // Numbers follow the length of the list, P1, P2 and so on, so orders must never be taken out of
  // it. The same `outTradeNo` sent twice makes two orders.
  function addOrder(fields: Pick<RelayOrder, 'outTradeNo' | 'amount' | 'channel'>): RelayOrder {
    const { outTradeNo, amount, channel = 'wechat' } = fields
    const orderNo = `P${orders.length + 1}`
    const order: RelayOrder = { orderNo, outTradeNo, amount, channel, status: 'pending' }
    orders.push(order)
    return order
  }

  // Changes the order in place, so `orders` and later queries show it as paid. P1 gets the trade
  // number TP1.
  const markPaid = (order: RelayOrder): RelayOrder =>
    Object.assign(order, {
      status: 'success',
      tradeNo: `T${order.orderNo}`,
      payTime: '2026-01-05 12:00:00',
    })

  // Text goes out unchanged, which lets a test send a frame that is not valid JSON.
  function send(frame: string | object): void {
    for (const socket of sockets.clients)
      socket.send(typeof frame === 'string' ? frame : JSON.stringify(frame))
  }

  const push = (data: Partial<PaymentResult>) =>
    send({ type: 'payment_result', data, timestamp: Date.now() })

  // Repeating a refund number gives back the earlier refund and books nothing new, even if the
  // amounts differ. This comes before all checks, since a repeated full refund would otherwise
  // fail for want of money left.
  function makeRefund({ fields }: RelayRequest) {
    const refundNo = String(fields.refundNo)
    const earlier = refunds.find((each) => each.refundNo === refundNo)
    if (earlier) return granted(earlier)
    const order =
      'orderNo' in fields
        ? orderOf(fields.orderNo)
        : orders.find(({ outTradeNo }) => outTradeNo === fields.outTradeNo)
    if (!order) return refused('原支付单不存在')
    if (order.status !== 'success') return refused('订单未支付')
    if (toFen(fields.totalAmount) !== toFen(order.amount)) return refused('订单金额不符')
    // What can still be refunded, in fen. Refunds in processing count as spent, failed ones do
    // not: of 100.00 with 30.00 refunded and 20.00 failed, 7000 is left, so 70.00 passes and 70.01
    // is refused.
    const left = refunds
      .filter((each) => each.orderNo === order.orderNo && each.status !== 'failed')
      .reduce((rest, each) => rest - toFen(each.refundAmount), toFen(order.amount))
    const asked = toFen(fields.refundAmount)
    if (asked <= 0 || asked > left) return refused('退款金额超过可退金额')
    const refund = {
      refundNo,
      orderNo: order.orderNo,
      refundAmount: Number(fields.refundAmount),
      status: outcomes.refund,
      refundTradeNo: `R${refunds.length + 1}`,
      refundTime: '2026-01-05 13:00:00',
    }
    refunds.push(refund)
    return granted(refund)
  }

  const operations: Record<RelayOperation, (request: RelayRequest) => object> = {
    info: () =>
      granted({ merchantName: '测试餐厅', wechatConfigured: true, alipayConfigured: false }),
    // The order stays pending until the test calls `pay` or the host closes it.
    create({ fields }) {
      const { orderNo } = addOrder(fields as unknown as RelayOrder)
      const qrcodeUrl = `https://pay.invalid/${orderNo}`
      return granted({ orderNo, qrcodeUrl, expireTime: '2026-01-05 12:05:00' })
    },
    // A failed pay code leaves no order behind. A pending one does: the reply asks the host to
    // query, and `pay` can complete the order later. Its `tradeNo` is undefined and so drops out
    // of the JSON.
    micropay({ fields }) {
      if (outcomes.payCode === 'failed') return refused('余额不足')
      const channel = String(fields.authCode).startsWith('1') ? 'wechat' : 'alipay'
      const order = addOrder({ ...(fields as unknown as RelayOrder), channel })
      const success = outcomes.payCode === 'success'
      const { orderNo, tradeNo } = success ? markPaid(order) : order
      return granted({ orderNo, channel, tradeNo, success, needQuery: !success })
    },
    // An unknown number is no refusal: the query succeeds with the status `not_exist`.
    query: ({ number }) =>
      granted({ ...(orderOf(number) ?? { orderNo: number, status: 'not_exist' }) }),
    // Closing a closed order succeeds again; only a paid or unknown one is refused.
    close({ number }) {
      const order = orderOf(number)
      if (!order) return refused('订单不存在')
      if (order.status === 'success') return refused('订单已支付')
      order.status = 'closed'
      return { success: true, message: '订单已关闭' }
    },
    refund: makeRefund,
    queryRefund({ number }) {
      const refund = refunds.find(({ refundNo }) => refundNo === number)
      return refund ? granted(refund) : refused('退款单不存在')
    },
  }

  // Rebuilds the signature from the body's fields and the three header values: sorted by name,
  // joined as `amount=5&channel=wechat&…`, then the secret at the end, as upper-case MD5. The
  // header values are spread last, so a body field of the same name cannot replace them. Without a
  // body only those three are signed.
  function isSigned({ headers }: IncomingMessage, fields: object): boolean {
    const [timestamp, nonce] = [String(headers['x-timestamp']), String(headers['x-nonce'])]
    const signed = Object.entries({ ...fields, merchantNo: merchant.merchantNo, timestamp, nonce })
      .sort(([a], [b]) => (a < b ? -1 : 1))
      .map(([name, value]) => `${name}=${value}&`)
    const digest = createHash('md5').update(`${signed.join('')}secret=${merchant.apiSecret}`)
    const isFresh = /^\d{13}$/.test(timestamp) && /^[0-9a-f]{16}$/.test(nonce) && !nonces.has(nonce)
    // Added after the lookup above, or no request would ever count as fresh. The nonce is used up
    // even if the signature turns out wrong, so each retry needs a new one.
    nonces.add(nonce)
    return (
      isFresh &&
      headers['content-type'] === 'application/json' &&
      headers['x-api-key'] === merchant.apiKey &&
      headers['x-merchant-no'] === merchant.merchantNo &&
      headers['x-sign'] === digest.digest('hex').toUpperCase()
    )
  }

  async function serve(incoming: IncomingMessage, response: ServerResponse) {
    const line = `${incoming.method} ${incoming.url}`
    const operation = (Object.keys(routes) as RelayOperation[]).find((each) =>
      routes[each].test(line),
    )
    if (!operation) return response.writeHead(404).end('Not Found')
    const body = await text(incoming)
    const fields = body ? JSON.parse(body) : {}
    if (!isSigned(incoming, fields))
      return response.writeHead(401).end(JSON.stringify(refused('签名验证失败')))

    // The names must come in exactly the listed order, which `JSON.parse` keeps. A final `orderNo`
    // is read as `outTradeNo`, so a refund may name its order either way. Operations without a
    // list must have no fields.
    if (
      Object.keys(fields)
        .join(' ')
        .replace(/ orderNo$/, ' outTradeNo') !== (bodies[operation] ?? '')
    )
      return response.writeHead(400).end(JSON.stringify(refused('参数不正确')))
    // A number that rounding changes has too many decimals: 12.5 passes, 12.345 is refused.
    if (
      Object.values(fields).some((value) => typeof value === 'number' && value !== roundTo(value))
    )
      return response.writeHead(400).end(JSON.stringify(refused('金额最多两位小数')))

    const number = decodeURIComponent(routes[operation].exec(line)![1] ?? '')
    const request = { operation, number, text: body, fields }
    requests.push(request)
    const { lost, until, answer = lost ? 'hang up' : undefined } = faults.get(operation) ?? {}
    // Carried out before the wait, so a test can see the order in the books while the answer is
    // held back. The reply is also fixed here and does not show what changes during the wait.
    const reply = lost ? '' : JSON.stringify(operations[operation](request))
    await until
    // Breaking off sends nine characters, `{"success`, and cuts the connection once they are
    // written. Silence leaves the response open until the client gives up or `close` cuts it.
    if (answer === 'hang up') response.destroy()
    else if (answer === 'break off') response.write(reply.slice(0, 9), () => response.destroy())
    else if (answer !== 'silence')
      response.writeHead(answer?.status ?? 200).end(answer?.body ?? reply)
  }

  const server = createServer((incoming, response) => {
    // Whatever throws on the way, such as a body that is not JSON or an `until` that rejects, ends
    // in a cut connection rather than an unhandled rejection.
    serve(incoming, response).catch(() => response.destroy())
  })
  server.on('upgrade', (request, connection, head) => {
    // Without a listener, a connection reset by the client would throw and end the test process.
    connection.on('error', () => {})
    if (request.url !== `/ws/payment/${encodeURIComponent(merchant.merchantNo)}`)
      return connection.end('HTTP/1.1 404 Not Found\r\n\r\n')
    sockets.handleUpgrade(request, connection, head, (socket) => {
      socket.on('error', () => {})
      socket.on('message', (frame) => frames.push(JSON.parse(String(frame))))
      socket.send(JSON.stringify({ type: 'connected', timestamp: Date.now() }))
    })
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const serverUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  return {
    config: { serverUrl, ...merchant, enabled: true },
    /** The requests that were rightly signed. */
    requests,
    orders,
    refunds,
    frames,
    faults,
    outcomes,
    /** The open result sockets. */
    sockets: sockets.clients,
    /** Sends any frame; `push` sends a result, true or not. */
    send,
    push,

    /** The guest pays an open order, and the relay pushes the result. */
    pay(orderNo: string): void {
      // An unknown order has no status here, so it throws just like one already paid or closed.
      const order = orderOf(orderNo)
      if (order?.status !== 'pending') throw new Error(`${orderNo} cannot be paid`)
      push(markPaid(order))
    },

    /** A payment of earlier days, to be refunded. */
    addPaidOrder: (outTradeNo: string, amount: number, channel?: RelayOrder['channel']) =>
      markPaid(addOrder({ outTradeNo, amount, channel })),

    close() {
      // Upgraded sockets are not covered by `closeAllConnections`, and `server.close` waits for
      // open connections, so both kinds are cut first.
      for (const socket of sockets.clients) socket.terminate()
      server.closeAllConnections()
      return new Promise((resolve) => server.close(resolve))
    },
  }
}

export type FakeRelay = Awaited<ReturnType<typeof startFakeRelay>>
