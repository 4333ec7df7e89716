/*
 * Checks the connection and printing tests that are offered for printers. Network cases talk to a
 * fake printer that is started anew for every test, so its list of jobs begins empty and an exact
 * comparison is possible. System printer cases replace a function of the shell or of the browser
 * behind it, to tell a printer's failure from a page that couldn't be made.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import * as printBrowser from '@/shell/printBrowser'
import * as shell from '@/shell/printing'
import { startFakePrinter } from '@/testing/fakes/printer'
import { createDeviceLog } from './deviceLog'
import {
  sendRawCommands,
  testDeviceConnection,
  testNetworkConnection,
  testPrinterDetailed,
} from './printerCheck'

let printer: Awaited<ReturnType<typeof startFakePrinter>>
beforeEach(async () => {
  for (const level of ['log', 'debug', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  printer = await startFakePrinter()
})
afterEach(async () => {
  vi.restoreAllMocks()
  await printer.close()
})

/**
 * Runs the test with a log whose listener does nothing, since these cases look only at the answer.
 */
const runTest = (device: Parameters<typeof testDeviceConnection>[0]) =>
  testDeviceConnection(
    device,
    createDeviceLog(() => {}),
  )

test('raw commands arrive as they were sent', async () => {
  const commands = [27, 112, 0, 50, 200]
  expect(await sendRawCommands(printer.config, commands)).toEqual({
    success: true,
    message: '命令发送成功',
  })
  // The comparison covers the whole list, so an added initialisation or cut would fail it.
  expect(printer.jobs).toEqual([Buffer.from(commands)])
})

test('the detailed page has its codes where they are asked for', async () => {
  await testPrinterDetailed(printer.config)
  await testPrinterDetailed(printer.config, true)
  // The digits 1234567890 are also printed as plain text on both pages. The pattern therefore asks
  // for the bytes that come before them in a barcode or a QR code, and finds nothing on the first
  // page.
  const codes = printer.tickets().map((page) => page.match(/(\{B|1P0)1234567890/g))
  expect(codes).toEqual([null, ['{B1234567890', '1P01234567890']])
})

test('a connection test tells of a printer that is off', async () => {
  const { ip, port } = printer.config
  expect(await testNetworkConnection({ ip, port })).toMatchObject({ success: true, ip, port })
  // With the listener gone the port refuses at once, which gives a definite error instead of a
  // timeout. The cleanup closes the printer a second time.
  await printer.close()
  expect(await testNetworkConnection({ ip, port })).toEqual({
    success: false,
    ip,
    port,
    error: `connect ECONNREFUSED 127.0.0.1:${port}`,
    message: `连接失败: connect ECONNREFUSED 127.0.0.1:${port}`,
  })
})

describe('the test of a discovered device', () => {
  test('prints on a network printer and suggests its settings', async () => {
    const { ip, port } = printer.config
    const result = await runTest({ type: 'network', displayName: '后厨', ip, port })
    expect(result).toMatchObject({
      success: true,
      suggestedConfig: {
        connection_type: 'ethernet',
        print_mode: 'escpos',
        name: '后厨',
        ip_address: ip,
        port,
      },
    })
    expect(printer.jobs.at(-1)?.length).toBeGreaterThan(0)
  })

  test('sends no ESC/POS to the port of another language', async () => {
    const { ip, port } = printer.config
    // For "ipp" the test goes to port 9100 instead of the announced one. Its result isn't checked,
    // because it depends on whether something listens there; what counts is that the fake printer
    // received nothing.
    await runTest({ type: 'network', displayName: '后厨', serviceType: 'ipp', ip, port })
    expect(printer.jobs).toEqual([])
  })

  // "POS-58" is taken for a thermal printer by its name alone, which adds the suffix and suggests
  // 58mm. Neither the name nor the description of the second one matches, so it keeps its display
  // name and 80mm.
  test.each([
    ['POS-58', undefined, '前台 (驱动模式)', '58mm'],
    ['HP LaserJet', '办公室', '前台', '80mm'],
  ])('suggests %s also when the page did not print', async (name, description, title, paper) => {
    // An ordinary error, not a PageNotMade, so the failure is counted as the printer's.
    vi.spyOn(shell, 'printHtml').mockRejectedValue(new Error('缺纸'))
    const device = { type: 'system', name, description, displayName: '前台', status: 0 }
    expect(await runTest(device)).toMatchObject({
      success: false,
      message: '打印测试失败: 缺纸',
      suggestedConfig: { system_printer_name: name, name: title, paper_size: paper },
    })
  })

  test('does not blame the printer for a page that the browser could not make', async () => {
    // Fails one layer deeper than the case above, while the page is being made. The name would
    // pass for a thermal printer, yet the plain suggestion with 80mm is expected, since nothing
    // was learnt about the printer.
    vi.spyOn(printBrowser, 'renderPdf').mockRejectedValue(new Error('找不到浏览器'))
    expect(await runTest({ type: 'system', name: 'POS-58', displayName: '前台' })).toMatchObject({
      message: '测试异常: 找不到浏览器',
      suggestedConfig: { name: '前台', paper_size: '80mm' },
    })
  })
})
