/*
 * Reads the text of one setting; a missing row and a null value both give undefined.
 */
import type { QueryRows } from '@/common/sql'
import { readRow } from '@/ui/lib/read'

export async function readSetting(query: QueryRows, key: string): Promise<string | undefined> {
  const sql = 'SELECT value FROM settings WHERE key = ?'
  return (await readRow<{ value: string | null }>(query, sql, [key]))?.value ?? undefined
}
