/*
 * Turns lists of records into Excel or CSV downloads, and reads dishes back in from a workbook
 * that the user picks. The exports go through `offer`, which builds the file, hands it to the
 * download and reports the outcome as an `ExportResult`, so callers look at `success` instead of
 * catching. The exports for single kinds of records only bind a set of columns and a base name to
 * `exportToExcel`. The import goes the other way and rejects on failure: bytes, check of the first
 * bytes, first sheet, trimmed rows, then `readDishRows`.
 */
import { messageOf } from '@/common/error'
import type { Id } from '@/common/id'
import { formatDate } from '@/ui/lib/format'
import {
  dishTemplateSheets,
  importErrorReport,
  readDishRows,
  type DishImport,
  type RefusedRow,
} from '@/ui/lib/menu/dishImport'
import { csvText } from '@/ui/lib/spreadsheets/csv'
import {
  prepareExportData,
  workbookRows,
  type CellValue,
  type ExportColumn,
} from '@/ui/lib/spreadsheets/exportColumns'
import {
  comboColumns,
  dishColumns,
  employeeColumns,
  inventoryColumns,
  logColumns,
  memberColumns,
  orderColumns,
  paymentColumns,
  printHistoryColumns,
  reservationColumns,
  shiftColumns,
  tableColumns,
} from '@/ui/lib/spreadsheets/exportPresets'
import { downloadFile } from './download'

export type ExportResult = { success: true; fileName: string } | { success: false; error: string }

/**
 * The time is taken when the export is asked for, before the file is built. With the base 'export'
 * and the extension 'csv', noon on 1 March 2026 gives `export_20260301_120000.csv`.
 */
const stampedName = (fileBase: string, extension: string) =>
  `${fileBase}_${formatDate(new Date(), 'YYYYMMDD_HHmmss')}.${extension}`

/**
 * `build` runs inside the try, so a library that fails to load or a record that can't be converted
 * ends as `success: false` like a failed download. `failure` only labels the console line; the
 * caller gets the message of the error itself.
 */
async function offer(
  fileName: string,
  failure: string,
  build: () => Blob | Promise<Blob>,
): Promise<ExportResult> {
  try {
    downloadFile(fileName, await build())
    return { success: true, fileName }
  } catch (error) {
    console.error(failure, error)
    return { success: false, error: messageOf(error) }
  }
}

export const exportToExcel = (
  records: object[],
  columns: ExportColumn[],
  fileBase = 'export',
): Promise<ExportResult> =>
  offer(stampedName(fileBase, 'xlsx'), '导出Excel失败:', async () => {
    // Loaded on demand, so the library is fetched only once somebody exports.
    const { default: writeWorkbook } = await import('write-excel-file/universal')
    return writeWorkbook(workbookRows(records, columns), {
      columns: columns.map(({ width }) => ({ width: width || 15 })),
    }).toBlob()
  })

export const exportToCSV = (
  records: object[],
  columns: ExportColumn[],
  fileBase = 'export',
): Promise<ExportResult> =>
  offer(stampedName(fileBase, 'csv'), '导出CSV失败:', () => {
    const { headers, rows } = prepareExportData(records, columns)
    return new Blob([csvText([headers, ...rows])], { type: 'text/csv;charset=utf-8' })
  })

export async function exportData(
  records: object[],
  columns: ExportColumn[],
  fileBase: string,
  format = 'excel',
): Promise<ExportResult> {
  // Case doesn't matter, so 'XLSX' works like 'excel'. An unknown format is answered with a failed
  // result, and nothing is downloaded.
  switch (format.toLowerCase()) {
    case 'excel':
    case 'xlsx':
      return exportToExcel(records, columns, fileBase)
    case 'csv':
      return exportToCSV(records, columns, fileBase)
    default:
      return { success: false, error: `不支持的格式: ${format}` }
  }
}

export const exportOrders = (orders: object[]) => exportToExcel(orders, orderColumns, '订单数据')

export const exportMembers = (members: object[]) =>
  exportToExcel(members, memberColumns, '会员数据')

export const exportLogs = (logs: object[]) => exportToExcel(logs, logColumns, '操作日志')

export const exportPrintHistory = (jobs: object[]) =>
  exportToExcel(jobs, printHistoryColumns, '打印历史')

export const exportDishes = (dishes: object[]) => exportToExcel(dishes, dishColumns, '菜品数据')

/**
 * The columns depend on the threshold, so they are built anew for each export.
 */
export const exportInventory = (dishes: object[], lowStock = 10) =>
  exportToExcel(dishes, inventoryColumns(lowStock), '库存数据')

export const exportReservations = (reservations: object[]) =>
  exportToExcel(reservations, reservationColumns, '预订数据')

export const exportEmployees = (employees: object[]) =>
  exportToExcel(employees, employeeColumns, '员工数据')

export const exportTables = (tables: object[]) => exportToExcel(tables, tableColumns, '桌台数据')

export const exportCombos = (combos: object[]) => exportToExcel(combos, comboColumns, '套餐数据')

export const exportShifts = (shifts: object[]) => exportToExcel(shifts, shiftColumns, '交班记录')

export const exportPaymentTransactions = (payments: object[]) =>
  exportToExcel(payments, paymentColumns, '支付流水')

export const generateDishTemplate = (categories: { id: Id; name: string }[] = []) =>
  offer(stampedName('菜品导入模板', 'xlsx'), '生成模板失败:', async () => {
    const { default: writeWorkbook } = await import('write-excel-file/universal')
    return writeWorkbook(dishTemplateSheets(categories)).toBlob()
  })

export const exportImportErrorReport = (refused: RefusedRow[]) =>
  offer(
    stampedName('导入错误报告', 'csv'),
    '导出错误报告失败:',
    () => new Blob([importErrorReport(refused)], { type: 'text/csv;charset=utf-8' }),
  )

/** How .xlsx and .xls files begin; the reader would take anything else for a table of text. */
const workbookStarts = [0x504b0304, 0xd0cf11e0]

/**
 * Reads the first four bytes as one big-endian number: 50 4B 03 04 gives 0x504b0304. The length is
 * tested first because `getUint32` throws on a buffer shorter than four bytes.
 */
const isWorkbook = (content: ArrayBuffer) =>
  content.byteLength > 4 && workbookStarts.includes(new DataView(content).getUint32(0))

async function readFirstSheet(content: ArrayBuffer): Promise<CellValue[][]> {
  // Stands outside the try, so a library that can't be loaded isn't reported as a damaged
  // workbook.
  const { read, utils } = await import('@e965/xlsx')
  try {
    // Only the first sheet is parsed. `header: 1` below returns each row as an array of cells
    // rather than an object keyed by headings.
    const { SheetNames, Sheets } = read(content, { sheets: 0, dense: true })
    return utils.sheet_to_json<CellValue[]>(Sheets[SheetNames[0]], { header: 1 })
  } catch (cause) {
    throw new Error(`工作簿已损坏或已加密（${messageOf(cause)}）`, { cause })
  }
}

/** Reads the first sheet of a workbook that the user picked; rejects with a readable reason. */
export async function parseDishImportFile(file: Blob): Promise<DishImport> {
  const content = await file.arrayBuffer().catch(() => {
    throw new Error('文件读取失败')
  })
  if (!isWorkbook(content)) throw new Error('文件不是 Excel 工作簿')
  const rows = await readFirstSheet(content)
  // A sheet with formatted but empty lines can reach down to row 1048576.
  rows.length = rows.findLastIndex((row) => row.length > 0) + 1
  // Rows of the lengths 3, 4, 0, 0 are cut to 2 and pass. One row alone is refused, and so is a
  // sheet of empty rows: `findLastIndex` then gives -1, and the length becomes 0.
  if (rows.length < 2) throw new Error('文件内容为空')
  return readDishRows(rows)
}
