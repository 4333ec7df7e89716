import { messageOf } from '@/common/error'
import { hexId } from '@/common/printerConfig'
import { createLogger } from '@/host/utils/log'
import { listSystemPrinters } from '@/shell/printing'
import { openWindows } from '@/shell/windows'
import { hasPrinterInventory, readPrinterInventory } from '@/shell/windowsPrinters'
import { loadSerial } from './escpos/serial'
import { getUSBPrinters, loadUsb } from './escpos/usb'
import { scanNetworkPrinters } from './networkDiscovery'

const log = createLogger('PrinterDiscovery')

/** Whether USB printers can be driven directly, and if not what the user can do. */
export async function checkUSBAvailability() {
  const { error } = await loadUsb()
  if (!error) return { available: true as const, message: 'USB ESC/POS功能正常' }
  if (error.message.includes('The specified procedure could not be found')) {
    return {
      available: false as const,
      error: error.message,
      reason: '系统缺少必要的运行库',
      solution: '请安装 Visual C++ Redistributable for Visual Studio 2015-2022',
      alternatives: [
        '1. 使用"HTML打印模式" - 通过系统打印驱动打印（推荐）',
        '2. 使用"网络打印" - 通过IP地址连接打印机',
        '3. 安装VC++ Runtime后重启应用',
      ],
      downloadUrl: 'https://aka.ms/vs/17/release/vc_redist.x64.exe',
    }
  }
  return {
    available: false as const,
    error: error.message,
    reason: 'USB模块加载失败',
    solution: '建议使用HTML打印模式或网络打印',
    alternatives: ['1. 切换到"HTML打印模式"', '2. 使用网络打印（IP地址连接）', '3. 联系技术支持'],
  }
}

export function getPrinters() {
  if (openWindows().length === 0) throw new Error('未找到窗口')
  return listSystemPrinters()
}

export async function getAvailableUSBPrinters() {
  const usbStatus = await checkUSBAvailability()
  if (!usbStatus.available) return { success: false as const, error: usbStatus.solution, usbStatus }
  return { success: true as const, data: await getUSBPrinters() }
}

export async function systemEntries() {
  const printers = await listSystemPrinters()
  return printers.map((raw, index) => ({
    id: `system-${index}`,
    type: 'system' as const,
    name: raw.name,
    displayName: raw.displayName || raw.name,
    description: raw.description || '',
    status: raw.status,
    isDefault: raw.isDefault,
    options: raw.options,
    raw,
  }))
}

export async function usbEntries() {
  const printers = await getUSBPrinters()
  return printers.map((raw, index) => ({
    id: `usb-${index}`,
    type: 'usb' as const,
    vendorId: raw.vendorId,
    productId: raw.productId,
    displayName: `USB打印机 (VID:${hexId(raw.vendorId)} PID:${hexId(raw.productId)})`,
    raw,
  }))
}

export async function serialEntries() {
  const ports = (await (await loadSerial())?.SerialPort.list()) ?? []
  return ports.map(({ path, manufacturer, serialNumber, vendorId, productId }, index) => ({
    id: `serial-${index}`,
    type: 'serial' as const,
    path,
    manufacturer: manufacturer || '未知',
    serialNumber: serialNumber || '',
    vendorId,
    productId,
    displayName: manufacturer ? `${path} (${manufacturer})` : path,
  }))
}

/** Sweeps the subnet of the first local interface. */
export async function networkEntries() {
  const hits = await scanNetworkPrinters({})
  return hits.map((raw, index) => ({
    id: `network-${index}`,
    type: 'network' as const,
    ip: raw.ip,
    port: raw.port,
    displayName: `网络打印机 (${raw.ip}:${raw.port})`,
    raw,
  }))
}

function connectionTypeOf(portName: string, isNetwork: boolean): string {
  const port = portName.toUpperCase()
  if (port.startsWith('USB')) return 'usb'
  if (port.startsWith('COM')) return 'serial'
  if (port.startsWith('LPT')) return 'parallel'
  if (port.includes('.') || port.startsWith('IP_') || isNetwork) return 'network'
  return 'unknown'
}

/** The entries of the Windows inventory, which names a single printer without a list. */
export function readInventory(json: string) {
  if (!json.trim()) return []
  const records: Record<string, unknown>[] = [JSON.parse(json)].flat()
  return records.map((printer, index) => {
    const name = String(printer.Name ?? '')
    const portName = String(printer.PortName ?? '')
    return {
      id: `wmi-${index}`,
      type: 'system' as const,
      discoveryMethod: 'wmi' as const,
      name,
      portName,
      driverName: printer.DriverName,
      status: printer.Status,
      printerState: printer.PrinterState,
      printerStatus: printer.PrinterStatus,
      isLocal: printer.Local,
      isNetwork: printer.Network,
      isDefault: printer.Default,
      deviceId: printer.DeviceID,
      comment: printer.Comment,
      location: printer.Location,
      connectionType: connectionTypeOf(portName, Boolean(printer.Network)),
      displayName: printer.Default ? `${name} (默认)` : name,
    }
  })
}

export async function getWindowsPrintersWMI() {
  if (!hasPrinterInventory) return []
  try {
    return readInventory(await readPrinterInventory())
  } catch (error) {
    log.error('读取 Windows 打印机清单失败:', messageOf(error))
    return []
  }
}
