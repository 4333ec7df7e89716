/*
 * Picks the `Device` that fits a printer configuration and words the errors that a user gets to
 * read. `createDevice` checks what can be known before opening, such as a missing IP address or
 * serial module, and fails at once. `formatUSBError` serves the later step, turning the message of
 * a failed opening into advice.
 */
import { networkPort, normalizeUsbId, type PrinterConfig } from '@/common/printerConfig'
import type { Device } from './device'
import { networkDevice } from './network'
import { loadSerial, serialDevice } from './serial'
import { usbDevice } from './usb'

/** Fails with a text that tells the user what to do. */
export async function createDevice(config: PrinterConfig): Promise<Device> {
  switch (config.type) {
    case 'usb':
      return usbDevice(normalizeUsbId(config.vendorId), normalizeUsbId(config.productId))
    case 'network':
      if (!config.ip) throw new Error('网络打印机配置不完整：缺少 IP 地址')
      return networkDevice(config.ip, networkPort(config.port))
    case 'serial':
      // Checked here because `open` of the serial device takes the module for granted.
      if (!(await loadSerial())) throw new Error('串口模块未安装或不可用')
      return serialDevice(String(config.port ?? ''), config.baudRate)
    case 'bluetooth':
      // A paired Bluetooth printer is driven through its virtual serial port, so a port wins over
      // an address. An address alone ends in the error below, with instructions for pairing.
      if (config.port) {
        if (!(await loadSerial())) throw new Error('串口模块未安装，蓝牙打印需虚拟串口')
        return serialDevice(String(config.port), config.baudRate)
      }
      throw new Error(
        config.address
          ? '直接蓝牙地址连接暂不支持。\n' +
              '请在系统设置中配对蓝牙打印机，配对后系统会创建虚拟串口（如 COM3），\n' +
              '然后选择"串口"连接方式填写对应串口号。'
          : '蓝牙打印机配置不完整：需要虚拟串口号或蓝牙地址',
      )
    default:
      throw new Error(`不支持的打印机类型: ${config.type}`)
  }
}

/**
 * Pairs of an error name and the advice for it. The names must match those that `named` in the USB
 * device puts before its messages.
 */
const openAdvice: [name: string, text: string][] = [
  [
    'LIBUSB_ERROR_NOT_FOUND',
    `USB打印机访问失败：设备未找到或驱动不兼容。

解决方案：
1. 【推荐】改用"系统打印机 + HTML打印"模式
   - 安装打印机厂商提供的驱动
   - 在打印机设置中选择"HTML打印"模式

2. 【可选】安装 WinUSB 驱动（允许直接USB访问）
   - 下载 Zadig 工具：https://zadig.akeo.ie
   - 运行 Zadig，选择你的打印机
   - 安装 WinUSB 驱动
   - 注意：这会替换原有驱动，可能影响其他软件使用该打印机

3. 【推荐】使用网络连接
   - 如果打印机支持网络，改用网络连接方式
   - 设置打印机IP地址和端口（通常是9100）`,
  ],
  [
    'LIBUSB_ERROR_ACCESS',
    `USB打印机访问被拒绝。

解决方案：
1. 以管理员身份运行程序
2. 检查打印机是否被其他程序占用
3. 重新插拔USB线缆`,
  ],
  [
    'LIBUSB_ERROR_BUSY',
    `USB打印机正忙或被其他程序占用。

解决方案：
1. 关闭可能正在使用打印机的其他程序
2. 重新插拔USB线缆
3. 重启打印机`,
  ],
  [
    'LIBUSB_ERROR_NO_DEVICE',
    `USB打印机已断开连接。

解决方案：
1. 检查USB线缆是否正确连接
2. 尝试换一个USB端口
3. 重启打印机`,
  ],
]

/** What the user reads when a device cannot be opened. */
export function formatUSBError(message: string): string {
  // "LIBUSB_ERROR_BUSY: interface is busy" gives the advice for a busy printer. A message without
  // a known name, such as "File not found" from a serial port, is shown behind a general prefix.
  return openAdvice.find(([name]) => message.includes(name))?.[1] ?? `打开打印机失败: ${message}`
}
