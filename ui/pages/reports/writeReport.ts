import { downloadFile } from '@/ui/core/download'
import type { Sheet } from '@/ui/lib/reports/reportExport'
import type { Span } from '@/ui/lib/reports/span'
import { leanCsvText } from '@/ui/lib/spreadsheets/csv'

export async function writeReportWorkbook(sheets: Sheet[], span: Span): Promise<void> {
  const { default: writeWorkbook } = await import('write-excel-file/universal')
  // The writer holds the page for seconds on a year of orders: let it first say what it is doing.
  await new Promise((painted) => setTimeout(painted, 50))
  const workbook = writeWorkbook(
    sheets.map(({ name, widths, rows }) => ({
      sheet: name,
      columns: widths.map((width) => ({ width })),
      data: rows,
    })),
  )
  downloadFile(`销售报表_${span.join('_')}.xlsx`, await workbook.toBlob())
}

export function writeReportCsv({ name, rows }: Sheet, span: Span): void {
  const content = new Blob([leanCsvText(rows)], { type: 'text/csv;charset=utf-8;' })
  downloadFile(`${name}_${span.join('_')}.csv`, content)
}
