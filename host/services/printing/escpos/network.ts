import { Socket } from 'node:net'
import { setTimeout as delay } from 'node:timers/promises'
import { refuseBeyondLoopback } from '@/host/utils/loopback'
import type { Device } from './device'

export function networkDevice(host: string, port: number): Device {
  refuseBeyondLoopback(host)
  const socket = new Socket({ allowHalfOpen: true })
  const failed = new Promise<never>((_, reject) => socket.on('error', reject))
  failed.catch(() => {})
  // Status bytes left unread would make the close discard what the printer has not yet taken.
  socket.resume().setNoDelay()

  const write = (bytes: Buffer | string) =>
    new Promise<void>((resolve, reject) =>
      socket.write(bytes, (error) => (error ? reject(error) : resolve())),
    )

  return {
    key: `network:${host}:${port}`,
    openLimit: 5000,

    open() {
      const connected = new Promise<void>((resolve) => socket.once('connect', resolve))
      socket.connect(port, host)
      return Promise.race([connected, failed])
    },

    async send(bytes) {
      await Promise.race([write(bytes), failed])
      // The bytes are with the system; a printer that refuses them says so within this time.
      await Promise.race([delay(200), failed])
      // A reset that follows the printer's own close shows only at the next write.
      await Promise.race([write(''), failed])

      const closed = new Promise<void>((resolve) => socket.once('close', () => resolve()))
      socket.end()
      await Promise.race([closed, delay(1000)])
      socket.destroy()
    },

    destroy() {
      // A reset of a connection that does not stand yet would wait for it.
      if (socket.connecting) socket.destroy()
      else socket.resetAndDestroy()
    },
  }
}
