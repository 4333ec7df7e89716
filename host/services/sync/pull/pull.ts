import { setImmediate } from 'node:timers/promises'
import { formatLocalDateTime } from '@/common/time'
import { PULL_DEFAULT_TYPES } from '@/host/services/sync/dataTypes'
import type { Engine } from '@/host/services/sync/engine'
import type { Fields } from '@/host/services/sync/fields'
import { log } from '@/host/services/sync/log'
import { ensureSignedIn, storeQuery, watchAccount } from '@/host/services/sync/signIn'
import { dataOf, postWithRetry } from '@/host/services/sync/transport'
import { applyServerChanges } from './applyChanges'
import { applyServerDeletions } from './deletions'
import { assignLevels, settleOvertaken } from './members'
import { contentsOf, cursorOf, readPage } from './page'
import type { PullRun } from './rows'

export type PullResult =
  | { success: true; appliedCount: number; hasMore: false; serverTime: string }
  | { success: false; message: string }

const PAGE_SIZE = 1000
const PULL_OVERLAP_MS = 30_000

/** A little before the watermark: head office may have written a row while the last pull paged. */
export function overlapSince(watermark: string): string {
  const time = /^\d{4}-\d\d-\d\d/.test(watermark) ? Date.parse(watermark.replace(' ', 'T')) : NaN
  return Number.isNaN(time) ? watermark : formatLocalDateTime(new Date(time - PULL_OVERLAP_MS))
}

async function* pages(engine: Engine, dataTypes: readonly string[], applied: () => number) {
  const { config, journal } = engine
  const checkAccount = watchAccount(config)
  let token = await ensureSignedIn(engine)
  const lastSyncTime = overlapSince(config.lastSyncTime)
  const seen = new Set<string>()
  let cursor: Fields | undefined
  for (let number = 1, offset = 0; ; number++) {
    journal.sendProgress('pull', `正在拉取第 ${number} 批数据...`, applied())
    const { deviceId } = config
    const body = { lastSyncTime, dataTypes, deviceId, limit: PAGE_SIZE, offset, ...cursor }
    const reply = await postWithRetry(
      engine,
      `/api/sync/pull?${storeQuery(config)}`,
      body,
      '数据拉取',
      token,
    )
    // Parsing took a slice's time. Coming from a socket, only the second turn reads other requests.
    await setImmediate()
    await setImmediate()
    checkAccount()
    const page = readPage(dataOf(reply, '拉取失败'))
    if (page.syncToken) config.set('syncToken', (token = page.syncToken))
    const { size } = seen
    for (const content of contentsOf(page)) seen.add(content)
    if (page.hasMore && seen.size === size) throw new Error('云端分页没有新数据，已停止拉取')
    yield page
    checkAccount()
    if (!page.hasMore) return
    cursor = cursorOf(page) ?? cursor
    if (!cursor) offset += PAGE_SIZE
  }
}

const startRun = (engine: Engine): PullRun => ({
  ...{ engine, failed: 0, orphans: [], writtenMembers: new Set(), putOff: [] },
  ...{ isRestoring: engine.config.restoredFrom !== '', overtaken: [] },
})

async function exchange(engine: Engine, dataTypes: readonly string[]): Promise<PullResult> {
  const { config, journal } = engine
  const checkAccount = watchAccount(config)
  const run = startRun(engine)
  const { isRestoring } = run
  const watermark = config.lastSyncTime
  const lastPush = engine.pushInFlight ? undefined : config.unseenPush
  let serverTime = watermark
  let applied = 0
  for await (const page of pages(engine, dataTypes, () => applied)) {
    applied += await applyServerChanges(run, page)
    applied += await applyServerDeletions(engine, page)
    serverTime = page.serverTime || serverTime
  }
  // While a row is missing, it may be the one that tells of a new number. They all come again.
  run.isAllTold = run.failed === 0
  applied += await applyServerChanges(run, { changes: { member: run.putOff.splice(0) } })
  await settleOvertaken(run)
  await assignLevels(engine.db, [...run.writtenMembers])
  checkAccount()
  if (dataTypes === PULL_DEFAULT_TYPES) {
    if (config.unseenPush === lastPush) config.set('unseenPush', '')
    if (isRestoring) config.restoreIsOver()
  }

  const failed = run.failed + run.orphans.filter((hasParentCome) => hasParentCome()).length
  if (failed > 0) log.warn(`本轮 ${failed} 条应用失败，lastSyncTime 不前进，下轮重拉`)
  // Emptied meanwhile, it asks for rows again that this pull may have brought before.
  else if (dataTypes.length > 0 && config.lastSyncTime === watermark)
    config.set('lastSyncTime', serverTime)
  journal.sendProgress('done', `拉取完成，共应用 ${applied} 条`, applied, applied)
  const { length } = journal.failuresOf('pull')
  journal.finished('pull', applied, length > 0 ? `${length} 类数据应用失败` : '')
  return { success: true, appliedCount: applied, hasMore: false, serverTime }
}

/**
 * Finds out which of this till's new members the other till has registered too. All other news are
 * left to the pull: a row that has taken them goes up over the other till's changes unopposed.
 */
export async function bindNewMembers(engine: Engine) {
  const run: PullRun = { ...startRun(engine), isBinding: true }
  try {
    for await (const page of pages(engine, ['member'], () => 0))
      await applyServerChanges(run, { changes: { member: page.changes.member } })
    await assignLevels(engine.db, [...run.writtenMembers])
    if (run.failed > 0) throw new Error('写入本地数据库失败')
  } catch (error) {
    return engine.journal.failed('pull', error)
  }
}

/** Fetches and applies what has changed since the watermark, and moves that if nothing is lost. */
export function doPull(engine: Engine, dataTypes: readonly string[]): Promise<PullResult> {
  engine.journal.begin('pull')
  return exchange(engine, dataTypes).catch((error: unknown) => engine.journal.failed('pull', error))
}
