import type { Id } from './id'
import { readRecord } from './json'

type DeviceType = 'usb' | 'network' | 'serial' | 'bluetooth'

export interface PrinterConfig {
  type?: DeviceType | (string & {})
  /** Text is hexadecimal, with or without "0x". */
  vendorId?: number | string | null
  productId?: number | string | null
  ip?: string
  /** The TCP port of a network printer, the port's name of a serial one. */
  port?: number | string | null
  baudRate?: number | string | null
  address?: string
  name?: string
}

/** What printing reads of a row of `printers`. */
export interface PrinterRow {
  id: Id
  name: string
  status: number
  print_mode: string | null
  device_name: string | null
  connection_type: string | null
  connection_config: unknown
  escpos_config: unknown
  paper_size: string | null
  dpi: number | null
}

interface ConnectionConfig {
  ip?: string
  port?: number | string
  serial_port?: string
  baud_rate?: number
  baudRate?: number
  address?: string
  name?: string
  vendor_id?: string
  vendorId?: string
  product_id?: string
  productId?: string
}

/** Which device a printer row means. */
export function buildPrinterConfigFromRow(
  row: Pick<PrinterRow, 'connection_type' | 'connection_config' | 'escpos_config'>,
): PrinterConfig {
  const connection: ConnectionConfig = readRecord(row.connection_config)
  const config: PrinterConfig = readRecord(row.escpos_config)
  const baudRate = connection.baud_rate || connection.baudRate || 9600

  switch (row.connection_type || 'usb') {
    case 'usb':
      return config.vendorId
        ? { ...config, type: 'usb' }
        : {
            ...config,
            type: 'usb',
            vendorId: connection.vendor_id || connection.vendorId,
            productId: connection.product_id || connection.productId,
          }
    case 'serial':
      return {
        ...config,
        type: 'serial',
        port: connection.port || connection.serial_port,
        baudRate,
      }
    case 'wifi':
    case 'ethernet': {
      const { ip, port } = config.ip ? config : connection
      return { ...config, type: 'network', ip, port: networkPort(port) }
    }
    case 'bluetooth': {
      const { port, address, name } = connection
      return { ...config, type: 'bluetooth', port, address, name, baudRate }
    }
    default:
      return { ...config }
  }
}

/** A new printer's row holds "COM1" as its port, also when it is then set up for the network. */
export function networkPort(port: unknown): number {
  const number = Number(port)
  return Number.isInteger(number) && number > 0 && number < 65536 ? number : 9100
}

/** Text ids are always hexadecimal: both "0483" and "0x0483" are 1155. */
export function normalizeUsbId<T>(id: T): T | number {
  if (typeof id !== 'string') return id
  const number = parseInt(id.trim(), 16)
  return Number.isNaN(number) ? id : number
}

/** A USB id in capitals, filled with zeros to so many digits. */
export const hexDigits = (id: unknown, digits = 0): string =>
  Number(id).toString(16).toUpperCase().padStart(digits, '0')

export const hexId = (id: unknown, digits = 0): string => `0x${hexDigits(id, digits)}`

/** The printer that the host proposes to make of a tested device. */
export interface Suggestion {
  name: string
  connection_type: string
  print_mode: string
  paper_size?: string
  system_printer_name?: string
  usb_vendor_id?: number | string
  usb_product_id?: number | string
  serial_port?: string
  baud_rate?: number
  ip_address?: string
  port?: number
}
