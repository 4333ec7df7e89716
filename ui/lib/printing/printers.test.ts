/*
 * Runs drafts, wizard forms and suggestions through a migrated database and compares what is read
 * back. Each test starts with a new database from beforeEach. `stored` puts in a raw row, `added`
 * saves a new draft, and `edited` opens a row as a draft and saves it again; all three go through
 * `write`, which returns a row as the database holds it, ready for the next step. The tables of
 * problems only check drafts and forms and save nothing.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { buildPrinterConfigFromRow, type Suggestion } from '@/common/printerConfig'
import type { GuardedStatement } from '@/common/sql'
import type { Connection } from '@/host/db/connection'
import { migratedDatabase, runStatements } from '@/testing/database'
import { insertInto, type SqlRow } from '@/ui/lib/sql'
import { gprinter } from './brands'
import {
  deviceToTest,
  draftOf,
  draftProblem,
  isOnNetwork,
  newPrinterDraft,
  savePrinter,
  type PrinterDraft,
} from './printerDraft'
import { connectionOf, printersSql, type StoredPrinter } from './printers'
import { guessPrinterType, suggestedDraft } from './suggestion'
import { newWizardForm, saveWizardPrinter, wizardProblem, type WizardForm } from './wizardForm'

// btoa makes a secret unreadable but gives the same result each time, so a test can tell that the
// plain text is gone and that a second save changed nothing. It takes only Latin-1 characters, so
// the secrets used here must keep to them.
vi.mock('@/shell/protect', () => ({ protectText: (text: string) => `protected:v1:${btoa(text)}` }))

const now = '2026-03-10 12:00:00'
let db: Connection
beforeEach(() => void (db = migratedDatabase()))

function write(statement: GuardedStatement) {
  runStatements(db, [statement])
  // Takes the first row of a list ordered by created_at and then id, both descending. With one
  // printer in the table that is the row just written.
  return db.prepare(printersSql).get<StoredPrinter>()!
}
const stored = (row: SqlRow) => write(insertInto('printers', { name: '前台', ...row }))
const added = (fields: Partial<PrinterDraft>) =>
  write(savePrinter({ ...newPrinterDraft(), name: '前台', ...fields }, now))
const edited = (row: StoredPrinter, fields: Partial<PrinterDraft> = {}) =>
  write(savePrinter({ ...draftOf(row), ...fields }, now))

// The fourth row shows that the print mode outranks the connection, the last that a null
// connection is listed as USB.
test.each<[SqlRow, string]>([
  [{ connection_type: 'network' }, '网络'],
  [{ connection_type: 'system' }, '系统打印机'],
  [{ connection_type: 'parallel' }, '并口'],
  [{ connection_type: 'usb', print_mode: 'cloud' }, '云打印'],
  [{ connection_type: null }, 'USB'],
])('a printer %j is listed under %s', (columns, label) => {
  expect(connectionOf(stored(columns))).toBe(label)
})

describe('the editor', () => {
  // Each row changes an otherwise new cashier draft, whose USB ids are empty. With type null, an
  // existing id lifts the demand for a purpose. In the first wifi row the ip stands in
  // connectionConfig, which escpos mode doesn't read, so it is still asked for.
  test.each<[Partial<PrinterDraft>, string | undefined]>([
    [{ name: '' }, '请输入打印机名称'],
    [{ type: null }, '请选择打印机用途'],
    [{ type: null, id: 1, escposConfig: { vendorId: 1155, productId: 22339 } }, undefined],
    [{ escposConfig: { vendorId: '0483' } }, '请填写USB打印机的VID和PID'],
    [{ print_mode: 'html' }, '请输入USB设备名称'],
    [{ connection_type: 'wifi', connectionConfig: { ip: '10.0.0.5' } }, '请输入IP地址'],
    [{ connection_type: 'wifi', print_mode: 'html' }, '请输入系统打印机名称'],
    [{ connection_type: 'wifi', print_mode: 'html', device_name: 'XP-80' }, undefined],
    [{ type: 'label', escposConfig: { vendorId: 1155, productId: 22339 } }, '请输入USB设备名称'],
    [{ connection_type: 'serial', connectionConfig: {} }, '请输入串口号'],
    [
      { connection_type: 'bluetooth', connectionConfig: { address: '00:11' } },
      '请输入蓝牙打印机的虚拟串口号（如 COM3）',
    ],
    [{ print_mode: 'cloud', cloudConfig: { service: 'other' } }, '请选择云打印服务'],
    [
      {
        print_mode: 'cloud',
        cloudConfig: { service: 'xprinter', xp_user: 'u', xp_sn: '1', feie_ukey: 'k' },
      },
      '请填写完整的芯烨云打印配置',
    ],
    [
      {
        print_mode: 'cloud',
        cloudConfig: { service: 'xprinter', xp_user: 'u', xp_sn: '1', xp_ukey: 'k' },
      },
      undefined,
    ],
    [{ connection_type: 'system', print_mode: 'html' }, '请输入系统打印机名称'],
    [{ connection_type: 'system' }, '系统打印机只能用HTML打印，请更改打印方式或连接方式'],
  ])('%j: %s', (fields, problem) => {
    const draft = { ...newPrinterDraft(), name: '前台', type: 'cashier', ...fields }
    expect(draftProblem(draft)).toBe(problem)
  })

  // The rows hold values that a new draft doesn't start with: an old purpose, 57mm paper, status
  // 0, port 6001, one id as a number and one as text. The JSON columns are compared as text, so
  // even the order of their keys must survive.
  test.each<SqlRow>([
    { connection_type: 'system', print_mode: 'html', paper_size: '57mm', type: 'normal' },
    { paper_size: '{"size":"custom","width":58,"height":200}', dpi: 203, status: 0 },
    {
      connection_type: 'network',
      print_mode: 'escpos',
      escpos_config: '{"type":"network","ip":"10.0.0.5","port":6001}',
    },
    { print_mode: 'escpos', escpos_config: '{"type":"usb","vendorId":1155,"productId":"5743"}' },
  ])('opens and saves %j unchanged', (columns) => {
    const row = stored({ device_name: '', connection_config: '{"other":1}', ...columns })
    expect(edited(row)).toEqual(row)
  })

  test('keeps the device of a printer that prints pages for a while', () => {
    const row = added({ escposConfig: { vendorId: 1155, productId: 22339 } })
    // The save in html mode passes null as the config and the stored value stays, so the second
    // edit can read the device from there.
    const back = edited(edited(row, { print_mode: 'html' }), { print_mode: 'escpos' })
    expect(back).toEqual(row)
  })

  test('takes the kind of device from the connection, also where that was not touched', () => {
    // The row is given no device config, so the draft starts with type usb and port 9100. The
    // connection turns the type into network, and only the ip has to be filled in.
    const row = stored({ connection_type: 'ethernet', print_mode: 'html' })
    const draft = { ...draftOf(row), print_mode: 'escpos' }
    draft.escposConfig.ip = '10.0.0.5'
    const device = { type: 'network', ip: '10.0.0.5', port: 9100 }
    expect(deviceToTest(draft)).toEqual(device)
    expect(JSON.parse(edited(row, draft).escpos_config!)).toMatchObject(device)
  })

  test('protects a secret once, and never takes an account for a device', () => {
    const account = { service: 'feie', feie_user: 'owner', feie_ukey: 'the-secret', feie_sn: '1' }
    const old = stored({ print_mode: 'html', escpos_config: JSON.stringify(account) })
    expect(draftOf(old)).toMatchObject({
      cloudConfig: account,
      escposConfig: newPrinterDraft().escposConfig,
    })

    // The draft brings no config in html mode, yet the stored one is still passed through
    // protect_cloud_config, so this save protects the plain secret.
    const asPages = edited(old)
    expect(asPages.escpos_config).not.toContain('the-secret')
    // If the key were protected a second time, its text would differ from the one in asPages.
    const cloud = JSON.parse(edited(asPages, { print_mode: 'cloud' }).escpos_config!)
    expect(cloud).toMatchObject(JSON.parse(asPages.escpos_config!))
    // Saving in cloud mode writes the full set of account fields, not just the four given above.
    expect(Object.keys(cloud)).toHaveLength(11)
    expect(added({ print_mode: 'cloud', cloudConfig: account }).escpos_config).not.toContain(
      'the-secret',
    )
  })

  test('opens a row whose texts are broken', () => {
    const row = stored({
      connection_config: '{',
      escpos_config: '{',
      print_mode: null,
      paper_size: null,
    })
    expect(draftOf(row)).toMatchObject({
      print_mode: 'html',
      paper_size: '80mm',
      escposConfig: newPrinterDraft().escposConfig,
    })
  })
})

describe('a discovered device', () => {
  // Label words are tried before kitchen words, and a matching name outranks the paper: POS stays
  // cashier on 50x30, while an empty name on 40mm paper gives label.
  test.each([
    ['Kitchen LABEL', '80mm', 'label'],
    ['POS kitchen', '80mm', 'kitchen'],
    ['POS', '50x30', 'cashier'],
    ['', '40mm', 'label'],
    [undefined, undefined, 'cashier'],
  ])('named %s with paper %s is taken for: %s', (name, paper, purpose) => {
    expect(guessPrinterType(name, paper)).toBe(purpose)
  })

  test.each<[Partial<Suggestion>, object]>([
    [
      { connection_type: 'usb', usb_vendor_id: 1155, usb_product_id: 22339 },
      { type: 'usb', vendorId: 1155, productId: 22339 },
    ],
    [
      { connection_type: 'serial', serial_port: 'COM3' },
      { type: 'serial', port: 'COM3', baudRate: 9600 },
    ],
    [
      { connection_type: 'ethernet', ip_address: '10.0.0.5' },
      { type: 'network', ip: '10.0.0.5', port: 9100 },
    ],
  ])('%j becomes a printer that reaches it', (fields, device) => {
    const draft = suggestedDraft({ name: '前台', print_mode: 'escpos', ...fields } as Suggestion)
    // A suggestion has to be ready to save without further typing.
    expect(draftProblem(draft)).toBeUndefined()
    expect(buildPrinterConfigFromRow(write(savePrinter(draft, now)))).toMatchObject(device)
  })
})

describe('a wizard', () => {
  const form = (fields: Partial<WizardForm>) => ({
    ...newWizardForm(gprinter),
    name: '前台',
    ...fields,
  })

  // The form starts with valid USB ids, so a row fails only by what it changes. 0x483 is 1155 in
  // hexadecimal.
  test.each<[Partial<WizardForm>, string | undefined]>([
    [{ vendorId: '0x483' }, undefined],
    [{ vendorId: '48g' }, '请输入 VID 和 PID'],
    [{ productId: '22304' }, '请输入 VID 和 PID'],
    [{ connectionType: 'network' }, '请输入 IP 地址'],
    [{ connectionType: 'serial' }, '请选择串口'],
    [{ printMode: 'html', vendorId: '' }, '请选择系统打印机'],
    [{ printerType: 'label' }, '请选择系统打印机'],
    [{ connectionType: 'system' }, '系统打印机只能用HTML打印，请更改打印方式或连接方式'],
  ])('%j: %s', (fields, problem) => {
    expect(wizardProblem(form(fields))).toBe(problem)
  })

  // With true as the second argument the ip is required even in html mode, and a missing system
  // printer is not complained about.
  test('a drawer needs its device, however the printer prints', () => {
    const page = { printMode: 'html', connectionType: 'network' } as const
    expect(wizardProblem(form(page), true)).toBe('请输入 IP 地址')
    expect(wizardProblem(form({ ...page, ip: '127.0.0.1' }), true)).toBeUndefined()
  })

  test.each<[Partial<WizardForm>, object]>([
    [{}, { type: 'usb', vendorId: 1155, productId: 22304 }],
    [
      { connectionType: 'network', ip: '10.0.0.5', port: 6001 },
      { type: 'network', ip: '10.0.0.5', port: 6001 },
    ],
    [
      { connectionType: 'serial', portName: 'COM3' },
      { type: 'serial', port: 'COM3', baudRate: 115200 },
    ],
  ])('saves %j as a printer that reaches it', (fields, device) => {
    // No height is given, so the 200 expected below is a default.
    const paper = { paperSize: 'custom', customWidth: 58 }
    const row = write(saveWizardPrinter(form({ ...fields, ...paper }), now))
    expect(row.paper_size).toBe('{"size":"custom","width":58,"height":200}')
    expect(buildPrinterConfigFromRow(row)).toMatchObject(device)
    expect(isOnNetwork(draftOf(row))).toBe('ip' in device)
  })
})
