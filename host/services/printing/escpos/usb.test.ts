/*
 * Runs `deliver` and `getUSBPrinters` against a fake USB library that knows two devices, a storage
 * stick and a printer. What is sent lands in `printed` with its endpoint number, which shows the
 * chosen way out. The tests also look at `opened`, since a job has to leave the device closed
 * whether it succeeds or fails.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { deliver } from './deliver'
import { getUSBPrinters } from './usb'

const printed: string[] = []

/**
 * The first interface has no endpoints, so the search must go on to the second, whose class the
 * caller sets.
 */
const device = (vendorId: number, productId: number, interfaceClass: number) => ({
  vendorId,
  productId,
  opened: false,
  configuration: {
    interfaces: [
      { interfaceNumber: 0, alternate: { interfaceClass: 3, endpoints: [] } },
      {
        interfaceNumber: 1,
        alternate: {
          interfaceClass,
          endpoints: [
            { endpointNumber: 2, direction: 'in', type: 'bulk' },
            { endpointNumber: 3, direction: 'out', type: 'bulk' },
          ],
        },
      },
    ],
  },
  async open() {
    this.opened = true
  },
  async close() {
    this.opened = false
  },
  claimInterface: vi.fn(async () => {}),
  releaseInterface: async () => {},
  // Both kernel driver calls fail, and printing has to work all the same.
  detachKernelDriver: () => Promise.reject(new Error('no kernel driver attached')),
  attachKernelDriver: () => Promise.reject(new Error('kernel driver already attached')),
  async nativeTransferOut(endpoint: number, _timeout: number, bytes: Buffer) {
    printed.push(`${endpoint} ${bytes}`)
    // The full length counts as success; a smaller number would make `send` throw.
    return bytes.length
  },
})

/**
 * It has a bulk way out too and comes first in the list, so only the interface class tells it from
 * the printer.
 */
const stick = device(0x0951, 0x1666, 8)
const printer = device(0x0416, 0x5011, 7)

vi.mock('usb', () => ({
  usb: {
    getDevices: async () => [stick, printer],
    findDeviceByIds: async (vendorId: number, productId: number) =>
      [stick, printer].find((each) => each.vendorId === vendorId && each.productId === productId),
  },
}))

// `void` matters: a function returned from `beforeEach` is run by Vitest as a cleanup, and a spy
// is a function.
beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}))
afterEach(() => vi.restoreAllMocks())

test('printers are told from other USB devices', async () => {
  expect(await getUSBPrinters()).toEqual([
    {
      id: 0,
      vendorId: 0x0416,
      productId: 0x5011,
      type: 'usb',
      vendor: 'gprinter',
      name: '佳博 GPrinter POS',
    },
  ])
})

test('a job goes to the printer of the ids, without ids to the first one', async () => {
  printed.length = 0
  // The ids are read as hexadecimal with or without the prefix, so "5011" finds 0x5011.
  await deliver({ type: 'usb', vendorId: '0x0416', productId: '5011' }, Buffer.from('one'))
  await deliver({ type: 'usb' }, Buffer.from('two'))
  expect(printed).toEqual(['3 one', '3 two'])
  expect(printer.opened).toBe(false)
  await expect(
    deliver({ type: 'usb', vendorId: '0483', productId: '5720' }, Buffer.from('three')),
  ).rejects.toThrow('USB 打印功能不可用（未找到USB打印机）')
})

test.each([
  ['incompatible driver is installed for this interface', 'USB打印机访问失败'],
  ['failed to open device (errno 13)', 'USB打印机访问被拒绝'],
  ['interface is busy (errno 16)', 'USB打印机正忙'],
  ['device disconnected (errno 19)', 'USB打印机已断开连接'],
  ['something else', '打开打印机失败: something else'],
])('%s: advice for the user, and the device is free again', async (message, advice) => {
  // Claiming fails after the device has been opened, so the check below proves that it was closed
  // again.
  printer.claimInterface.mockRejectedValueOnce(new Error(message))
  await expect(deliver({ type: 'usb' }, Buffer.from('x'))).rejects.toThrow(advice)
  expect(printer.opened).toBe(false)
})
