import type { GuardedStatement } from './sql'

/** The letters that pickup numbers begin with while the store has set no others. */
export const customerNoPrefixes = { walk_in: 'A', member: 'M', reservation: 'D' }
export type CustomerType = keyof typeof customerNoPrefixes

const setting = (key: string) => `(SELECT value FROM settings WHERE key = '${key}')`

const save = 'UPDATE settings SET updated_at = CURRENT_TIMESTAMP, value ='

/** Draws the next pickup number; the sequences of all types restart with each local day. */
export const drawCustomerNo = (type: CustomerType, date: string): GuardedStatement[] => [
  {
    sql: `${save} '0' WHERE key GLOB 'customer_no_sequence_*'
          AND ${setting('customer_no_last_date')} IS NOT ?`,
    params: [date],
  },
  { sql: `${save} ? WHERE key = 'customer_no_last_date' AND value IS NOT ?`, params: [date, date] },
  {
    sql: `${save} COALESCE(CAST(value AS INTEGER), 0) + 1
          WHERE key = 'customer_no_sequence_${type}'`,
  },
]

/** What was drawn last, as SQL for the same transaction. */
export function drawnCustomerNo(type: CustomerType) {
  const sequence = `MAX(COALESCE(CAST(${setting(`customer_no_sequence_${type}`)} AS INTEGER), 0), 1)`
  const prefix = `COALESCE(NULLIF(${setting(`customer_no_prefix_${type}`)}, ''), '${customerNoPrefixes[type]}')`
  return { sequence, prefix, customerNo: `${prefix} || printf('%04d', ${sequence})` }
}
