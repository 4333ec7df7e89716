import { messageOf } from '@/common/error'
import { withTimeout } from '@/host/utils/timeout'
import { hasPrinterInventory } from '@/shell/windowsPrinters'
import {
  getWindowsPrintersWMI,
  networkEntries,
  serialEntries,
  systemEntries,
  usbEntries,
} from './deviceLists'
import type { DeviceLog } from './deviceLog'
import { loadSerial } from './escpos/serial'
import { loadUsb } from './escpos/usb'
import {
  checkBonjourAvailable,
  discoverBonjourPrinters,
  getLocalIPs,
  type Availability,
} from './networkDiscovery'

/** The reply of a search, with the count of each list and of all together. */
function finish<Lists extends Record<string, unknown[]>>(data: Lists, deviceLog: DeviceLog) {
  const counts = Object.entries(data).map(([name, list]) => [name, list.length] as const)
  const total = counts.reduce((sum, [, count]) => sum + count, 0)
  deviceLog.info(`========== 扫描完成，共发现 ${total} 个设备 ==========`)
  const summary = { total, ...(Object.fromEntries(counts) as Record<keyof Lists, number>) }
  return { success: true as const, data, logs: deviceLog.lines, summary }
}

/** Searches one kind of device after the other; a search that fails never stops the next. */
export async function discoverAllDevices(deviceLog: DeviceLog) {
  const search = async <T extends { displayName: string; isDefault?: boolean }>(
    what: string,
    found: string,
    find: () => Promise<T[]>,
  ): Promise<T[]> => {
    try {
      const devices = await find()
      deviceLog.success(`✓ 发现 ${devices.length} 个${found}`)
      for (const device of devices) {
        const mark = device.isDefault === undefined ? '' : device.isDefault ? ' (默认)' : ' '
        deviceLog.info(`  - ${device.displayName}${mark}`)
      }
      return devices
    } catch (error) {
      deviceLog.error(`✗ 扫描${what}失败: ${messageOf(error)}`)
      return []
    }
  }

  deviceLog.info('========== 开始扫描所有打印设备 ==========')
  deviceLog.info('1/4 正在扫描系统打印机...')
  const system = await search('系统打印机', '系统打印机', systemEntries)
  deviceLog.info('2/4 正在扫描USB打印机...')
  const usb = await search('USB打印机', 'USB打印机', usbEntries)
  deviceLog.info('3/4 正在扫描串口设备...')
  const serial = await search('串口设备', '串口设备', serialEntries)
  deviceLog.info('4/4 正在扫描网络打印机...')
  const interfaces = getLocalIPs()
  deviceLog.info(`检测到 ${interfaces.length} 个本地网络接口`)
  let network: Awaited<ReturnType<typeof networkEntries>> = []
  if (interfaces[0]) {
    deviceLog.info(`扫描子网 ${interfaces[0].subnet}.*:9100 ...`)
    network = await search('网络打印机', '网络打印机', networkEntries)
  } else {
    deviceLog.warning('未检测到网络接口，跳过网络扫描')
  }

  return finish({ system, usb, serial, network }, deviceLog)
}

async function checkServicesAvailability() {
  const state = (available: boolean, reason: string): Availability =>
    available ? { available } : { available, reason }
  return {
    bonjour: await checkBonjourAvailable(),
    wmi: state(hasPrinterInventory, '仅支持 Windows 系统'),
    usb: state(!(await loadUsb()).error, 'USB 模块未正确加载'),
    serial: state(Boolean(await loadSerial()), '串口模块未加载'),
  }
}

export interface DiscoveryOptions {
  useBonjour?: boolean
  useWMI?: boolean
  useUSB?: boolean
  useSerial?: boolean
  useNetworkScan?: boolean
  bonjourTimeout?: number
}

/** Searches through every source at once, each within its own limit. */
export async function discoverAllPrintersEnhanced(options: DiscoveryOptions, deviceLog: DeviceLog) {
  const errors: Record<string, string> = {}
  const search = async <T>(
    name: string,
    wanted: boolean,
    service: Availability,
    limit: number,
    label: string,
    find: () => Promise<T[]>,
  ): Promise<T[]> => {
    if (!wanted) return []
    try {
      if (!service.available) throw new Error(service.reason)
      return await withTimeout(find(), limit, label)
    } catch (error) {
      errors[name] = messageOf(error)
      return []
    }
  }

  deviceLog.info('========== 开始增强版设备扫描 ==========')
  const system = await systemEntries().then(
    (printers) => {
      deviceLog.success(`✓ 系统打印机列表: 发现 ${printers.length} 个系统打印机`)
      return printers
    },
    (error) => {
      deviceLog.error(`✗ 系统打印机列表: ${messageOf(error)}`)
      return []
    },
  )

  deviceLog.info('正在使用增强版发现（Bonjour/WMI/USB/串口）...')
  const services = await checkServicesAvailability()
  const listening = Number(options.bonjourTimeout) || 5000
  const on = (choice?: boolean) => choice !== false
  const [bonjour, wmi, usb, serial, network] = await Promise.all([
    search(
      'bonjour',
      on(options.useBonjour),
      services.bonjour,
      listening + 2000,
      'Bonjour发现',
      () => discoverBonjourPrinters(listening),
    ),
    search('wmi', on(options.useWMI), services.wmi, 10_000, 'WMI检测', getWindowsPrintersWMI),
    search('usb', on(options.useUSB), services.usb, 5000, 'USB检测', usbEntries),
    search('serial', on(options.useSerial), services.serial, 5000, '串口检测', serialEntries),
    search(
      'network',
      options.useNetworkScan === true,
      { available: true },
      60_000,
      '网络扫描',
      networkEntries,
    ),
  ])

  deviceLog.info('========== 服务可用性检测 ==========')
  const tellService = (label: string, { available, reason, installGuide }: Availability) => {
    if (available) deviceLog.success(`✓ ${label}: 可用`)
    else deviceLog.warning(`✗ ${label}: ${reason}`)
    if (installGuide) deviceLog.info(`  安装指南: ${installGuide}`)
  }
  tellService('WMI', services.wmi)
  tellService('Bonjour/mDNS', services.bonjour)
  tellService('USB', services.usb)
  tellService('串口', services.serial)

  deviceLog.info('========== 设备发现结果 ==========')
  const tellFound = (label: string, name: string, count: number, what: string, lines: string[]) => {
    if (count > 0) deviceLog.success(`✓ ${label}: 发现 ${count} 个${what}`)
    else if (errors[name]) deviceLog.warning(`✗ ${label}: ${errors[name]}`)
    for (const line of lines) deviceLog.info(`  - ${line}`)
  }
  tellFound(
    'WMI',
    'wmi',
    wmi.length,
    '打印机',
    wmi.map((each) => `${each.displayName} [${each.connectionType}] 端口:${each.portName}`),
  )
  tellFound(
    'Bonjour/mDNS',
    'bonjour',
    bonjour.length,
    '网络打印机',
    bonjour.map((each) => `${each.displayName} (${each.ip}:${each.port})`),
  )
  tellFound('USB', 'usb', usb.length, '打印机', [])
  tellFound('串口', 'serial', serial.length, '设备', [])

  const lists = { system, wmi, bonjour, usb, serial, network }
  return { ...finish(lists, deviceLog), servicesStatus: services, errors }
}
