/*
 * Keeps the names of data types that wait for another push, where a type that is already queued is
 * not added again. Adding, removing and counting only log a failure, so that it cannot break off
 * the sync around them.
 */
import type { Connection } from '@/host/db/connection'
import { AMONG } from '@/host/db/syncMarks'
import { orLog } from './log'

/*
 * The types whose push failed on the network. Their rows are not kept here: they stay dirty in
 * their own tables.
 */

export function enqueuePending(db: Connection, dataTypes: readonly string[]): void {
  orLog('加入离线队列失败:', () =>
    db
      .prepare(
        `INSERT INTO sync_pending_queue (data_type, operation)
         SELECT value, 'push' FROM json_each(?)
         WHERE NOT EXISTS (SELECT 1 FROM sync_pending_queue WHERE data_type = value)`,
      )
      .run(JSON.stringify(dataTypes)),
  )
}

export function dequeuePending(db: Connection, dataTypes: readonly string[]): void {
  orLog('清理离线队列失败:', () =>
    db
      .prepare(`DELETE FROM sync_pending_queue WHERE data_type ${AMONG}`)
      .run(JSON.stringify(dataTypes)),
  )
}

/**
 * A count that cannot be read is 0 as well, so 0 does not prove that the queue is empty.
 */
export const countPending = (db: Connection): number =>
  orLog(
    '统计离线队列失败:',
    () => db.prepare('SELECT COUNT(*) AS n FROM sync_pending_queue').get<{ n: number }>()!.n,
  ) ?? 0

export async function processPendingQueue(
  db: Connection,
  push: (dataTypes: string[]) => Promise<unknown>,
): Promise<void> {
  const queued = db
    .prepare('SELECT data_type FROM sync_pending_queue ORDER BY id')
    .all<{ data_type: string }>()
  // All types go in one push, the oldest entry first. Nothing is dequeued here, and a rejected
  // push reaches the caller.
  if (queued.length > 0) await push(queued.map((row) => row.data_type))
}
