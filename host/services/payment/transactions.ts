import { query } from '@/host/db'

const conditions = {
  orderNo: 'order_no = ?',
  payMethod: 'pay_method = ?',
  status: 'status = ?',
  startDate: 'created_at >= ?',
  endDate: 'created_at <= ?',
}

type Condition = keyof typeof conditions

export type TransactionFilter = { [name in Condition]?: string } & {
  limit?: number
  offset?: number
}

export function getTransactions(filter: TransactionFilter = {}) {
  const given = (Object.keys(conditions) as Condition[]).filter((name) => filter[name])
  const where = given.map((name) => conditions[name]).join(' AND ') || 'TRUE'
  return query(
    `SELECT * FROM payment_transactions WHERE ${where} ORDER BY created_at DESC LIMIT ? OFFSET ?`,
    [...given.map((name) => filter[name]!), filter.limit ?? 50, filter.offset ?? 0],
  )
}
