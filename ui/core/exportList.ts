import type { LogEntry } from '@/ui/core/staff/operationLog'
import { checkPermission } from '@/ui/core/staff/permissionGuard'
import { fail, failWithError, refuse, succeed } from './actions'
import type { ExportResult } from './spreadsheets'

interface ListExport<Row> {
  read: () => Row[] | Promise<Row[]>
  write: (rows: Row[]) => Promise<ExportResult>
  log: (count: number) => LogEntry
}

/** What an export button does: asks for the right, reads, offers the file and tells how it went. */
export async function exportList<Row>({ read, write, log }: ListExport<Row>): Promise<boolean> {
  if (!(await checkPermission('export_data'))) return false
  try {
    const rows = await read()
    if (!rows.length) return refuse('没有可导出的数据')
    // The writer holds the page for seconds on years of rows: let it first say so.
    await new Promise((painted) => setTimeout(painted, 50))
    const result = await write(rows)
    if (!result.success) return fail('导出失败：', result.error)
    return succeed(`导出成功！文件名：${result.fileName}`, log(rows.length))
  } catch (error) {
    return failWithError('导出失败：', error)
  }
}
