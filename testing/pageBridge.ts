import { createPinia, setActivePinia } from 'pinia'
import { vi } from 'vitest'
import { messageOf } from '@/common/error'
import type { GuardedStatement, SqlParams } from '@/common/sql'
import type { Connection } from '@/host/db/connection'
import { migratedDatabase, runStatements } from './database'
import { openLocks } from './locks'

/**
 * A page's surroundings without a browser: `window.mensaro.db` on a new store's database, an empty
 * local storage and new stores.
 */
export function openPageBridge(): Connection {
  const db = migratedDatabase()
  // Turns a thrown error into `success: false`, so a failing statement resolves with a message
  // instead of rejecting.
  const answer = async (work: () => unknown) => {
    try {
      return { success: true, data: work() }
    } catch (error) {
      return { success: false, error: messageOf(error) }
    }
  }
  const bridge = {
    query: (sql: string, params: SqlParams) => answer(() => db.prepare(sql).all(...params)),
    get: (sql: string, params: SqlParams) => answer(() => db.prepare(sql).get(...params)),
    run: (sql: string, params: SqlParams) => answer(() => db.prepare(sql).run(...params)),
    transaction: (list: GuardedStatement[]) => answer(() => runStatements(db, list)),
  }
  const stored = new Map<string, string>()
  const mensaro = {
    db: bridge,
    events: { on() {} },
    table: { notifyChanged() {} },
    process: { startedAt: 0, isAfterCut: false },
    clockAsStarted: async () => Date.now(),
  }
  vi.stubGlobal('window', { mensaro })
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  })
  // The locks are new with each call, so pages opened by separate calls do not wait for each
  // other.
  vi.stubGlobal('navigator', { locks: openLocks() })
  setActivePinia(createPinia())
  return db
}

/** The next transaction is written, but the page hears of a failure. */
export function loseAnswer() {
  const { transaction } = window.mensaro.db
  // Rejects, unlike the bridge's own failures, and only once; later transactions reach the real
  // bridge again.
  vi.spyOn(window.mensaro.db, 'transaction').mockImplementationOnce(async (list) => {
    await transaction(list)
    throw new Error('连接已断开')
  })
}
