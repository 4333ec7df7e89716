/*
 * Checks which device a printer's row resolves to, and how USB ids are read. The cases pair a
 * connection type with two configurations and show which of them wins.
 */
import { expect, test } from 'vitest'
import { buildPrinterConfigFromRow, normalizeUsbId, type PrinterConfig } from './printerConfig'

type Row = [type: string | null, escpos: object | null, connection: object | null, PrinterConfig]

test.each<Row>([
  [
    null,
    { type: 'network', vendorId: '0x0483', productId: '5720' },
    { vendor_id: '0416' },
    { type: 'usb', vendorId: '0x0483', productId: '5720' },
  ],
  [
    'usb',
    null,
    { vendor_id: '0416', productId: '5011' },
    { type: 'usb', vendorId: '0416', productId: '5011' },
  ],
  [
    'wifi',
    { ip: '10.0.0.5' },
    { ip: '10.0.0.9', port: 9200 },
    { type: 'network', ip: '10.0.0.5', port: 9100 },
  ],
  [
    'ethernet',
    null,
    { ip: '10.0.0.9', port: 'COM1' },
    { type: 'network', ip: '10.0.0.9', port: 9100 },
  ],
  ['serial', null, { serial_port: 'COM3' }, { type: 'serial', port: 'COM3', baudRate: 9600 }],
  [
    'bluetooth',
    null,
    { address: '00:11', baud_rate: 19200 },
    { type: 'bluetooth', address: '00:11', baudRate: 19200 },
  ],
  [
    'network',
    { type: 'network', ip: '10.0.0.5' },
    { ip: '10.0.0.9' },
    { type: 'network', ip: '10.0.0.5' },
  ],
])('the device of a row with connection type %s', (type, escpos, connection, config) => {
  // One configuration goes in as JSON text and the other as an object, since a row may hold
  // either.
  const row = {
    connection_type: type,
    escpos_config: escpos && JSON.stringify(escpos),
    connection_config: connection,
  }
  expect(buildPrinterConfigFromRow(row)).toEqual(config)
})

test('USB ids in text are hexadecimal', () => {
  // The text '1155' is 0x1155 = 4437, while the number 1155 stays; '12g' is read up to the g, 0x12
  // = 18.
  const ids = ['0483', ' 0x0483 ', '1155', 1155, '12g', 'port', '', null]
  expect(ids.map(normalizeUsbId)).toEqual([1155, 1155, 4437, 1155, 18, 'port', '', null])
})
