/*
 * Reads the 100 newest notices, counts the unread ones in the whole table and builds the
 * statement, left to the caller to run, that marks them read.
 */
import type { Id } from '@/common/id'
import type { QueryRows } from '@/common/sql'
import { readRow, readRows } from './read'

export interface Notice {
  id: Id
  type: string
  title: string
  content: string
  extra_data: string | null
  is_read: number | null
  created_at: string
}

export const readNotices = (query: QueryRows) =>
  readRows<Notice>(query, 'SELECT * FROM notifications ORDER BY created_at DESC, id DESC LIMIT 100')

/**
 * COUNT yields a row even for an empty table, hence the `!`.
 */
export const countUnreadNotices = async (query: QueryRows): Promise<number> =>
  (await readRow<{ count: number }>(
    query,
    'SELECT COUNT(*) AS count FROM notifications WHERE is_read = 0',
  ))!.count

export const markAllNoticesRead = () => ({
  sql: 'UPDATE notifications SET is_read = 1 WHERE is_read = 0',
})
