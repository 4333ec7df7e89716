import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeAll, expect, onTestFinished, vi } from 'vitest'
import type { SqlValue } from '@/common/sql'
import type { Connection } from '@/host/db/connection'
import { SyncService } from '@/host/services/sync/syncService'
import { migratedDatabase } from './database'
import { startFakeHeadOffice, type FakeHeadOffice } from './fakes/headOffice'
import type { Fields, Frame } from './fakes/headOffice/books'

/** The pauses between attempts that were asked for. They pass at once. */
export const pauses: number[] = []

vi.mock('node:timers/promises', async (original) => ({
  ...(await original<object>()),
  setTimeout: async (ms: number) => void pauses.push(ms),
}))

// For the pictures, and the key that protects the secrets.
beforeAll(() => {
  const folder = mkdtempSync(join(tmpdir(), 'mensaro-test-'))
  vi.stubEnv('MENSARO_DATA_DIR', folder)
  return () => rmSync(folder, { recursive: true, force: true })
})

/** A till's sync, switched on but without its timer; `db` may be that of a till that has died. */
export function openTill(office: FakeHeadOffice, db: Connection = migratedDatabase()) {
  const sync = new SyncService(() => db)
  sync.load()
  sync.saveConfig(office.account)
  sync.config.setEnabled(true)
  const sent = vi.spyOn(sync.journal, 'sendToRenderer')
  onTestFinished(() => sync.stop())
  const rows = (sql: string, ...params: SqlValue[]) => db.prepare(sql).all(...params)
  return {
    db,
    sync,
    rows,
    row: (sql: string, ...params: SqlValue[]) => rows(sql, ...params)[0],
    /** The `local_modified` of each row of a table, by ascending id. */
    marks: (table: string) =>
      rows(`SELECT local_modified FROM ${table} ORDER BY id`).map((row) => row.local_modified),
    events: (channel: string) =>
      sent.mock.calls.filter(([name]) => name === channel).map(([, payload]) => payload as Fields),
    reasons: () => sync.journal.lastFailures.map(({ reason }) => reason),
    /** Pulls one page with these rows of each type; a row's `id` is its cloud id. */
    pullRows(changes: Record<string, Fields[]>, deletions = {}) {
      const lists = Object.entries(changes).map(([type, list]) => [
        type,
        list.map((data) => ({ id: data.id, data })),
      ])
      office.advance(60)
      office.answer('pull', {
        changes: Object.fromEntries(lists),
        deletions,
        serverTime: office.now(),
      })
      return sync.pull()
    },
    /** Whether the last pull has moved the watermark. */
    isUpToDate: () => sync.config.lastSyncTime === office.now(),
    /** Pushes, and answers the frames that went. */
    async pushed(dataTypes?: string[]) {
      const before = office.requests.length
      expect(await sync.push(dataTypes)).toMatchObject({ success: true })
      const request = office.requests.slice(before).find(({ name }) => name === 'push')
      return (request?.fields.changes ?? {}) as Record<string, Frame[]>
    },
  }
}

export type Till = ReturnType<typeof openTill>

/** Head office and one till of a new store, for the length of a test. */
export async function tillAndOffice(account?: Parameters<typeof startFakeHeadOffice>[0]) {
  pauses.length = 0
  const office = await startFakeHeadOffice(account)
  onTestFinished(async () => void (await office.close()))
  return { office, ...openTill(office) }
}
