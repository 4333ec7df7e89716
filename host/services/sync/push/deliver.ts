import { isRecord } from '@/common/json'
import {
  isTypeOf,
  TYPE_TO_TABLE_PULL,
  TYPE_TO_TABLE_PUSH,
  type PushedType,
} from '@/host/services/sync/dataTypes'
import type { Engine } from '@/host/services/sync/engine'
import { textOf } from '@/host/services/sync/fields'
import { storeQuery, watchAccount } from '@/host/services/sync/signIn'
import { HttpError, postWithRetry } from '@/host/services/sync/transport'
import { MOST_ROWS } from './collect'
import { handleConflicts, readOutcome, refusedAsAWhole, type Outcome } from './conflicts'
import type { Collected } from './frames'
import { settle } from './settle'

/** So many requests in a row of which none got through, and it is not for single rows. */
const MOST_IN_VAIN = 20
/** With these head office says that it does not like what it was sent. */
const REFUSING_STATUS = [400, 413, 422]

export const framesIn = (part: Collected): number =>
  [...part.values()].reduce((sum, { length }) => sum + length, 0)

/** Two parts in the same order, or the one frame that is left. */
function halves(part: Collected): Collected[] {
  const first: Collected = new Map()
  const second: Collected = new Map()
  let room = Math.ceil(framesIn(part) / 2)
  for (const [type, sent] of part) {
    if (room > 0) first.set(type, sent.slice(0, room))
    if (sent.length > room) second.set(type, sent.slice(room))
    room = Math.max(0, room - sent.length)
  }
  return second.size > 0 ? [first, second] : [first]
}

async function post(engine: Engine, part: Collected, token: string): Promise<Outcome> {
  const { config } = engine
  const checkAccount = watchAccount(config)
  const body = {
    syncToken: token,
    deviceId: config.deviceId,
    conflictStrategy: config.strategy,
    changes: Object.fromEntries(
      [...part].map(([type, sent]) => [type, sent.map(({ frame }) => frame)]),
    ),
  }
  for (const type of ['member', 'dish'] as const)
    for (const { row } of part.get(type) ?? [])
      if (row) engine.agreed.rememberSent(TYPE_TO_TABLE_PUSH[type], row.id!, row)
  if ([...part.keys()].some((type) => isTypeOf(TYPE_TO_TABLE_PULL, type)))
    config.set('unseenPush', engine.agreed.describePush())
  const path = `/api/sync/push?${storeQuery(config)}`
  let isRepeated = false
  const onRetry = () => void (isRepeated = true)
  try {
    const { code, message, data } = await postWithRetry(
      engine,
      path,
      body,
      '数据推送',
      token,
      onRetry,
    )
    checkAccount()
    if (code !== 200) return refusedAsAWhole(textOf(message) || '推送失败')
    if (!isRecord(data)) return refusedAsAWhole('云端应答缺少推送结果')
    if (textOf(data.syncToken)) config.set('syncToken', textOf(data.syncToken))
    return { ...readOutcome(data), isRepeated }
  } catch (error) {
    if (!(error instanceof HttpError && REFUSING_STATUS.includes(error.status))) throw error
    return refusedAsAWhole(error.message)
  }
}

/**
 * Sends everything in one request. A row that is refused without being named puts all that went
 * with it in doubt. When that happens again and again, it is closed in on by halves, so that the
 * rest gets through.
 */
export async function deliver(engine: Engine, collected: Collected, signedIn: string) {
  const { config, journal } = engine
  const isBehind = config.unseenPush !== ''

  const isSearching = engine.unexplainedPushes >= 2
  const parts = isSearching ? halves(collected) : [collected]
  const settled: Outcome[] = []
  let inVain = 0
  for (let part = parts.shift(); part; part = parts.shift()) {
    const outcome = await post(engine, part, config.syncToken || signedIn)
    inVain = outcome.inDoubt ? inVain + 1 : 0
    if (isSearching && outcome.inDoubt && framesIn(part) > 1 && inVain <= MOST_IN_VAIN) {
      parts.unshift(...halves(part))
      continue
    }
    const { failCount, conflicts, inDoubt } = outcome
    if (failCount > 0)
      journal.recordFailure('push', '-', failCount, '服务端处理失败', { needsNobody: !inDoubt })
    handleConflicts(engine, conflicts)
    await settle(engine, part, outcome, isBehind)
    settled.push(outcome)
  }

  if (settled.some(({ inDoubt }) => inDoubt)) engine.unexplainedPushes++
  else if ([...engine.refused.values()].every(({ length }) => length === 0))
    engine.unexplainedPushes = 0
  if (settled.every(({ refusal }) => refusal)) throw new Error(settled[0].refusal)
  for (const { refusal } of settled) if (refusal) journal.recordFailure('push', '-', 1, refusal)
  const sumOf = (count: 'successCount' | 'failCount') =>
    settled.reduce((sum, outcome) => sum + outcome[count], 0)
  return {
    /** Whether every due row of this type has got up there. */
    isThrough: (type: PushedType) =>
      (collected.get(type)?.length ?? 0) < MOST_ROWS &&
      settled.every(
        ({ inDoubt, conflicts }) =>
          !inDoubt && conflicts.every(({ dataType }) => dataType !== type),
      ),
    successCount: sumOf('successCount'),
    failCount: sumOf('failCount'),
    conflicts:
      settled.length > 1 ? settled.flatMap(({ conflicts }) => conflicts) : settled[0].received,
  }
}
