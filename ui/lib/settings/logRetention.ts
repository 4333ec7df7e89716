import type { QueryRows, SqlParams } from '@/common/sql'
import { formatLocalDateTime } from '@/common/time'
import { formatStoredTime } from '@/ui/lib/format'
import { readRow } from '@/ui/lib/read'
import { KEEP_FOREVER } from './keys'

const DELETED_AT_ONCE = 500

/** Rows from before this time have expired; no time sorts before the empty text. */
export function logCutOff(retentionDays: number, now = new Date()): string {
  if (retentionDays === KEEP_FOREVER) return ''
  const time = new Date(now)
  time.setDate(time.getDate() - retentionDays)
  return formatLocalDateTime(time)
}

/** A time may be written with a "T", and then sorts behind its day's others. */
const before = (cutOff: string) => ({
  sql: "created_at < ? AND replace(created_at, 'T', ' ') < ?",
  params: [cutOff.replace(' ', 'T'), cutOff],
})

export async function countLogsBefore(query: QueryRows, cutOff: string): Promise<number> {
  const { sql, params } = before(cutOff)
  const count = `SELECT COUNT(*) AS count FROM operation_logs WHERE ${sql}`
  return (await readRow<{ count: number }>(query, count, params))!.count
}

export async function readLogStats(query: QueryRows, retentionDays: number) {
  const { total, earliest } = (await readRow<{ total: number; earliest: string | null }>(
    query,
    `SELECT (SELECT COUNT(*) FROM operation_logs) AS total,
            (SELECT MIN(created_at) FROM operation_logs) AS earliest`,
  ))!
  return {
    total,
    expired: await countLogsBefore(query, logCutOff(retentionDays)),
    earliest: formatStoredTime(earliest),
  }
}

type Run = (
  sql: string,
  params: SqlParams,
) => Promise<{ success: boolean; data?: { changes: number }; error?: string }>

/** In pieces, between which the till sells; one that fails leaves the earlier ones deleted. */
export async function deleteLogsBefore(run: Run, cutOff: string): Promise<void> {
  const { sql, params } = before(cutOff)
  for (;;) {
    const { data, error } = await run(
      `DELETE FROM operation_logs WHERE id IN (
         SELECT id FROM operation_logs WHERE ${sql} ORDER BY created_at LIMIT ${DELETED_AT_ONCE})`,
      params,
    )
    if (!data) throw new Error(error)
    if (data.changes < DELETED_AT_ONCE) return
  }
}
