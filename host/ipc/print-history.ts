import type { Id } from '../../common/id'
import type { SqlValue } from '../../common/sql'
import { formatLocalDate, formatLocalDateTime } from '../../common/time'
import { getDb, runMigrationsOn } from '../db'
import type { Connection } from '../db/connection'
import { up as createRecords } from '../db/migrations/005_add_print_history'
import { answer } from './answer'

export interface PrintHistoryRow {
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

export interface PrinterStatusRow {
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

export interface PrintTaskRow {
  id: Id
  printer_id: Id
  printer_name: string | null
  print_type: string
  /** The request of the channel that runs the task, as JSON. */
  content: string
  priority: number
  status: 'pending' | 'processing' | 'completed' | 'failed'
  retry_count: number
  max_retries: number
  error_message: string | null
  created_at: string
  scheduled_at: string | null
  started_at: string | null
  completed_at: string | null
}

const RECORDS_MIGRATION = '005_add_print_history'

const now = () => formatLocalDateTime(new Date())

/** The local time so many hours ago; what is no time span keeps the default one. */
function hoursAgo(value: unknown, unit: number, usual: number): string {
  const span = value === null || value === '' ? NaN : Number(value)
  const hours = (span >= 0 ? span : usual) * unit
  return formatLocalDateTime(new Date(Date.now() - hours * 3_600_000))
}

const answerFromStore = <T extends object>(failureLabel: string, work: (db: Connection) => T) =>
  answer(failureLabel, () => ({ success: true as const, ...work(getDb()) }))

interface HistoryFilter {
  limit?: number
  offset?: number
  status?: string | null
  printerId?: Id | null
}

function getHistory(db: Connection, { limit, offset, status, printerId }: HistoryFilter) {
  const conditions: string[] = []
  const params: SqlValue[] = []
  if (status) {
    conditions.push('status = ?')
    params.push(status)
  }
  if (printerId) {
    conditions.push('printer_id = ?')
    params.push(printerId)
  }
  const rows = `FROM print_history ${conditions.length ? `WHERE ${conditions.join(' AND ')}` : ''}`
  return {
    data: db
      .prepare(`SELECT * ${rows} ORDER BY created_at DESC, id DESC LIMIT ? OFFSET ?`)
      .all<PrintHistoryRow>(...params, limit ?? 100, offset ?? 0),
    total: db.prepare(`SELECT COUNT(*) AS total ${rows}`).get<{ total: number }>(...params)!.total,
  }
}

const COUNTS = `COUNT(*) AS total, SUM(status = 'success') AS success, SUM(status = 'failed') AS failed`

function getHistoryStats(db: Connection) {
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
    byPrinter: db
      .prepare(
        `SELECT printer_name, ${COUNTS} FROM print_history WHERE printer_name <> ''
         GROUP BY printer_name ORDER BY total DESC LIMIT 10`,
      )
      .all<PrintCounts & { printer_name: string }>(),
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

function addHistory(db: Connection, record: NewPrintHistory) {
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

/** Changes the given columns of a row; those that are undefined stay as they are. */
function update(
  db: Connection,
  table: 'print_history' | 'print_queue' | 'printer_status',
  id: Id,
  values: Record<string, SqlValue | undefined>,
): void {
  const columns = Object.keys(values).filter((column) => values[column] !== undefined)
  const assignments = columns.map((column) => `${column} = ?`).join(', ')
  db.prepare(`UPDATE ${table} SET ${assignments} WHERE id = ?`).run(
    ...columns.map((column) => values[column]!),
    id,
  )
}

interface HistoryUpdate {
  id: Id
  status: string
  errorMessage?: string | null
  duration?: number | null
}

function updateHistory(db: Connection, request: HistoryUpdate) {
  const ended = ['success', 'failed'].includes(request.status)
  update(db, 'print_history', request.id, {
    status: request.status,
    error_message: request.errorMessage,
    duration: request.duration,
    completed_at: ended ? now() : undefined,
  })
  return {}
}

function cleanHistory(db: Connection, { daysToKeep }: { daysToKeep?: number }) {
  const { changes } = db
    .prepare('DELETE FROM print_history WHERE created_at < ?')
    .run(hoursAgo(daysToKeep, 24, 30))
  return { deleted: changes }
}

const getAllStatus = (db: Connection) =>
  db
    .prepare(
      `SELECT s.*, p.name, p.connection_type, p.device_name
       FROM printer_status s LEFT JOIN printers p ON p.id = s.printer_id
       ORDER BY s.updated_at DESC`,
    )
    .all<PrinterStatusRow>()

interface StatusReport {
  printerId: Id
  online?: boolean | number | null
  errorMessage?: string | null
  paperStatus?: string | null
}

function updateStatus(db: Connection, report: StatusReport) {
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

export interface NewPrintTask {
  printer_id: Id
  print_type: string
  content: unknown
  priority?: number
  max_retries?: number
  scheduled_at?: string | null
}

function addToQueue(db: Connection, task: NewPrintTask) {
  const { lastInsertRowid } = db
    .prepare(
      `INSERT INTO print_queue
         (printer_id, print_type, content, priority, max_retries, scheduled_at, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      task.printer_id ?? null,
      task.print_type ?? null,
      JSON.stringify(task.content) ?? null,
      task.priority ?? 0,
      task.max_retries ?? 3,
      task.scheduled_at ?? null,
      now(),
    )
  return { id: lastInsertRowid }
}

interface QueueFilter {
  /** Absent means pending tasks, null or empty those of every status. */
  status?: string | null
  limit?: number
}

function getQueue(db: Connection, { status = 'pending', limit = 50 }: QueueFilter) {
  const condition = status ? 'WHERE q.status = ?' : ''
  return db
    .prepare(
      `SELECT q.*, p.name AS printer_name FROM print_queue q LEFT JOIN printers p ON p.id = q.printer_id
       ${condition} ORDER BY q.priority DESC, q.created_at, q.id LIMIT ?`,
    )
    .all<PrintTaskRow>(...(status ? [status] : []), limit)
}

interface TaskUpdate {
  id: Id
  status: string
  errorMessage?: string | null
  retryCount?: number
}

function updateQueue(db: Connection, { id, status, errorMessage, retryCount }: TaskUpdate) {
  const ended = ['completed', 'failed'].includes(status)
  update(db, 'print_queue', id, {
    status,
    error_message: errorMessage,
    retry_count: retryCount,
    started_at: status === 'processing' ? now() : undefined,
    completed_at: ended ? now() : undefined,
  })
  return {}
}

function cleanQueue(db: Connection, { hoursToKeep }: { hoursToKeep?: number }) {
  const before = hoursAgo(hoursToKeep, 1, 24)
  const { changes } = db
    .prepare(
      `DELETE FROM print_queue
       WHERE status IN ('completed', 'failed') AND (completed_at < ? OR ?)`,
    )
    .run(before, Number(hoursToKeep === 0))
  return { deleted: changes }
}

function deleteQueue(db: Connection, { id }: { id: Id }) {
  const { changes } = db.prepare('DELETE FROM print_queue WHERE id = ?').run(id)
  if (changes === 0) throw new Error('任务不存在或已被删除')
  return { deleted: changes }
}

function createTables(db: Connection): void {
  // Of no migrations, only their own table is made.
  runMigrationsOn(db, [])
  createRecords(db)
  db.prepare('INSERT OR IGNORE INTO migrations (name) VALUES (?)').run(RECORDS_MIGRATION)
}

function forceCreateTables(db: Connection) {
  console.log('[打印管理] 强制创建表...')
  db.transaction(() => createTables(db))
  console.log('[打印管理] ✓ 所有表创建成功')
  return { message: '表创建成功' }
}

function diagnoseDatabase(db: Connection) {
  const tables = db
    .prepare("SELECT name FROM sqlite_master WHERE type = 'table' ORDER BY name")
    .all<{ name: string }>()
    .map(({ name }) => name)
  const migrations = tables.includes('migrations')
    ? db
        .prepare('SELECT * FROM migrations ORDER BY id')
        .all<{ id: Id; name: string; executed_at: string }>()
    : ['migrations 表不存在']
  return { tables, migrations, dbPath: db.name }
}

/** Notes at the start whether the records are there, for whoever looks into a store's log. */
export function checkPrintRecords(): void {
  try {
    const db = getDb()
    const { tables } = diagnoseDatabase(db)
    console.log('[打印管理] 数据库表检查:')
    for (const table of ['print_history', 'printer_status', 'print_queue']) {
      console.log(`[打印管理]   ${table}: ${tables.includes(table) ? '✓ 存在' : '✗ 不存在'}`)
    }
    const recorded = db
      .prepare('SELECT executed_at FROM migrations WHERE name = ?')
      .get<{ executed_at: string }>(RECORDS_MIGRATION)
    console.log(`[打印管理]   ${RECORDS_MIGRATION}: ${recorded?.executed_at ?? '✗ 未记录'}`)
  } catch (error) {
    console.error('[打印管理] 表检查失败:', error)
  }
}

function rebuildDatabase(db: Connection) {
  db.transaction(() => {
    db.exec(`DROP TABLE IF EXISTS print_queue;
      DROP TABLE IF EXISTS printer_status;
      DROP TABLE IF EXISTS print_history;`)
    createTables(db)
    db.prepare('UPDATE migrations SET executed_at = CURRENT_TIMESTAMP WHERE name = ?').run(
      RECORDS_MIGRATION,
    )
  })
  console.log('[打印管理] ✓ 数据库重建完成')
  return { message: '数据库重建完成' }
}

export const printHistoryHandlers = {
  'print:addHistory': (record: NewPrintHistory) =>
    answerFromStore('添加打印历史失败', (db) => ({ data: addHistory(db, record) })),
  'print:addToQueue': (task: NewPrintTask) =>
    answerFromStore('添加打印队列失败', (db) => ({ data: addToQueue(db, task) })),
  'print:cleanHistory': (request: { daysToKeep?: number }) =>
    answerFromStore('清理打印历史失败', (db) => ({ data: cleanHistory(db, request) })),
  'print:cleanQueue': (request: { hoursToKeep?: number }) =>
    answerFromStore('清理打印队列失败', (db) => ({ data: cleanQueue(db, request) })),
  'print:deleteQueue': (request: { id: Id }) =>
    answerFromStore('删除打印队列任务失败', (db) => ({ data: deleteQueue(db, request) })),
  'print:diagnoseDatabase': () =>
    answerFromStore('[打印管理] 诊断数据库失败', (db) => ({ data: diagnoseDatabase(db) })),
  'print:forceCreateTables': () => answerFromStore('[打印管理] 强制创建表失败', forceCreateTables),
  'print:getHistory': (request: HistoryFilter) =>
    answerFromStore('获取打印历史失败', (db) => getHistory(db, request)),
  'print:getHistoryStats': () =>
    answerFromStore('获取打印统计失败', (db) => ({ data: getHistoryStats(db) })),
  'print:getQueue': (request: QueueFilter) =>
    answerFromStore('获取打印队列失败', (db) => ({ data: getQueue(db, request) })),
  'print:rebuildDatabase': () => answerFromStore('[打印管理] 重建数据库失败', rebuildDatabase),
  'print:updateHistory': (request: HistoryUpdate) =>
    answerFromStore('更新打印历史失败', (db) => updateHistory(db, request)),
  'print:updateQueue': (request: TaskUpdate) =>
    answerFromStore('更新打印队列失败', (db) => updateQueue(db, request)),
  'printer:getAllStatus': () =>
    answerFromStore('获取打印机状态失败', (db) => ({ data: getAllStatus(db) })),
  'printer:updateStatus': (report: StatusReport) =>
    answerFromStore('更新打印机状态失败', (db) => updateStatus(db, report)),
}
