import { messageOf } from '@/common/error'
import type { PrinterConfig } from '@/common/printerConfig'
import { createLogger } from '@/host/utils/log'
import { withTimeout } from '@/host/utils/timeout'
import { createDevice, formatUSBError } from './transports'
import { inTurn } from './turns'

const log = createLogger('ESC/POS')

/**
 * Puts a whole document out on a device when its turn comes. Succeeds only when every byte is
 * out; fails with a text for the user, a write error after the words of `writeFailure`.
 */
export async function deliver(
  config: PrinterConfig,
  bytes: Buffer,
  writeFailure = '打印数据发送失败: ',
): Promise<void> {
  const device = await createDevice(config)
  await inTurn(device.key, async () => {
    try {
      await withTimeout(device.open(), device.openLimit, '连接打印机')
    } catch (error) {
      log.error('打开打印机失败:', error)
      device.destroy()
      throw new Error(formatUSBError(messageOf(error)))
    }
    const transmission = device.bytesPerSecond ? (bytes.length / device.bytesPerSecond) * 1000 : 0
    try {
      await withTimeout(device.send(bytes), 10_000 + transmission, '发送打印数据')
    } catch (error) {
      device.destroy()
      throw new Error(writeFailure + messageOf(error))
    }
  })
}
