/*
 * Checks on a migrated database that counting and deleting expired log rows agree.
 */
import { expect, test } from 'vitest'
import { migratedDatabase, queryRowsOf } from '@/testing/database'
import { countLogsBefore, deleteLogsBefore } from './logRetention'

test('a row expires by its time, whichever way that is written', async () => {
  const db = migratedDatabase()
  // Two rows lie a second before the cut-off and two exactly on it, which stay. Compared as mere
  // text, `2026-01-02T11:59:59` would sort behind `2026-01-02 12:00:00` and be kept.
  db.exec(`INSERT INTO operation_logs (created_at) VALUES ('2026-01-02T11:59:59'),
    ('2026-01-02 11:59:59'), ('2026-01-02T12:00:00'), ('2026-01-02 12:00:00')`)
  const cutOff = '2026-01-02 12:00:00'
  expect(await countLogsBefore(queryRowsOf(db), cutOff)).toBe(2)
  await deleteLogsBefore(
    async (sql, params) => ({ success: true, data: db.prepare(sql).run(...params) }),
    cutOff,
  )
  expect(db.prepare('SELECT created_at FROM operation_logs ORDER BY id').all()).toEqual([
    { created_at: '2026-01-02T12:00:00' },
    { created_at: '2026-01-02 12:00:00' },
  ])
})
