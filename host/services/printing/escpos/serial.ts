/*
 * Drives a printer on a serial port, with the serialport module imported only when it is needed. A
 * job goes through `open` and then a single `send`, which closes the port itself; `destroy` is the
 * way out of a job that is given up. These share `port` and `abandoned`, so that a port which
 * opens too late is closed again.
 */
import type { SerialPort } from 'serialport'
import { messageOf } from '@/common/error'
import { createLogger } from '@/host/utils/log'
import type { Device } from './device'

const log = createLogger('ESC/POS')

/**
 * Keeps the promise, so calls at the same time share one import. A failed import stays null and is
 * not tried again.
 */
let library: Promise<typeof import('serialport') | null> | undefined

/** The serial port library, loaded at first use; null where it is missing. */
export function loadSerial() {
  library ??= import('serialport').then(
    (loaded) => {
      log.debug('串口适配器加载成功')
      return loaded
    },
    (error) => {
      log.debug('串口功能不可用:', messageOf(error))
      return null
    },
  )
  return library
}

export function serialDevice(path: string, baudRate?: number | string | null): Device {
  // Null, zero, an empty string and text that is no number all become 9600.
  const rate = Number(baudRate) || 9600
  let port: SerialPort | undefined
  let abandoned = false

  const finished = (start: (done: (error?: Error | null) => void) => void) =>
    new Promise<void>((resolve, reject) => start((error) => (error ? reject(error) : resolve())))

  const close = () => {
    // Bytes still waiting are discarded before the close. Without an open port this does nothing,
    // so it can be called at any time.
    if (port?.isOpen) port.flush(() => port?.close(() => {}))
  }

  return {
    key: `serial:${path}`,
    // A paired Bluetooth printer connects only when its port is opened.
    openLimit: 20_000,
    // Eight bits, a start and a stop bit.
    bytesPerSecond: rate / 10,

    async open() {
      // Relies on the caller having seen `loadSerial` return a module, as `createDevice` does.
      const { SerialPort } = (await loadSerial())!
      const opened = new SerialPort({ path, baudRate: rate, autoOpen: false })
      port = opened
      // An 'error' event without a listener would be thrown and could end the process.
      opened.on('error', (error) => log.error('串口错误:', error))
      await finished((done) => opened.open(done))
      // A `destroy` during opening finds no open port yet, so the close is made up for here.
      if (abandoned) close()
    },

    async send(bytes) {
      const opened = port!
      const lost = new Promise<never>((_, reject) =>
        opened.once('close', () => reject(new Error('串口已断开'))),
      )
      // The close at the end of `send` also rejects `lost`, when nobody waits for it any more;
      // without this it would be an unhandled rejection.
      lost.catch(() => {})
      await Promise.race([finished((done) => opened.write(bytes, undefined, done)), lost])
      // Waits until the bytes have gone out; closing sooner could cut off the end of the ticket.
      await Promise.race([finished((done) => opened.drain(done)), lost])
      // Not raced against `lost`, because this very close sets it off.
      await finished((done) => opened.close(done))
    },

    destroy() {
      abandoned = true
      close()
    },
  }
}
