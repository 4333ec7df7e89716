import type { Id } from '@/common/id'
import type { SqlValue } from '@/common/sql'
import { formatLocalDateTime } from '@/common/time'
import type { Connection } from '@/host/db/connection'

export const now = () => formatLocalDateTime(new Date())

/** The local time so many hours ago; what is no time span keeps the default one. */
export function hoursAgo(value: unknown, unit: number, usual: number): string {
  const span = value === null || value === '' ? NaN : Number(value)
  const hours = (span >= 0 ? span : usual) * unit
  return formatLocalDateTime(new Date(Date.now() - hours * 3_600_000))
}

/** Changes the given columns of a row; those that are undefined stay as they are. */
export function update(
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
