import { setImmediate } from 'node:timers/promises'
import type { Connection } from '@/host/db/connection'

const SLICE_MS = 16

/**
 * Works through a list in short transactions and lets other requests in between: a commit for
 * each row would take minutes, and one for all would keep the cashier waiting.
 */
export async function inSlices<T>(db: Connection, items: T[], work: (item: T) => unknown) {
  for (let next = 0; next < items.length; await setImmediate()) {
    const end = performance.now() + SLICE_MS
    // The savepoints' journal would go through a temporary file, which doubles the time.
    db.pragma('temp_store = MEMORY')
    try {
      db.transaction(() => {
        // SQLite itself ends a transaction on a full disk; committing then fails, as it should.
        do work(items[next++])
        while (next < items.length && performance.now() < end && db.inTransaction)
      })
    } finally {
      db.pragma('temp_store = DEFAULT')
    }
  }
}
