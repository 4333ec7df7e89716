import type { Connection } from '@/host/db/connection'
import { pushedTypes, tablesOf } from './push/rules'

/*
 * Head office files a till's rows under their local ids, and skips those that it holds already.
 * A restored store must therefore not hand out again the ids that were used after its backup.
 */

/** More than any till uses up between a backup and its restore. */
const SAFE_LEAP = 1_000_000n

interface IdCounters {
  deviceId: unknown
  lastIds: Map<string, bigint>
}

const settingOf = (db: Connection, key: string) =>
  db.prepare('SELECT value FROM sync_config WHERE key = ?').get(key)?.value

function lastIdOf(db: Connection, table: string): bigint {
  const { last } = db
    .prepare(
      `SELECT MAX(COALESCE((SELECT MAX(id) FROM ${table}), 0),
                  COALESCE((SELECT seq FROM sqlite_sequence WHERE name = ?), 0)) AS last`,
    )
    .get(table)!
  return BigInt(last!)
}

const countersOf = (db: Connection): IdCounters => ({
  deviceId: settingOf(db, 'deviceId'),
  lastIds: new Map(pushedTypes.flatMap(tablesOf).map((table) => [table, lastIdOf(db, table)])),
})

/** None of a store that is too damaged to tell them. */
export function readIdCounters(db: Connection): IdCounters | undefined {
  try {
    return countersOf(db)
  } catch {
    return undefined
  }
}

export function raiseIdCounters(restored: Connection, live: IdCounters | undefined): void {
  if (!settingOf(restored, 'storeId')) return
  const own = countersOf(restored)
  const used = live && live.deviceId === own.deviceId ? live.lastIds : undefined
  restored.transaction(() => {
    for (const [table, lastId] of own.lastIds) {
      const raised = used?.get(table) ?? lastId + SAFE_LEAP
      if (raised <= lastId) continue
      restored.prepare('DELETE FROM sqlite_sequence WHERE name = ?').run(table)
      restored
        .prepare('INSERT INTO sqlite_sequence (name, seq) VALUES (?, CAST(? AS INTEGER))')
        .run(table, String(raised))
    }
  })
}
