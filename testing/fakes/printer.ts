import { once } from 'node:events'
import { createServer, type AddressInfo, type Socket } from 'node:net'
import iconv from 'iconv-lite'
import { eventually } from '@/testing/browser/application'

type Behaviour =
  | 'prints'
  /** Closes the connection as soon as it stands. */
  | 'hangs up'
  | 'resets'
  /** Prints, but keeps its side of the connection open. */
  | 'never closes'
  | 'never reads'

/** An ESC/POS printer on a free loopback port, which keeps what it is sent. */
export async function startFakePrinter(behaviour: Behaviour = 'prints') {
  const jobs: Buffer[] = []
  const sockets = new Set<Socket>()
  const waiting: { bytes: number; arrived: () => void }[] = []
  let mostAtOnce = 0

  const count = () => jobs.reduce((sum, job) => sum + job.length, 0)

  const tickets = () => jobs.map((job) => iconv.decode(job, 'gb18030'))

  const server = createServer({ allowHalfOpen: behaviour === 'never closes' }, (socket) => {
    sockets.add(socket)
    mostAtOnce = Math.max(mostAtOnce, sockets.size)
    socket.on('error', () => {}).on('close', () => sockets.delete(socket))
    if (behaviour === 'hangs up') return socket.destroy()
    if (behaviour === 'resets') return socket.resetAndDestroy()
    if (behaviour === 'never reads') return socket.pause()

    const index = jobs.push(Buffer.alloc(0)) - 1
    socket.on('data', (bytes) => {
      jobs[index] = Buffer.concat([jobs[index]!, bytes])
      for (const each of waiting) if (count() >= each.bytes) each.arrived()
    })
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')

  return {
    /** The configuration that leads to this printer. */
    config: {
      type: 'network',
      ip: '127.0.0.1',
      port: (server.address() as AddressInfo).port,
    },
    /** The bytes of each connection, in the order of the connections. */
    jobs,
    /** The same as text. */
    tickets,
    /** The first ticket with this text, once it has arrived. */
    printed: (text: string | RegExp) =>
      eventually(
        () =>
          tickets().find((ticket) =>
            typeof text === 'string' ? ticket.includes(text) : text.test(ticket),
          ),
        `a ticket with ${text}`,
      ),
    /** The most connections that stood at the same time. */
    get mostAtOnce() {
      return mostAtOnce
    },
    /** Settles when this many bytes have arrived in all. */
    received: (bytes: number) =>
      new Promise<void>((resolve) => {
        waiting.push({ bytes, arrived: resolve })
        if (count() >= bytes) resolve()
      }),
    close() {
      for (const socket of sockets) socket.destroy()
      return new Promise<void>((resolve) => server.close(() => resolve()))
    },
  }
}
