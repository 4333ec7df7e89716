/*
 * Keeps online orders in one map and tells tills about new ones over a WebSocket on the given HTTP
 * server. A socket is woken only after its first message has brought a valid token. The news holds
 * just the order number; tills read and decide orders through `routes`, which work on the same
 * map.
 */
import type { Server } from 'node:http'
import { WebSocketServer, type WebSocket } from 'ws'
import type { Fields } from './books'

/** Head office's online orders, and the socket that wakes the tills. */
export function serveOrdering(
  server: Server,
  isToken: (token: unknown) => boolean,
  refusal: () => number | undefined,
) {
  const orders = new Map<string, Fields>()
  const awake = new Set<WebSocket>()
  const sockets = new WebSocketServer({
    server,
    path: '/ws/ordering',
    verifyClient: (_, answer) => answer(!refusal(), refusal()),
  })
  sockets.on('connection', (socket) => {
    socket.on('error', () => {})
    socket.on('close', () => awake.delete(socket))
    // Only the first message counts, so a till whose token fails has to connect again.
    socket.once('message', (message) => {
      const { type, token } = JSON.parse(String(message))
      if (type === 'auth' && isToken(token)) awake.add(socket)
      socket.send(JSON.stringify({ type: awake.has(socket) ? 'auth-ok' : 'auth-failed' }))
    })
  })

  function find(orderNo: unknown): Fields {
    const order = orders.get(String(orderNo))
    if (!order) throw new Error('订单不存在')
    return order
  }

  function decide({ orderNo, deviceId }: Fields, decision: Fields): void {
    const order = find(orderNo)
    // The device that decided an order may decide it again, so its repeated request passes;
    // another device is turned away.
    if (order.status !== 'PENDING' && order.deviceId !== deviceId) throw new Error('订单已被处理')
    Object.assign(order, { deviceId }, decision)
  }

  return {
    orders,
    sockets: sockets.clients,
    awake,
    /** A guest orders. */
    place(order: Fields & { orderNo: string }): void {
      orders.set(order.orderNo, { status: 'PENDING', ...order })
      for (const socket of awake)
        socket.send(JSON.stringify({ type: 'new-order', orderNo: order.orderNo }))
    },
    routes: {
      pending: () => [...orders.values()].filter(({ status }) => status === 'PENDING'),
      order: ({ orderNo }: Fields) => find(orderNo),
      accept: (body: Fields) =>
        decide(body, { status: 'ACCEPTED', localOrderId: body.localOrderId }),
      // A refund below the order's amount keeps the order: of 100, giving back 30 accepts it,
      // giving back 100 rejects it. Without a refund amount the comparison is with NaN, hence
      // false, and the order is rejected.
      reject: (body: Fields) =>
        decide(
          body,
          Number(body.refundAmount) < Number(find(body.orderNo).finalAmount)
            ? { status: 'ACCEPTED', rejectRefundAmount: body.refundAmount }
            : { status: 'REJECTED', reason: body.reason },
        ),
    },
  }
}
