import type { Id } from '@/common/id'
import type { QueryRows } from '@/common/sql'
import { formatLocalDateTime } from '@/common/time'
import { readNewestRows } from '@/ui/lib/read'
import { likePattern } from '@/ui/lib/sql'

export interface LoggedOperation {
  id: Id
  employee_id: Id | null
  employee_name: string | null
  type: string | null
  module: string | null
  action: string | null
  details: string | null
  ip_address: string | null
  created_at: string
}

export interface DayFigures {
  total: number
  people: number
  created: number
  deleted: number
}

/** The end sorts after every time of the day; comparing bare columns lets their index serve. */
export const dayFigures = (day: string) => ({
  sql: `SELECT COUNT(*) AS total, COUNT(DISTINCT employee_id) AS people,
          COUNT(*) FILTER (WHERE type = 'create') AS created,
          COUNT(*) FILTER (WHERE type = 'delete') AS deleted
        FROM operation_logs WHERE created_at BETWEEN ? AND ?`,
  params: [day, `${day}~`],
})

export interface LogFilter {
  keyword: string
  type: string
  employeeId: Id | ''
  /** In whole minutes, and both ends belong to it. */
  period: [Date, Date] | null
}

const minuteOf = (time: Date) => formatLocalDateTime(time).slice(0, 16)

export const MOST_SHOWN = 1000

/** The newest that match, with the names of who did them. */
export const readOperations = (
  query: QueryRows,
  { keyword, type, employeeId, period }: LogFilter,
): Promise<LoggedOperation[]> =>
  readNewestRows(query, {
    table: 'operation_logs',
    columns: '*, (SELECT name FROM employees WHERE id = employee_id) AS employee_name',
    // The tilde sorts after every second of its minute.
    bounds: period && [minuteOf(period[0]), `${minuteOf(period[1])}~`],
    where: {
      sql: `(? = '' OR +type = ?) AND (? = '' OR +employee_id = CAST(? AS INTEGER))
            AND (COALESCE(action, '') LIKE ? ESCAPE '\\' OR module LIKE ? ESCAPE '\\')`,
      params: [type, type, employeeId, employeeId, ...Array<string>(2).fill(likePattern(keyword))],
    },
    most: MOST_SHOWN,
  })
