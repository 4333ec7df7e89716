import { isRecord } from '@/common/json'
import { isTypeOf, TYPE_TO_TABLE_PUSH, type PushedType } from '@/host/services/sync/dataTypes'
import type { Engine } from '@/host/services/sync/engine'
import { textOf } from '@/host/services/sync/fields'
import { log } from '@/host/services/sync/log'
import { enqueuePending } from '@/host/services/sync/pendingQueue'
import { ensureSignedIn, storeQuery, watchAccount } from '@/host/services/sync/signIn'
import { dataOf, isNetworkError, postWithRetry } from '@/host/services/sync/transport'
import { collectLocalChanges } from './collect'
import { flattenConflicts, handleConflicts } from './conflicts'
import { restorePushing, settle } from './settle'
import { restoreTombstones } from './tombstones'

export type PushResult =
  | {
      success: true
      successCount?: number
      failCount?: number
      conflicts?: unknown
      appliedCount?: 0
      message?: string
    }
  | { success: false; message: string; skipped?: true; queued?: true }

async function exchange(engine: Engine, types: PushedType[]): Promise<PushResult> {
  const { config, journal } = engine
  const checkAccount = watchAccount(config)
  await ensureSignedIn(engine)
  journal.progress('collect', '正在收集本地变更...')
  const collected = await collectLocalChanges(engine, types)
  if (collected.size === 0) {
    log.debug('没有本地变更需要推送')
    return { success: true, appliedCount: 0, message: '没有本地变更' }
  }

  checkAccount()
  const lists = [...collected].map(
    ([type, sent]) => [type, sent.map(({ frame }) => frame)] as const,
  )
  const total = lists.reduce((sum, [, frames]) => sum + frames.length, 0)
  journal.progress('push', `正在推送 ${total} 条本地变更...`, 0, total)
  const body = {
    syncToken: config.syncToken,
    deviceId: config.deviceId,
    conflictStrategy: config.strategy,
    changes: Object.fromEntries(lists),
  }
  const reply = await postWithRetry(
    engine,
    `/api/sync/push?${storeQuery(config)}`,
    body,
    '数据推送',
  )
  checkAccount()
  const outcome = dataOf(reply, '推送失败')
  if (!isRecord(outcome)) throw new Error('云端应答缺少推送结果')

  const successCount = Number(outcome.successCount) || 0
  const failCount = Number(outcome.failCount) || 0
  if (textOf(outcome.syncToken)) config.set('syncToken', textOf(outcome.syncToken))
  if (failCount > 0) journal.recordFailure('push', '-', failCount, '服务端处理失败')
  const conflicts = flattenConflicts(outcome.conflicts)
  handleConflicts(engine, conflicts)
  await settle(engine, collected, conflicts, failCount)
  journal.progress('done', `推送完成，成功 ${successCount} 条`, successCount, total)
  journal.finished('push', successCount, failCount > 0 ? `${failCount} 条推送失败` : '')
  return { success: true, successCount, failCount, conflicts: outcome.conflicts }
}

/** Sends the store's changes in one request. Whatever fails, no row keeps its mark. */
export async function doPush(engine: Engine, dataTypes: string[]): Promise<PushResult> {
  const types = dataTypes.filter((type) => isTypeOf(TYPE_TO_TABLE_PUSH, type))
  engine.journal.begin('push')
  try {
    return await exchange(engine, types)
  } catch (error) {
    for (const type of types) restorePushing(engine.db, type)
    restoreTombstones(engine.db)
    const failure = engine.journal.failed('push', error)
    if (!isNetworkError(error)) return failure
    enqueuePending(engine.db, types)
    return { ...failure, queued: true }
  }
}
