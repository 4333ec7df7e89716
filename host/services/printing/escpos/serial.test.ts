/*
 * Runs `deliver` against a fake serialport module and checks which port calls happen in which
 * order, and which error text a bad configuration gives. The fake writes each call into `steps`,
 * and `lineStands` makes its drain hang. Both are shared by the tests, so the hooks reset them
 * around each one.
 */
import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { buildPrinterConfigFromRow } from '@/common/printerConfig'
import { deliver } from './deliver'

type Done = (error?: Error) => void

const steps: string[] = []
let lineStands = false

vi.mock('serialport', () => ({
  SerialPort: class extends EventEmitter {
    isOpen = false
    constructor(private options: { path: string; baudRate: number }) {
      super()
    }
    open(done: Done) {
      // Any path but COM3 fails through the callback and leaves `isOpen` false, so no close
      // follows.
      if (this.options.path !== 'COM3') return done(new Error('File not found'))
      this.isOpen = true
      steps.push(`open ${this.options.baudRate}`)
      done()
    }
    write(bytes: Buffer, _encoding: undefined, done: Done) {
      steps.push(`write ${bytes.length}`)
      done()
    }
    drain(done: Done) {
      // Never calling `done` leaves the drain pending, like a printer that has stopped taking
      // data.
      if (lineStands) return
      steps.push('drain')
      done()
    }
    flush(done: Done) {
      steps.push('discard')
      done()
    }
    close(done: Done) {
      this.isOpen = false
      steps.push('close')
      done()
    }
  },
}))

const port = buildPrinterConfigFromRow({
  connection_type: 'serial',
  connection_config: '{"serial_port":"COM3"}',
  escpos_config: null,
})

beforeEach(() => {
  steps.length = 0
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  lineStands = false
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('a serial port closes only when its line is empty', async () => {
  await deliver(port, Buffer.alloc(6))
  expect(steps).toEqual(['open 9600', 'write 6', 'drain', 'close'])
})

test('a line that stands still is given up after the time that the bytes need', async () => {
  lineStands = true
  vi.useFakeTimers()
  // At 9600 baud, 960 bytes need one second; the expected limit of 11000 ms is ten seconds more.
  const stuck = deliver(port, Buffer.alloc(960))
  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when it comes.
  const reply = expect(stuck).rejects.toThrow('发送打印数据 超时 (11000ms)')
  await vi.advanceTimersByTimeAsync(11_000)
  await reply
  expect(steps).toEqual(['open 9600', 'write 960', 'discard', 'close'])
})

// A Bluetooth printer with a port takes the serial path and fails with the same text; one with
// only an address is refused before any port is opened.
test.each([
  [{ type: 'serial', port: 'COM9' }, '打开打印机失败: File not found'],
  [{ type: 'bluetooth', port: 'COM9' }, '打开打印机失败: File not found'],
  [{ type: 'bluetooth', address: '00:11:22:33:44:55' }, '直接蓝牙地址连接暂不支持。'],
  [{ type: 'bluetooth' }, '蓝牙打印机配置不完整'],
])('%o fails with advice', async (config, advice) => {
  await expect(deliver(config, Buffer.alloc(1))).rejects.toThrow(advice)
})
