import type { Connection } from '@/host/db/connection'
import { wholeNumberOf } from './config'
import { pushedTypes, tablesOf } from './push/rules'
import { awaitNews } from './restored'

/*
 * Head office files a till's rows under its terminal and their local ids, and skips those that it
 * holds already. So no two tills may share a device id, and a restored store must not hand out
 * again the ids that were used after its backup.
 */

/** More than any till uses up between a backup and its restore. */
const SAFE_LEAP = 1_000_000n

interface IdCounters {
  deviceId: unknown
  /** Empty until the store is connected. */
  storeId: unknown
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
  storeId: settingOf(db, 'storeId'),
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

function raiseIdCounters(db: Connection, own: IdCounters, live?: IdCounters): void {
  db.transaction(() => {
    for (const [table, lastId] of own.lastIds) {
      const raised = live?.lastIds.get(table) ?? lastId + SAFE_LEAP
      if (raised <= lastId) continue
      db.prepare('DELETE FROM sqlite_sequence WHERE name = ?').run(table)
      db.prepare('INSERT INTO sqlite_sequence (name, seq) VALUES (?, CAST(? AS INTEGER))').run(
        table,
        String(raised),
      )
    }
  })
}

/** Lets a backup take the place of the `live` store up there, without mixing up their rows. */
export function prepareForSync(restored: Connection, live: IdCounters | undefined): void {
  const own = countersOf(restored)
  const former = live?.deviceId === own.deviceId ? live : undefined
  if (own.storeId || former?.storeId) {
    raiseIdCounters(restored, own, former)
    awaitNews(restored, wholeNumberOf(settingOf(restored, 'deviceNo')))
  }
  // It may be another till's that is yet to be connected too. The next start makes a new one.
  else if (!former) restored.prepare("DELETE FROM sync_config WHERE key = 'deviceId'").run()
}
