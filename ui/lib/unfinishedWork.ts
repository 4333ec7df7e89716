import type { QueryRows } from '@/common/sql'
import { localNow } from '@/common/time'
import { readRows } from './read'
import { insertInto } from './sql'

/**
 * What goes on outside the database, where a power cut or a failure may end it unseen: paper that a
 * printer is to bring out, money that a payment code is to bring in or a refund to pay back, dishes
 * that guests have yet to call for. It is noted before it begins, and forgotten when it has ended
 * well or when somebody has seen to it.
 */
type Kind = 'kitchen_dish' | 'held_dish' | 'pay_code' | 'refund'

interface UnfinishedWork {
  key: string
  note: string | null
  begun_at: string
}

export const noteUnfinished = (kind: Kind, key: string, text: string | null = null) =>
  insertInto(
    'unfinished_work',
    { kind, key, note: text, begun_at: localNow() },
    { sql: 'WHERE true ON CONFLICT (kind, key) DO NOTHING' },
  )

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
