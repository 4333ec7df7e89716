import { connect } from 'node:net'
import { refuseBeyondLoopback } from '@/host/utils/loopback'

/** The milliseconds until a TCP port accepts a connection; nothing is sent. */
export function probe(host: string, port: number, timeout: number): Promise<number> {
  return new Promise((resolve, reject) => {
    refuseBeyondLoopback(host)
    const start = Date.now()
    const socket = connect({ host, port, timeout })
    socket.on('connect', () => {
      resolve(Date.now() - start)
      socket.destroy()
    })
    socket.on('timeout', () =>
      // After a busy moment of the host, a connection that stands may still wait to be told.
      setImmediate(() => {
        reject(new Error('timeout'))
        socket.destroy()
      }),
    )
    socket.on('error', reject)
  })
}
