/*
 * Runs dispatchPrintJob against a real migrated database, with a fake network printer, a fake
 * cloud service and a mocked page printer in place of the devices. Each case stores a printer row,
 * dispatches a job to it and compares the answer with what arrived at the other end. The database,
 * the mock and both fakes are shared by the whole run, so assertions on received jobs look at the
 * latest one. They are closed once, after the last test.
 */
import iconv from 'iconv-lite'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { migratedDatabase } from '@/testing/database'
import { cloudAccounts, startFakeCloud } from '@/testing/fakes/cloudPrinters'
import { startFakePrinter } from '@/testing/fakes/printer'
import { dispatchPrintJob } from './printDispatcher'
import type { OrderData, PrintJob } from './printJob'

const db = migratedDatabase()
const htmlPrinter = vi.fn(async () => ({ success: true as const }))
let printer: Awaited<ReturnType<typeof startFakePrinter>>
let cloud: Awaited<ReturnType<typeof startFakeCloud>>

const orderData: OrderData = {
  orderNo: 'A0012',
  orderTime: '2026-01-05 08:03:09',
  items: [{ dish_name: '红烧牛肉面', quantity: 1, subtotal: 28 }],
  originalAmount: 28,
  finalAmount: 28,
}

beforeAll(async () => {
  for (const level of ['debug', 'log', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockReturnValue()
  }
  printer = await startFakePrinter()
  cloud = await startFakeCloud()
})
afterAll(async () => {
  await Promise.all([printer.close(), cloud.close()])
  db.close()
  vi.restoreAllMocks()
})

/**
 * Stores an active thermal printer, changed by the given columns, and returns its id. The arrays
 * turn into comma-separated text inside the template: a row with only print_mode gives
 * "name,type,status,print_mode" and "?,?,?,?". Column names go into the SQL as they are, values
 * are bound.
 */
function addPrinter(row: Record<string, string | number | null>) {
  const all = { name: '前台', type: 'thermal', status: 1, ...row }
  const columns = Object.keys(all)
  return db
    .prepare(`INSERT INTO printers (${columns}) VALUES (${columns.map(() => '?')})`)
    .run(...Object.values(all)).lastInsertRowid
}

/**
 * Every call stores a printer of its own, so no case sees the settings of another. The base URLs
 * lead cloud jobs to the fake service.
 */
const dispatch = (row: Parameters<typeof addPrinter>[0], job: Partial<PrintJob> = {}) =>
  dispatchPrintJob(
    db,
    { printerId: addPrinter(row), ...job },
    { htmlPrinter, baseUrls: cloud.baseUrls },
  )

describe('refused before anything prints', () => {
  test('a job that names no printer that there is', async () => {
    const refusal = (job: unknown) => dispatchPrintJob(db, job as PrintJob, { htmlPrinter })
    const noId = { success: false, error: '缺少 printerId' }
    expect(await refusal(undefined)).toEqual(noId)
    expect(await refusal({ printerId: 0 })).toEqual(noId)
    // This id is 2^53 + 1, which a JavaScript number can't hold. The message has to show it
    // unrounded, so an id that comes as text must stay text.
    expect(await refusal({ printerId: '9007199254740993' })).toEqual({
      success: false,
      error: '打印机不存在: id=9007199254740993',
    })
  })

  // An undefined mode marks a refusal that comes before the route is chosen: a disabled printer is
  // turned away whatever its print_mode says. An empty print_mode counts as "html", and a device
  // name of blanks counts as none. The broken JSON "{" is answered like a configuration without a
  // service.
  test.each([
    ['打印机已停用: 前台', undefined, { status: 0, print_mode: 'thermal' }],
    ['不支持的打印模式: thermal', 'thermal', { print_mode: 'thermal' }],
    [
      '打印机「前台」未指定系统打印机（HTML 通道 device_name 为空），请到 打印管理 编辑该打印机并选择系统打印机',
      'html',
      { print_mode: '', device_name: '   ' },
    ],
    ['escpos 通道缺少 orderData', 'escpos', { print_mode: 'escpos' }],
    ['云打印配置缺少 service（服务商）', 'cloud', { print_mode: 'cloud', escpos_config: '{' }],
    [
      'cloud 通道缺少 orderData',
      'cloud',
      { print_mode: 'cloud', escpos_config: '{"service":"feie"}' },
    ],
  ])('%s', async (error, mode, row) => {
    expect(await dispatch(row)).toEqual({ success: false, error, ...(mode && { mode }) })
    // The mock is shared and these tests never clear it, so this block has to run before the page
    // test below, which does call it.
    expect(htmlPrinter).not.toHaveBeenCalled()
  })
})

test('a page goes to the system printer of the row', async () => {
  const row = { print_mode: 'html', device_name: 'XP-80C', paper_size: null, dpi: 203 }
  expect(await dispatch(row, { html: '<p>小票</p>' })).toEqual({ success: true, mode: 'html' })
  // The row has no paper size, so 80mm is filled in, while its 203 dpi replace the default of 300.
  expect(htmlPrinter).toHaveBeenCalledWith({
    html: '<p>小票</p>',
    printerName: 'XP-80C',
    pageSize: '80mm',
    dpi: 203,
    copies: 1,
  })
})

describe.each([
  ['receipt', { orderData }, '菜品明细:'],
  ['kitchen', { orderData }, '菜品清单'],
  ['label', { orderData }, '菜品明细:'],
  ['notice', { notice: { title: '退菜通知' } }, '退菜通知'],
])('a %s', (printType, content, text) => {
  // The cast lets "label" through, which the type doesn't list. Its expected text is that of the
  // receipt, because unknown types are laid out as one.
  const job = { ...content, printType } as Partial<PrintJob>

  test('on an ESC/POS printer', async () => {
    // The two columns name different addresses. The job has to arrive at the fake printer, so the
    // settings in escpos_config must win over those in connection_config.
    const row = {
      print_mode: 'escpos',
      connection_type: 'wifi',
      connection_config: JSON.stringify({ ip: '10.0.0.1', port: 'COM1' }),
      escpos_config: JSON.stringify(printer.config),
    }
    expect(await dispatch(row, job)).toEqual({ success: true, mode: 'escpos' })
    expect(iconv.decode(printer.jobs.at(-1)!, 'gbk')).toContain(text)
  })

  test('on a cloud printer', async () => {
    const row = { print_mode: 'cloud', escpos_config: JSON.stringify(cloudAccounts.feie) }
    expect(await dispatch(row, job)).toEqual({ success: true, mode: 'cloud', rawCode: 0 })
    expect(cloud.requests.at(-1)!.fields.content).toContain(text)
  })
})

test('an exception on the way is an answer without a mode', async () => {
  // The mode is known by the time the exception comes, yet the answer leaves it out, because the
  // catch block builds a new refusal without it.
  const broken = { print_mode: 'escpos', connection_type: 'bluetooth' }
  expect(await dispatch(broken, { orderData })).toEqual({
    success: false,
    error: '蓝牙打印机配置不完整：需要虚拟串口号或蓝牙地址',
  })
  const unknown = { print_mode: 'cloud', escpos_config: '{"service":"acme"}' }
  expect(await dispatch(unknown, { orderData })).toEqual({
    success: false,
    error: '不支持的云打印服务商: acme',
  })
})
