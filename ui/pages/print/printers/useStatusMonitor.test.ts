/*
 * Tests the status monitor against a faked bridge and fake timers, so that half a minute passes at
 * once. `monitor` gives each row its index as id, runs the composable in an effect scope in place
 * of a component, and collects the reports sent to the store. The tests then move the clock and
 * compare the online map and the reports.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import type { StatusReport } from '@/host/services/printing/records/printerStatus'
import type { StoredPrinter } from '@/ui/lib/printing/printers'
import { useStatusMonitor } from './useStatusMonitor'

afterEach(() => void vi.useRealTimers())

const escpos = (config: object) => ({ print_mode: 'escpos', escpos_config: JSON.stringify(config) })

function monitor(rows: Partial<StoredPrinter>[]) {
  vi.useFakeTimers()
  const reports: StatusReport[] = []
  const print = {
    getPrinters: async () => ({ success: true, data: [{ name: 'POS80' }] }),
    getUSBPrinters: async () => ({ success: true, data: [{ vendorId: 1155, productId: 22339 }] }),
    testNetworkConnection: ({ timeout }: { timeout: number }) =>
      new Promise((resolve) =>
        setTimeout(resolve, timeout, { success: false, message: '连接超时' }),
      ),
  }
  const printer = {
    getAllStatus: async () => ({ success: true, data: [{ printer_id: 0, online: 1 }] }),
    // `push` returns the new length, so the report is recorded and the answer is a success in one
    // step.
    updateStatus: async (report: StatusReport) => ({ success: reports.push(report) > 0 }),
  }
  vi.stubGlobal('window', { mensaro: { print, printer } })
  // The row is spread last, so it can override the default status of 1.
  const printers = rows.map((row, id) => ({ id, status: 1, ...row }) as StoredPrinter)
  const scope = effectScope()
  return {
    reports,
    leave: () => scope.stop(),
    online: scope.run(() => useStatusMonitor(() => printers))!,
  }
}

test('shows what is stored for half a minute, then what each kind of printer answers', async () => {
  const { reports, online } = monitor([
    { device_name: 'POS58' },
    { device_name: 'POS80' },
    escpos({ type: 'usb', vendorId: '0x0483', productId: '5743' }),
    escpos({ type: 'usb', vendorId: '1155', productId: 22339 }),
    { print_mode: 'escpos', escpos_config: '{' },
    escpos({ type: 'serial' }),
    { print_mode: 'cloud' },
    { print_mode: 'escpos' },
    { device_name: 'POS80', status: 0 },
  ])
  await vi.advanceTimersByTimeAsync(29_999)
  expect([...online]).toEqual([[0, true]])

  // The first round starts at 30,000 ms. USB ids given as strings are read as hexadecimal: '5743'
  // matches 22339, while '1155' becomes 4437 and is not found. The last three rows are not probed,
  // so the map ends with six entries.
  await vi.advanceTimersByTimeAsync(1)
  expect([...online.values()]).toEqual([false, true, true, false, false, false])
  expect(reports.map(({ errorMessage }) => errorMessage)).toEqual([
    '系统打印机未找到',
    null,
    null,
    'USB设备未找到',
    expect.stringContaining('JSON'),
    null,
  ])
})

test('probes one printer at a time, and no more once the page is left', async () => {
  const { reports, leave } = monitor(Array(3).fill(escpos({ type: 'network', ip: '127.0.0.9' })))
  await vi.advanceTimersByTimeAsync(33_000)
  // The round starts at 30 s and the first probe ends at 32 s; at 33 s the second is still
  // waiting.
  expect(reports).toEqual([{ printerId: 0, online: false, errorMessage: '连接超时' }])

  leave()
  await vi.advanceTimersByTimeAsync(90_000)
  // The second probe was under way when the page was left, so it still reports; the third does not
  // start.
  expect(reports).toHaveLength(2)
})
