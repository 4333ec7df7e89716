import { isTypeOf, TYPE_TO_TABLE_PUSH, type PushedType } from '@/host/services/sync/dataTypes'
import type { Engine } from '@/host/services/sync/engine'
import { log } from '@/host/services/sync/log'
import { dequeuePending, enqueuePending } from '@/host/services/sync/pendingQueue'
import { ensureSignedIn, watchAccount } from '@/host/services/sync/signIn'
import { isNetworkError } from '@/host/services/sync/transport'
import { collectLocalChanges } from './collect'
import { deliver, framesIn } from './deliver'
import { restorePushing } from './settle'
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
  const { config, db, journal } = engine
  const checkAccount = watchAccount(config)
  const token = await ensureSignedIn(engine)
  journal.sendProgress('collect', '正在收集本地变更...')
  const { last } = db.prepare('SELECT MAX(id) AS last FROM member_transactions').get()!
  const collected = await collectLocalChanges(engine, types)
  if (collected.size === 0) {
    log.debug('没有本地变更需要推送')
    return { success: true, appliedCount: 0, message: '没有本地变更' }
  }

  checkAccount()
  const total = framesIn(collected)
  journal.sendProgress('push', `正在推送 ${total} 条本地变更...`, 0, total)
  const { isThrough, ...reply } = await deliver(engine, collected, token)
  const { successCount, failCount } = reply
  if (types.includes('member') && isThrough('member') && !engine.newMembersWait)
    config.set('sentLedger', String(last ?? ''))
  journal.sendProgress('done', `推送完成，成功 ${successCount} 条`, successCount, total)
  journal.finished('push', successCount, failCount > 0 ? `${failCount} 条推送失败` : '')
  return { success: true, ...reply }
}

/** Sends the store's changes in one request. Whatever fails, no row keeps its mark. */
export async function doPush(engine: Engine, dataTypes: string[]): Promise<PushResult> {
  const types = dataTypes.filter((type) => isTypeOf(TYPE_TO_TABLE_PUSH, type))
  // The tables go alone after each change at them.
  engine.journal.begin('push', types.includes('order') ? undefined : types)
  try {
    const reply = await exchange(engine, types)
    dequeuePending(engine.db, dataTypes)
    return reply
  } catch (error) {
    for (const type of types) restorePushing(engine.db, type)
    restoreTombstones(engine.db)
    const failure = engine.journal.failed('push', error)
    if (!isNetworkError(error)) return failure
    enqueuePending(engine.db, types)
    return { ...failure, queued: true }
  }
}
