import { setImmediate as letOthersIn } from 'node:timers/promises'
import type { Id } from '@/common/id'
import type { SqlValue } from '@/common/sql'
import { formatLocalDate } from '@/common/time'
import type { Connection } from '@/host/db/connection'
import { hoursAgo, now, update } from './rows'

interface PrintHistoryRow {
  id: Id
  printer_id: Id | null
  printer_name: string | null
  print_type: string
  content_type: string | null
  order_no: string | null
  table_no: string | null
  status: 'pending' | 'success' | 'failed'
  error_message: string | null
  print_mode: string | null
  paper_size: string | null
  copies: number
  duration: number | null
  created_at: string
  completed_at: string | null
}

export interface PrintCounts {
  total: number
  /** Null when the period has no rows. */
  success: number | null
  failed: number | null
}

export interface HistoryFilter {
  limit?: number
  offset?: number
  status?: string | null
  printerId?: Id | null
}

const COUNTED_AT_ONCE = 4000

/** Goes back in time a piece at a time, counting each and reading those that the page lies in. */
export async function getHistory(
  db: Connection,
  { limit, offset, status, printerId }: HistoryFilter,
) {
  const conditions = ['created_at >= ?', 'created_at < ?']
  const params: SqlValue[] = []
  // The plus signs leave the work to the start-up index, which has both columns in the right order.
  if (status) {
    conditions.push('+status = ?')
    params.push(status)
  }
  if (printerId) {
    conditions.push('+printer_id = CAST(? AS INTEGER)')
    params.push(printerId)
  }
  const rows = `FROM print_history WHERE ${conditions.join(' AND ')}`
  const startOfPiece = db.prepare(
    `SELECT created_at FROM print_history WHERE created_at < ? ORDER BY created_at DESC LIMIT 1 OFFSET ?`,
  )
  const count = db.prepare(`SELECT COUNT(*) AS found ${rows}`)
  const read = db.prepare(`SELECT * ${rows} ORDER BY created_at DESC, id DESC LIMIT ? OFFSET ?`)

  const data: PrintHistoryRow[] = []
  let total = 0
  for (let before = '9999-12-31'; before; await letOthersIn()) {
    const from = startOfPiece.get<PrintHistoryRow>(before, COUNTED_AT_ONCE)?.created_at ?? ''
    const { found } = count.get<{ found: number }>(from, before, ...params)!
    const skipped = Math.max(0, (offset ?? 0) - total)
    const wanted = (limit ?? 100) - data.length
    if (wanted > 0 && found > skipped) {
      data.push(...read.all<PrintHistoryRow>(from, before, ...params, wanted, skipped))
    }
    total += found
    before = from
  }
  return { data, total }
}

const COUNTS = `COUNT(*) AS total, SUM(status = 'success') AS success, SUM(status = 'failed') AS failed`

type PrinterCounts = { printer_name: string } & Record<keyof PrintCounts, number>

/** Over all rows, so in pieces. */
async function countByPrinter(db: Connection): Promise<PrinterCounts[]> {
  const nextPiece = db.prepare(
    `SELECT printer_name, ${COUNTS}, MAX(id) AS last
     FROM (SELECT id, printer_name, status FROM print_history WHERE id > ? ORDER BY id LIMIT ?)
     GROUP BY printer_name ORDER BY last DESC`,
  )
  const printers = new Map<string, PrinterCounts>()
  for (let after: Id = 0; ; await letOthersIn()) {
    const piece: (PrinterCounts & { last: Id })[] = nextPiece.all(after, COUNTED_AT_ONCE)
    if (!piece.length) return [...printers.values()]
    after = piece[0].last
    for (const { printer_name, ...counts } of piece) {
      if (!printer_name) continue
      const sum = printers.get(printer_name) ?? { printer_name, total: 0, success: 0, failed: 0 }
      for (const key of ['total', 'success', 'failed'] as const) sum[key] += counts[key]
      printers.set(printer_name, sum)
    }
  }
}

export async function getHistoryStats(db: Connection) {
  const today = new Date()
  const [year, month, day] = [today.getFullYear(), today.getMonth(), today.getDate()]
  const tomorrow = formatLocalDate(new Date(year, month, day + 1))
  const counts = (first: Date, before = '9999-12-31') =>
    db
      .prepare(`SELECT ${COUNTS} FROM print_history WHERE created_at >= ? AND created_at < ?`)
      .get<PrintCounts>(formatLocalDate(first), before)!
  return {
    today: counts(today, tomorrow),
    week: counts(new Date(year, month, day - 7)),
    month: counts(new Date(year, month, 1)),
    byPrinter: (await countByPrinter(db)).sort((a, b) => b.total - a.total).slice(0, 10),
  }
}

export interface NewPrintHistory {
  printer_id?: Id | null
  printerId?: Id | null
  printer_name?: string | null
  printerName?: string | null
  print_type?: string | null
  printType?: string | null
  content_type?: string | null
  order_no?: string | null
  table_no?: string | null
  status?: string | null
  print_mode?: string | null
  paper_size?: string | null
  copies?: number | null
  error_message?: string | null
  errorMessage?: string | null
  duration?: number | null
}

export function addHistory(db: Connection, record: NewPrintHistory) {
  const { lastInsertRowid } = db
    .prepare(
      `INSERT INTO print_history (printer_id, printer_name, print_type, content_type, order_no,
         table_no, status, print_mode, paper_size, copies, error_message, duration, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      record.printer_id || record.printerId || null,
      record.printer_name || record.printerName || null,
      record.print_type || record.printType || 'receipt',
      record.content_type || 'order',
      record.order_no || null,
      record.table_no || null,
      record.status || 'pending',
      record.print_mode || 'html',
      record.paper_size || '80mm',
      record.copies || 1,
      record.error_message || record.errorMessage || null,
      record.duration || null,
      now(),
    )
  return { id: lastInsertRowid }
}

export interface HistoryUpdate {
  id: Id
  status: string
  errorMessage?: string | null
  duration?: number | null
}

export function updateHistory(db: Connection, request: HistoryUpdate) {
  const ended = ['success', 'failed'].includes(request.status)
  update(db, 'print_history', request.id, {
    status: request.status,
    error_message: request.errorMessage,
    duration: request.duration,
    completed_at: ended ? now() : undefined,
  })
  return {}
}

const DELETED_AT_ONCE = 2000

export async function cleanHistory(db: Connection, { daysToKeep }: { daysToKeep?: number }) {
  const before = hoursAgo(daysToKeep, 24, 30)
  const deletePiece = db.prepare(
    'DELETE FROM print_history WHERE id IN (SELECT id FROM print_history WHERE created_at < ? LIMIT ?)',
  )
  for (let deleted = 0; ; await letOthersIn()) {
    const { changes } = deletePiece.run(before, DELETED_AT_ONCE)
    deleted += changes
    if (changes < DELETED_AT_ONCE) return { deleted }
  }
}
