import type { Id } from '@/common/id'
import type { Connection } from '@/host/db/connection'
import { now, update } from './rows'

interface PrinterStatusRow {
  id: Id
  printer_id: Id
  online: 0 | 1
  last_check: string | null
  last_success: string | null
  error_count: number
  last_error: string | null
  paper_status: string | null
  created_at: string
  updated_at: string
  name: string | null
  connection_type: string | null
  device_name: string | null
}

export const getAllStatus = (db: Connection) =>
  db
    .prepare(
      `SELECT s.*, p.name, p.connection_type, p.device_name
       FROM printer_status s LEFT JOIN printers p ON p.id = s.printer_id
       ORDER BY s.updated_at DESC`,
    )
    .all<PrinterStatusRow>()

export interface StatusReport {
  printerId: Id
  online?: boolean | number | null
  errorMessage?: string | null
  paperStatus?: string | null
}

export function updateStatus(db: Connection, report: StatusReport) {
  const { printerId, online, errorMessage, paperStatus } = report
  const time = now()
  const known = db
    .prepare('SELECT id, error_count FROM printer_status WHERE printer_id = ?')
    .get<Pick<PrinterStatusRow, 'id' | 'error_count'>>(printerId)
  if (known) {
    update(db, 'printer_status', known.id, {
      last_check: time,
      updated_at: time,
      ...(online !== undefined && {
        online: online ? 1 : 0,
        error_count: online ? 0 : known.error_count + 1,
        last_success: online ? time : undefined,
      }),
      last_error: errorMessage,
      paper_status: paperStatus,
    })
  } else {
    db.prepare(
      `INSERT INTO printer_status
         (printer_id, online, last_check, last_error, paper_status, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
    ).run(printerId, online ? 1 : 0, time, errorMessage || null, paperStatus || null, time, time)
  }
  return {}
}
