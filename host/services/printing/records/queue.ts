import type { Id } from '@/common/id'
import type { Connection } from '@/host/db/connection'
import { hoursAgo, now, update } from './rows'

export interface PrintTaskRow {
  id: Id
  printer_id: Id
  printer_name: string | null
  paper_size: string | null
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

export interface NewPrintTask {
  printer_id: Id
  print_type: string
  content: unknown
  priority?: number
  max_retries?: number
  scheduled_at?: string | null
}

export function addToQueue(db: Connection, task: NewPrintTask) {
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

export interface QueueFilter {
  /** Absent means pending tasks, null or empty those of every status. */
  status?: string | null
  limit?: number
}

export function getQueue(db: Connection, { status = 'pending', limit = 50 }: QueueFilter) {
  const condition = status ? 'WHERE q.status = ?' : ''
  return db
    .prepare(
      `SELECT q.*, p.name AS printer_name, p.paper_size FROM print_queue q LEFT JOIN printers p ON p.id = q.printer_id
       ${condition} ORDER BY q.priority DESC, q.created_at, q.id LIMIT ?`,
    )
    .all<PrintTaskRow>(...(status ? [status] : []), limit)
}

export interface TaskUpdate {
  id: Id
  status: string
  errorMessage?: string | null
  retryCount?: number
  /** The status that the task must still have: one that two clicks take would print twice. */
  from?: PrintTaskRow['status']
}

export function updateQueue(db: Connection, request: TaskUpdate) {
  const { id, status, errorMessage, retryCount, from } = request
  if (from && !db.prepare('SELECT 1 FROM print_queue WHERE id = ? AND status = ?').get(id, from)) {
    throw new Error('任务已被处理或删除')
  }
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

export function cleanQueue(db: Connection, { hoursToKeep }: { hoursToKeep?: number }) {
  const before = hoursAgo(hoursToKeep, 1, 24)
  const { changes } = db
    .prepare(
      `DELETE FROM print_queue
       WHERE status IN ('completed', 'failed') AND (completed_at < ? OR ? AND completed_at IS NOT NULL)`,
    )
    .run(before, Number(hoursToKeep === 0))
  return { deleted: changes }
}

export function deleteQueue(db: Connection, { id }: { id: Id }) {
  const { changes } = db.prepare('DELETE FROM print_queue WHERE id = ?').run(id)
  if (changes === 0) throw new Error('任务不存在或已被删除')
  return { deleted: changes }
}
