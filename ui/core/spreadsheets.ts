import { messageOf } from '../../common/error'
import { csvText } from '../lib/csv'
import { prepareExportData, workbookRows, type ExportColumn } from '../lib/exportColumns'
import { formatDate } from '../lib/format'
import { downloadFile } from './download'

export type ExportResult = { success: true; fileName: string } | { success: false; error: string }

const stampedName = (fileBase: string, extension: string) =>
  `${fileBase}_${formatDate(new Date(), 'YYYYMMDD_HHmmss')}.${extension}`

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
    const { default: writeWorkbook } = await import('write-excel-file/browser')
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
