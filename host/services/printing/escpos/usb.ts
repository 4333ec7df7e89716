/// <reference types="w3c-web-usb" />
import type { WebUSB } from 'usb'
import { messageOf } from '@/common/error'
import { createLogger } from '@/host/utils/log'
import { withTimeout } from '@/host/utils/timeout'
import type { Device } from './device'

/**
 * Derived from the library's own signature, so it follows whatever that declares.
 */
type UsbDevice = Awaited<ReturnType<WebUSB['getDevices']>>[number]

const log = createLogger('ESC/POS')

const PRINTER_CLASS = 7

/**
 * Serves to give a model its name. Whether a device is a printer is decided by its interface
 * class, so one that is not listed here is still found.
 */
const GPrinterUsbIds = [
  { vendorId: 0x0483, productId: 0x5720, name: 'GPrinter USB' },
  { vendorId: 0x0483, productId: 0x5740, name: 'GPrinter Thermal' },
  { vendorId: 0x0483, productId: 0x5743, name: 'GPrinter Label' },
  { vendorId: 0x0416, productId: 0x5011, name: 'GPrinter POS' },
  { vendorId: 0x0416, productId: 0xaabb, name: 'GPrinter Portable' },
]

export const matchGPrinter = (vendorId: number, productId: number) =>
  GPrinterUsbIds.find((model) => model.vendorId === vendorId && model.productId === productId)

/**
 * Settles once and never rejects: a failed import is kept as `error`, so callers test `usb`
 * instead of catching.
 */
let library: Promise<{ usb: WebUSB; error?: undefined } | { usb?: undefined; error: Error }>

/** The USB library, loaded at first use, or the error that keeps it away. */
export function loadUsb() {
  library ??= import('usb').then(
    ({ usb }) => {
      log.debug('✓ ESC/POS USB 模块加载成功')
      return { usb }
    },
    (reason) => {
      const error = reason instanceof Error ? reason : new Error(String(reason))
      log.error('✗ ESC/POS USB 模块加载失败:', error.message)
      log.error('详细信息:', loadAdvice(error.message))
      return { error }
    },
  )
  return library
}

/**
 * Its text goes into the log only, and the last return covers messages that match no known cause.
 */
function loadAdvice(message: string): string {
  if (message.includes('The specified procedure could not be found')) {
    return `
原因：缺少必要的系统库或VC++ Runtime
解决方案：
1. 安装 Visual C++ Redistributable for Visual Studio 2015-2022
2. 下载地址：https://aka.ms/vs/17/release/vc_redist.x64.exe
3. 或者使用网络打印（IP地址）代替USB连接`
  }
  if (/Cannot find (module|package)/.test(message)) {
    return '\n原因：USB驱动模块未正确安装\n请重新安装依赖（npm install）'
  }
  return '\n建议：使用网络打印或串口打印代替USB连接'
}

/** The interface that takes print data: of the printer class, else any with a way out. */
function printInterface(device: UsbDevice) {
  // A device without an active configuration has no candidates, and an interface without a bulk
  // way out drops out through the empty array.
  const candidates = (device.configuration?.interfaces ?? []).flatMap((each) => {
    const out = each.alternate.endpoints.find(
      (endpoint) => endpoint.direction === 'out' && endpoint.type === 'bulk',
    )
    const isPrinter = each.alternate.interfaceClass === PRINTER_CLASS
    return out ? [{ number: each.interfaceNumber, endpoint: out.endpointNumber, isPrinter }] : []
  })
  // A storage stick with a bulk way out is still returned, with `isPrinter` false. Whoever wants
  // printers only must look at that flag.
  return candidates.find((candidate) => candidate.isPrinter) ?? candidates[0]
}

/**
 * Turns a failed read into "no", so one device cannot spoil the search through the others.
 */
function isPrinter(device: UsbDevice): boolean {
  try {
    return printInterface(device)?.isPrinter ?? false
  } catch {
    // The descriptors of a device that is being unplugged cannot be read.
    return false
  }
}

const attachedPrinters = async (usb: WebUSB) => (await usb.getDevices()).filter(isPrinter)

export async function getUSBPrinters() {
  try {
    const { usb } = await loadUsb()
    // A library that did not load gives an empty list, not an error.
    const printers = usb ? await attachedPrinters(usb) : []
    // The id is the position in this one result and can change when devices come or go; the vendor
    // and product ids identify the model.
    return printers.map(({ vendorId, productId }, id) => {
      const model = matchGPrinter(vendorId, productId)
      return {
        id,
        vendorId,
        productId,
        type: 'usb' as const,
        ...(model && { vendor: 'gprinter', name: `佳博 ${model.name}` }),
      }
    })
  } catch (error) {
    log.error('获取USB打印机失败:', error)
    return []
  }
}

const unavailable = (reason: string) =>
  new Error(`USB 打印功能不可用（${reason}）

【推荐解决方案】
1. 使用"网络连接"方式：打印机支持网络时改用 IP 地址连接，更稳定
2. 使用"系统打印机 + HTML打印"模式：利用 Windows 驱动，无需 USB 直连
3. 使用"串口连接"：部分 USB 打印机虚拟为 COM 端口

【技术原因】
USB 直连需要特定驱动支持，建议优先网络连接或系统打印机方式。`)

/** The library tells its errors in words; the advice for the user goes by the usual names. */
const errorNames: [words: RegExp, name: string][] = [
  [/disconnected|no such device|errno 19\b|error (31|433|1167)\b/i, 'LIBUSB_ERROR_NO_DEVICE'],
  [/busy|in use|already claimed|errno 16\b|error (32|170)\b/i, 'LIBUSB_ERROR_BUSY'],
  [/denied|permission|errno (1|13)\b|error 5\b/i, 'LIBUSB_ERROR_ACCESS'],
  [/not found|incompatible driver|not.?supported|unsupported|WinUSB/i, 'LIBUSB_ERROR_NOT_FOUND'],
]

/**
 * The first pattern that fits wins. "failed to open device (errno 13)" gets the access name in
 * front, by which `formatUSBError` finds its advice. The word boundary keeps "errno 16" from
 * passing as errno 1.
 */
function named(error: unknown): Error {
  const message = messageOf(error)
  const name = errorNames.find(([words]) => words.test(message))?.[1]
  return new Error(name ? `${name}: ${message}` : message)
}

/** Without ids this is the first printer that is attached. */
export async function usbDevice(vendorId: unknown, productId: unknown): Promise<Device> {
  const { usb } = await loadUsb()
  if (!usb) throw unavailable('USB 打印功能在当前环境中不可用')

  // A device named by its ids need not have a printer interface; the search without ids considers
  // printers only.
  const search = vendorId
    ? usb.findDeviceByIds(Number(vendorId), Number(productId))
    : attachedPrinters(usb).then((printers) => printers[0])
  // A timeout and a library error end in the same advice, with their own message as the reason.
  const device = await withTimeout(search, 5000, '查找USB打印机').catch((error) => {
    throw unavailable(messageOf(error))
  })
  if (!device) throw unavailable('未找到USB打印机')

  // Set only after the claim has succeeded, so `close` gives back just what is really held.
  let claimed: { number: number; endpoint: number } | undefined
  let abandoned = false

  // The order matters: the interface is released first, then the system's driver can return, and
  // the device closes last. The checks let a second call pass without effect.
  const close = async () => {
    if (claimed) {
      await device.releaseInterface(claimed.number).catch(() => {})
      // Fails where the system had no driver of its own on it.
      await device.attachKernelDriver(claimed.number).catch(() => {})
      claimed = undefined
    }
    if (device.opened) await device.close()
  }
  // For the ways out on which nobody waits for the result; a failing close is only logged.
  const giveUp = () => close().catch((error) => log.debug('关闭USB打印机失败:', error))

  return {
    key: `usb:${device.vendorId}:${device.productId}`,
    openLimit: 5000,

    async open() {
      try {
        await device.open()
        const target = printInterface(device)
        // The words "not found" make `named` choose the name for a missing or unsuitable device.
        if (!target) throw new Error('print interface not found')
        // A system driver that holds the interface would block the claim. Where there is none to
        // detach, the failure does not matter.
        await device.detachKernelDriver(target.number).catch(() => {})
        await device.claimInterface(target.number)
        claimed = target
      } catch (error) {
        // The device may still be open at this point; closing it is left to `destroy`.
        throw named(error)
      }
      // A `destroy` that came during the opening may have found nothing to release, so it is
      // repeated here.
      if (abandoned) await giveUp()
    },

    async send(bytes) {
      const sent = await device.nativeTransferOut(claimed!.endpoint, 10_000, bytes)
      // A transfer can end early without an error, so the count is compared. The throw skips the
      // close below, which is then up to `destroy`.
      if (sent < bytes.length) throw new Error(`打印机只接收了 ${sent}/${bytes.length} 字节`)
      await close()
    },

    destroy() {
      abandoned = true
      void giveUp()
    },
  }
}
