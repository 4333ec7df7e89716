import { read, utils, write } from '@e965/xlsx'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CellValue } from '@/ui/lib/spreadsheets/exportColumns'
import { downloadFile } from './download'
import {
  exportData,
  exportDishes,
  exportMembers,
  exportOrders,
  generateDishTemplate,
  parseDishImportFile,
} from './spreadsheets'

vi.mock('./download', () => ({ downloadFile: vi.fn() }))

beforeEach(() => void vi.useFakeTimers({ now: new Date(2024, 2, 15, 18, 30, 5), toFake: ['Date'] }))

afterEach(() => {
  vi.useRealTimers()
  vi.clearAllMocks()
})

const written = (): Blob => vi.mocked(downloadFile).mock.lastCall![1]

async function sheetOf(workbook: Blob) {
  const { SheetNames, Sheets } = read(await workbook.arrayBuffer())
  return Sheets[SheetNames[0]]
}

const rowsOf = async (workbook: Blob) =>
  utils.sheet_to_json<CellValue[]>(await sheetOf(workbook), { header: 1 })

const workbook = (bookType: 'xlsx' | 'biff8', rows: CellValue[][]) =>
  new Blob([
    write(
      { SheetNames: ['菜单'], Sheets: { 菜单: utils.aoa_to_sheet(rows) } },
      { type: 'array', bookType },
    ),
  ])

test('an exported order keeps its number, and text from outside stays text', async () => {
  const result = await exportOrders([
    {
      order_no: '202403151830050742',
      table_number: '007',
      member_name: '=HYPERLINK("http://a.example","x")',
      item_count: 0,
      original_amount: 50,
      discount_rate: 0.88,
      final_amount: 44,
      payment_method: null,
      pay_method: 'wechat',
      status: 'completed',
      remark: '少辣\u0003 <b>&',
    },
  ])
  expect(result).toEqual({ success: true, fileName: '订单数据_20240315_183005.xlsx' })
  const sheet = await sheetOf(written())
  expect(sheet.A2).toMatchObject({ t: 's', v: '202403151830050742' })
  expect(sheet.C2).toMatchObject({ t: 's', v: '=HYPERLINK("http://a.example","x")' })
  expect(sheet.C2.f).toBeUndefined()
  const [, row] = utils.sheet_to_json<CellValue[]>(sheet, { header: 1, defval: null })
  expect(row).toEqual([
    '202403151830050742',
    '007',
    '=HYPERLINK("http://a.example","x")',
    null,
    '¥50.00',
    '8.8折',
    '¥0.00',
    '¥0.00',
    '¥44.00',
    '微信',
    '已完成',
    null,
    '-',
    '少辣 <b>&',
  ])
})

test('a text that is too long for Excel does not spoil the export', async () => {
  await exportMembers([{ id: '9007199254740993', name: '李'.repeat(40_000), phone: '01012345678' }])
  const [, [id, name, phone]] = await rowsOf(written())
  expect([id, String(name).length, phone]).toEqual(['9007199254740993', 32_767, '01012345678'])
})

test('the format of an export is chosen by name in any case', async () => {
  const columns = [{ header: '库存', key: 'stock' }]
  expect(await exportData([], columns, '库存', 'XLSX')).toMatchObject({
    fileName: '库存_20240315_183005.xlsx',
  })
  expect(await rowsOf(written())).toEqual([['库存']])
  expect(await exportData([{ stock: 0 }], columns, '库存', 'csv')).toMatchObject({
    fileName: '库存_20240315_183005.csv',
  })
  expect(Buffer.from(await written().arrayBuffer()).toString()).toBe('\uFEFF"库存"\r\n"0"\r\n')
  expect(await exportData([], columns, '库存', 'pdf')).toEqual({
    success: false,
    error: '不支持的格式: pdf',
  })
})

test('an export that cannot be built says why and offers no file', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  const broken = {
    header: '坏',
    key: 'x',
    format: () => {
      throw new Error('没有数据')
    },
  }
  expect(await exportData([{}], [broken], '列表')).toEqual({ success: false, error: '没有数据' })
  expect(downloadFile).not.toHaveBeenCalled()
  log.mockRestore()
})

test('the template and an exported menu can be imported as they are', async () => {
  await generateDishTemplate([{ id: '9007199254740993', name: '热菜' }])
  const template = await parseDishImportFile(written())
  expect(template).toMatchObject({ errors: [], total: 3 })
  expect(template.dishes[2]).toMatchObject({
    name: '可乐',
    price: 8,
    stock: 0,
    stock_enabled: 0,
    spec_mode: 'multi',
  })
  const { Sheets } = read(await written().arrayBuffer())
  expect(Sheets['分类参考'].B2).toMatchObject({ t: 's', v: '9007199254740993' })

  await exportDishes(template.dishes)
  expect((await parseDishImportFile(written())).dishes).toEqual(template.dishes)
})

test.each(['xlsx', 'biff8'] as const)('rows of a %s file keep their numbers', async (bookType) => {
  const result = await parseDishImportFile(
    workbook(bookType, [
      ['价格', '菜品名称*', '分类名称'],
      [12.5, '面', '主食'],
      [],
      ['贵', '汤', '热菜'],
    ]),
  )
  expect(result.dishes).toMatchObject([{ name: '面', price: 12.5 }])
  expect(result.errors).toEqual([
    { row: 4, errors: ['价格必须是大于0的数字'], data: ['贵', '汤', '热菜'] },
  ])
  expect(result.total).toBe(3)
})

test('a file that is no filled-in workbook is refused', async () => {
  const good = workbook('xlsx', [['菜品名称'], ['面']])
  const unreadable = { arrayBuffer: () => Promise.reject(new Error('NotReadableError')) } as Blob
  await expect(parseDishImportFile(unreadable)).rejects.toThrow('文件读取失败')
  await expect(parseDishImportFile(workbook('xlsx', [['菜品名称']]))).rejects.toThrow(
    '文件内容为空',
  )
  await expect(parseDishImportFile(new Blob(['菜品名称\n面']))).rejects.toThrow('Excel')
  await expect(parseDishImportFile(good.slice(0, 400))).rejects.toThrow('工作簿已损坏')
})
