/*
 * Tests the printer wizard with a faked printing engine and a database that the saved rows are
 * read back from. `detect` sets up both, creates the wizard for a brand and runs its detection, so
 * each test starts with the devices found. The tests cover which devices belong to a brand, when
 * saving is allowed, and how the print mode follows the printer type.
 */
import { expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { told } from '@/testing/messages'
import { openPageBridge } from '@/testing/pageBridge'
import { gprinter, xprinter, type Brand } from '@/ui/lib/printing/brands'
import { useWizard } from './useWizard'

// Vitest hoists this above the imports, so the wizard's messages land in `told` instead of on a
// screen.
vi.mock('element-plus', () => import('@/testing/messages'))

async function detect(brand: Brand) {
  const db = openPageBridge()
  const listing = (data: unknown) => async () => ({ success: true, data })
  const print = {
    getUSBPrinters: listing([
      { vendorId: 0x0483, productId: 0x5743 },
      { vendorId: 0x0483, productId: 1 },
    ]),
    discoverAllDevices: listing({ serial: [] }),
    getPrinters: listing(['GP-80', 'Office'].map((name) => ({ name, displayName: name }))),
    receipt: vi.fn(listing(null)),
    testEscpos: vi.fn(async () => ({ success: false, error: '缺纸' })),
    sendRawCommands: vi.fn(listing(null)),
  }
  // Put in place after the bridge is opened and before the wizard is created, since detection
  // calls these fakes.
  Object.assign(window.mensaro, { print })
  const wizard = useWizard(brand, () => {})
  await wizard.detect()
  return { wizard, print, saved: () => db.prepare('SELECT * FROM printers').all() }
}

// The USB product 0x5743 belongs to the first brand and product 1 to the second; the system
// printer 'Office' matches neither.
test.each([
  [xprinter, ['XPrinter Thermal (USB)']],
  [gprinter, ['GPrinter Label 标签机 (USB)', 'GP-80 (系统)']],
])('$name finds its own printers', async (brand, names) => {
  const { wizard } = await detect(brand)
  expect(wizard.devices.map(({ displayName }) => displayName)).toEqual(names)
})

test('saves only after a test that passed, and a failed basic test takes that back', async () => {
  const { wizard, print, saved } = await detect(gprinter)
  wizard.selectBrandDevice(wizard.devices[0])
  await wizard.test('drawer')
  expect(print.sendRawCommands).toHaveBeenCalledWith({
    printerConfig: { type: 'usb', vendorId: 0x0483, productId: 0x5743 },
    commands: [27, 112, 0, 50, 200],
  })
  // The drawer test has passed, but this one answers '缺纸' and clears the pass, so the save is
  // refused and no row is written.
  await wizard.test('basic')
  await wizard.save()
  expect(told.slice(-2)).toEqual(['打印测试失败: 缺纸', '请先完成测试打印'])
  expect(saved()).toEqual([])
})

test('tests a system printer with a page, and saves it once', async () => {
  const { wizard, print, saved } = await detect(gprinter)
  wizard.selectBrandDevice(wizard.devices[1])
  // The watcher that switches the form to page printing for a system connection runs on the next
  // tick.
  await nextTick()
  await wizard.test('basic')
  await wizard.save()
  // The first save used up the passed test, so this one is refused and a single row remains.
  await wizard.save()
  expect(print.receipt).toHaveBeenCalledWith(expect.objectContaining({ printerName: 'GP-80' }))
  expect(saved()).toMatchObject([{ device_name: 'GP-80', print_mode: 'html', escpos_config: null }])
})

test.each(['escpos', 'html'])('a label printer by mistake leaves the mode at %s', async (mode) => {
  const { wizard } = await detect(gprinter)
  wizard.form.printMode = mode
  for (const purpose of ['label', 'kitchen']) {
    wizard.form.printerType = purpose
    // Without a tick between the two changes the watcher would not see 'label' at all, and the
    // restoring of the mode would go untested.
    await nextTick()
  }
  expect(wizard.form.printMode).toBe(mode)
})
