import type { QueryRows } from '@/common/sql'
import { localNow } from '@/common/time'
import { readRows } from './read'
import { insertInto, type SqlExpression } from './sql'

/**
 * What goes on outside the database, where a power cut or a failure may end it unseen: paper that a
 * printer is to bring out, money that a payment code is to bring in. It is noted before it begins,
 * and forgotten when it has ended well or when somebody has seen to it.
 */
type Kind = 'kitchen_ticket' | 'pay_code'

export interface UnfinishedWork {
  key: string
  note: string | null
  begun_at: string
}

const note = (kind: Kind, key: string, text: string | null, where: SqlExpression) =>
  insertInto('unfinished_work', { kind, key, note: text, begun_at: localNow() }, where)

export const noteUnfinished = (kind: Kind, key: string, text: string | null = null) =>
  note(kind, key, text, { sql: 'WHERE true ON CONFLICT (kind, key) DO NOTHING' })

/**
 * For every transaction that sends an order's dishes to the kitchen, with what it is to heed for all
 * of them. Without a kitchen printer in use there will be no ticket, also when one is switched on
 * later.
 */
export const noteKitchenTicket = (orderNo: string, remark?: string) =>
  note('kitchen_ticket', orderNo, remark || null, {
    sql: `WHERE EXISTS (SELECT 1 FROM printers WHERE status = 1 AND ${isKitchenPrinterSql})
          ON CONFLICT (kind, key) DO UPDATE SET note = COALESCE(excluded.note, note)`,
  })

/** For every transaction that moves dishes to another order. */
export const passOnKitchenTicket = (from: string, to: string) => ({
  sql: `INSERT INTO unfinished_work (kind, key, note, begun_at)
        SELECT kind, ?, note, begun_at FROM unfinished_work WHERE kind = 'kitchen_ticket' AND key = ?
        ON CONFLICT (kind, key) DO NOTHING`,
  params: [to, from],
})

/** The condition on `printers` for those that the kitchen's tickets may go to. */
export const isKitchenPrinterSql = `(type = 'kitchen' OR id =
  (SELECT CAST(value AS INTEGER) FROM settings WHERE key = 'default_kitchen_printer'))`

export const forgetUnfinished = (kind: Kind, key: string) => ({
  sql: 'DELETE FROM unfinished_work WHERE kind = ? AND key = ?',
  params: [kind, key],
})

export const readUnfinished = (query: QueryRows, kind: Kind) =>
  readRows<UnfinishedWork>(
    query,
    'SELECT key, note, begun_at FROM unfinished_work WHERE kind = ? ORDER BY begun_at, rowid',
    [kind],
  )
