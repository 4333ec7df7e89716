import { sameId, type Id } from '@/common/id'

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

export const newestOperationsSql = `
  SELECT l.*, e.name AS employee_name
  FROM operation_logs l LEFT JOIN employees e ON e.id = l.employee_id
  ORDER BY l.created_at DESC, l.id DESC LIMIT 1000`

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
  /** Both ends belong to it. */
  period: [Date, Date] | null
}

export function filterOperations(operations: LoggedOperation[], filter: LogFilter) {
  const { type, employeeId, period } = filter
  const keyword = filter.keyword.toLowerCase()
  return operations.filter((operation) => {
    if (type && operation.type !== type) return false
    if (employeeId !== '' && !sameId(operation.employee_id, employeeId)) return false
    if (period) {
      const time = new Date(operation.created_at)
      if (!(time >= period[0] && time <= period[1])) return false
    }
    return [operation.action, operation.module].some((text) =>
      (text ?? '').toLowerCase().includes(keyword),
    )
  })
}
