/*
 * Turns a stored printer row into the draft that the editor holds, checks the draft, and turns it
 * back into the statement that saves it. A row that is opened and saved untouched should come back
 * as it was, so draftOf carries along what the editor can't show. The device and the cloud account
 * share the one column escpos_config: draftOf sorts its content into escposConfig or cloudConfig,
 * and the print mode decides which of them savePrinter writes. savePrinter checks nothing itself,
 * so call draftProblem first.
 */
import type { Id } from '@/common/id'
import { isRecord, parseJson, readRecord } from '@/common/json'
import { storedPaper } from '@/common/papers'
import { networkPort, normalizeUsbId, type PrinterConfig } from '@/common/printerConfig'
import type { GuardedStatement } from '@/common/sql'
import { updateById } from '@/ui/lib/sql'
import { cloudProblem, readCloudConfig, type CloudConfig } from './cloudServices'
import {
  insertPrinter,
  printsPages,
  protectedConfig,
  systemProblem,
  type StoredPrinter,
} from './printers'

interface ConnectionConfig {
  /** The name of a serial port, or the TCP port of a page printer. */
  port?: string | number
  baud_rate?: number
  ip?: string
  address?: string
  name?: string
  system_printer_name?: string
}

/** What the editor holds. Values and keys that it has no control for pass through it. */
export interface PrinterDraft {
  /** A new printer has none. */
  id?: Id
  name: string
  type: string | null
  device_name: string
  connection_type: string
  print_mode: string
  paper_size: string
  custom_width: number
  custom_height: number
  dpi: number | null
  connectionConfig: ConnectionConfig
  escposConfig: PrinterConfig
  cloudConfig: CloudConfig
}

export const newPrinterDraft = (): PrinterDraft => ({
  name: '',
  type: null,
  device_name: '',
  connection_type: 'usb',
  print_mode: 'escpos',
  paper_size: '58mm',
  custom_width: 58,
  custom_height: 200,
  dpi: 300,
  connectionConfig: { port: 'COM1', baud_rate: 9600, ip: '', address: '', name: '' },
  escposConfig: { type: 'usb', vendorId: '', productId: '', ip: '', port: 9100 },
  cloudConfig: readCloudConfig(),
})

export function draftOf(row: StoredPrinter): PrinterDraft {
  const usual = newPrinterDraft()
  const paper = readRecord(row.paper_size)
  // A custom size is stored as JSON such as {"size":"custom","width":58,"height":200}. A plain
  // name such as 58mm leaves `custom` undefined, and the width and height below fall back to 80
  // and 200.
  const custom = paper.size === 'custom' ? paper : undefined
  const config = parseJson(row.escpos_config ?? '')
  // A cloud printer that now prints pages still has its account there.
  const isCloud = isRecord(config) && (row.print_mode === 'cloud' || 'service' in config)
  // Null and empty columns take defaults that differ from those of a new draft: a row without
  // paper opens as 80mm and one without a mode as html, where a new printer starts with 58mm and
  // escpos.
  return {
    id: row.id,
    name: row.name,
    type: row.type,
    device_name: row.device_name ?? '',
    connection_type: row.connection_type || 'usb',
    print_mode: row.print_mode || 'html',
    paper_size: custom ? 'custom' : row.paper_size || '80mm',
    custom_width: Number(custom?.width) || 80,
    custom_height: Number(custom?.height) || 200,
    dpi: row.dpi || 300,
    connectionConfig: row.connection_config
      ? readRecord(row.connection_config)
      : usual.connectionConfig,
    escposConfig: isRecord(config) && !isCloud ? config : usual.escposConfig,
    cloudConfig: isCloud ? readCloudConfig(config) : usual.cloudConfig,
  }
}

/**
 * Three connections count as one kind of device. `system` and `parallel` have no entry, so
 * deviceConfig keeps the type that the config already had.
 */
const deviceTypes: Record<string, string | undefined> = {
  usb: 'usb',
  serial: 'serial',
  bluetooth: 'bluetooth',
  wifi: 'network',
  ethernet: 'network',
  network: 'network',
}

/**
 * The connection outranks the type inside escposConfig: type usb with the connection ethernet
 * yields network.
 */
const deviceConfig = ({ escposConfig, connection_type }: PrinterDraft): PrinterConfig => ({
  ...escposConfig,
  type: deviceTypes[connection_type] ?? escposConfig.type,
})

export const isOnNetwork = ({ connection_type }: PrinterDraft) =>
  deviceTypes[connection_type] === 'network'

/** Where the address of a printer on the network stands. */
export const addressOf = (draft: PrinterDraft) =>
  draft.print_mode === 'escpos' ? draft.escposConfig : draft.connectionConfig

export const needsDeviceName = ({ print_mode, type }: PrinterDraft) => printsPages(print_mode, type)

const lacksUsbIds = ({ vendorId, productId }: PrinterConfig) => !vendorId || !productId

/**
 * Matters in escpos mode only. A network printer needs the ip of escposConfig, not the one in
 * connectionConfig, while serial and bluetooth need the port of connectionConfig.
 */
function deviceProblem({ connection_type: type, connectionConfig, escposConfig }: PrinterDraft) {
  if (type === 'usb' && lacksUsbIds(escposConfig)) return '请填写USB打印机的VID和PID'
  if (deviceTypes[type] === 'network' && !escposConfig.ip) return '请输入IP地址'
  if (type === 'serial' && !connectionConfig.port) return '请输入串口号'
  if (type === 'bluetooth' && !connectionConfig.port)
    return '请输入蓝牙打印机的虚拟串口号（如 COM3）'
  return systemProblem(type)
}

/** Why the draft can't be saved: it lacks what its print jobs will need. */
export function draftProblem(draft: PrinterDraft): string | undefined {
  const { print_mode: mode } = draft
  if (!draft.name) return '请输入打印机名称'
  // Printers of old have a purpose that is no longer offered, and keep it.
  if (draft.id === undefined && !draft.type) return '请选择打印机用途'
  // Only the part that the print mode uses is checked, so missing USB ids don't stop a printer
  // that prints pages.
  const problem =
    (mode === 'cloud' && cloudProblem(draft.cloudConfig)) ||
    (mode === 'escpos' && deviceProblem(draft))
  if (problem) return problem
  // Asked whatever the mode: a label printer in escpos mode needs its USB ids and, since labels
  // print as pages, a device name as well. A name made of spaces counts as empty.
  if (needsDeviceName(draft) && !draft.device_name.trim()) {
    return draft.connection_type === 'usb' ? '请输入USB设备名称' : '请输入系统打印机名称'
  }
}

export function savePrinter(draft: PrinterDraft, now: string): GuardedStatement {
  const { id, name, type, device_name, connection_type, print_mode, paper_size } = draft
  const row = {
    name,
    type,
    device_name,
    connection_type,
    connection_config: JSON.stringify(draft.connectionConfig),
    print_mode,
    paper_size: storedPaper(paper_size, draft.custom_width, draft.custom_height),
    dpi: draft.dpi || 300,
  }
  // Null in html mode. An update then keeps what escpos_config holds, through the COALESCE in
  // protectedConfig, so switching to html and back doesn't lose the device. A new row gets NULL.
  const config = { escpos: deviceConfig(draft), cloud: draft.cloudConfig }[print_mode] ?? null
  if (id === undefined) return insertPrinter(row, config, now)
  return updateById('printers', id, {
    ...row,
    escpos_config: protectedConfig(config, 'escpos_config'),
  })
}

/** The device of an unsaved draft, or the words that ask for what is missing. */
export function deviceToTest(draft: PrinterDraft): PrinterConfig | string {
  const config = deviceConfig(draft)
  const { type, ip, vendorId, productId } = config
  switch (type) {
    case 'usb':
      if (lacksUsbIds(config)) return '请先配置VID和PID，或点击"扫描USB打印机"自动获取'
      return { type, vendorId: normalizeUsbId(vendorId), productId: normalizeUsbId(productId) }
    case 'network':
      return ip ? { type, ip, port: networkPort(config.port) } : '请输入打印机IP地址'
    case 'serial':
    case 'bluetooth': {
      const { port, address, baud_rate } = draft.connectionConfig
      // The port wins over the address, and a missing baud rate becomes 9600.
      if (port || address) return { type, port: port || address, baudRate: baud_rate || 9600 }
      return type === 'serial' ? '请输入串口号' : '请输入蓝牙虚拟串口号'
    }
    default:
      return { type }
  }
}
