import { setImmediate } from 'node:timers/promises'
import type { Id } from '@/common/id'
import { readRecord } from '@/common/json'
import type { Connection } from '@/host/db/connection'
import { AMONG, DIRTY, PARKED, SYNCED } from '@/host/db/syncMarks'
import { differs, FUNDS_FIELDS, TELLING } from '@/host/services/sync/agreedFields'
import {
  isTypeOf,
  TYPE_TO_TABLE_PULL,
  TYPE_TO_TABLE_PUSH,
  type PushedType,
} from '@/host/services/sync/dataTypes'
import type { Engine } from '@/host/services/sync/engine'
import { camelToSnake, convertKeys } from '@/host/services/sync/fields'
import { log, orLog } from '@/host/services/sync/log'
import { noteLostChange } from '@/host/services/sync/lostChanges'
import { whenPresent } from '@/host/services/sync/pull/rows'
import {
  causeOf,
  CONFLICT,
  hasId,
  idsOf,
  isOwnershipRefusal,
  isRefusal,
  type Conflict,
  type Outcome,
} from './conflicts'
import type { Collected, Outgoing } from './frames'
import { pushRules, tablesOf, type Lines } from './rules'
import { reconcileTombstones, TOMBSTONE_TYPES } from './tombstones'

/** Returns to dirty what still carries the mark of a push. */
export function restorePushing(db: Connection, type: PushedType): void {
  for (const table of tablesOf(type)) {
    orLog(`恢复推送中状态失败 ${table}:`, () =>
      db.prepare(`UPDATE ${table} SET ${DIRTY} WHERE local_modified = 2`).run(),
    )
  }
}

/** Only what still carries the mark: a row that was edited meanwhile has to go again. */
function unmark(
  db: Connection,
  state: string,
  { table, key, headKey }: Pick<Lines, 'table' | 'key' | 'headKey'>,
  heads: Outgoing[],
): void {
  orLog(`标记同步状态失败 ${table}:`, () =>
    db
      .prepare(`UPDATE ${table} SET ${state} WHERE local_modified = 2 AND ${key} ${AMONG}`)
      .run(JSON.stringify(heads.map(({ row }) => row?.[headKey]))),
  )
}

function park({ db, journal }: Engine, type: PushedType, refusals: Conflict[], rows: Outgoing[]) {
  const table = TYPE_TO_TABLE_PUSH[type]
  const reason = '归属类拒绝（全局/他店数据），已标记冲突不再重推，人工修改后自动重推'
  orLog(`标记归属类拒绝失败 ${table}:`, () => {
    db.prepare(`UPDATE ${table} SET ${PARKED} WHERE local_modified IS NOT -2 AND id ${AMONG}`).run(
      JSON.stringify(rows.map(({ row }) => row?.id)),
    )
    journal.recordFailure('push', type, refusals.length, reason)
  })
}

function namedBy(conflicts: Conflict[], sent: Outgoing[]): Outgoing[] {
  const ids = new Set(idsOf(conflicts))
  return sent.filter(({ frame, row }) => ids.has(String(frame.id)) || ids.has(String(row?.id)))
}

const isOutdated = (conflict: Conflict) => !isRefusal(conflict) && hasId(conflict)

const heldFields = (conflict: Conflict, columns: string[]) =>
  whenPresent(convertKeys(readRecord(conflict.serverData), camelToSnake), columns)

function isFromElsewhere(
  { db, agreed }: Engine,
  type: PushedType,
  conflict: Conflict,
  sent: Outgoing[],
  { isRepeated }: Doubt,
): boolean {
  const table = TYPE_TO_TABLE_PUSH[type]
  const telling = TELLING[table]
  if (!telling) return false
  const held = heldFields(conflict, telling)
  return namedBy([conflict], sent).some(({ row }) => {
    const own = row && db.prepare(`SELECT * FROM ${table} WHERE id = ?`).get(row.id)
    if (!own) return false
    if (!isRepeated) agreed.takeBack(table, own.id as Id)
    return agreed.isChangedElsewhere(table, own.id as Id, held)
  })
}

/**
 * While no pull has followed the last push, the newer row up there may be the very one that this
 * till sent. It decides nothing then: the till's goes again, as the next version.
 */
function takeVersion(db: Connection, table: string, conflict: Conflict, sent: Outgoing[]): void {
  const version = Number(readRecord(conflict.serverData).version)
  if (!version) return
  for (const { row } of namedBy([conflict], sent))
    db.prepare(`UPDATE ${table} SET version = ? WHERE id = ?`).run(version, row?.id ?? null)
}

/** How sure it is that a newer row up there is another till's. */
type Doubt = Pick<Outcome, 'inDoubt' | 'isRepeated'> & { isBehind: boolean }

/** Notes the members of whom this conflict costs one of two changes. */
function noteLostMembers(
  { db, agreed, journal }: Engine,
  conflict: Conflict,
  sent: Outgoing[],
  isForeign: boolean,
): void {
  const held = heldFields(conflict, FUNDS_FIELDS)
  for (const { row } of namedBy([conflict], sent)) {
    const id = row!.id as Id
    const own = db.prepare('SELECT * FROM members WHERE id = ?').get(id)
    if (!own) continue
    const isOverruled = own.local_modified === 0
    if (isForeign || (isOverruled && differs(own, held))) {
      const [kept, lost] = isOverruled ? [held, own] : [own, held]
      noteLostChange(db, id, kept, lost)
      journal.markNeedsNobody('member', CONFLICT, causeOf(conflict))
    }
    // The next pull brings it again.
    agreed.rememberSent('members', id, held)
  }
}

function settleRows(
  engine: Engine,
  type: PushedType,
  sent: Outgoing[],
  conflicts: Conflict[],
  doubt: Doubt,
): void {
  const { db, agreed, journal } = engine
  const { inDoubt, isBehind } = doubt
  const newer = conflicts.filter(isOutdated)
  const foreign = newer.filter((each) => isFromElsewhere(engine, type, each, sent, doubt))
  const table = TYPE_TO_TABLE_PUSH[type]
  const refusals = conflicts.filter((each) => isRefusal(each) && hasId(each))
  const echoes = newer.filter((each) => !foreign.includes(each))
  // A dish keeps its stock: the next pull adds what is new up there, and only then it gets through.
  const again = type === 'dish' ? newer : echoes
  const outdated = isBehind && isTypeOf(TYPE_TO_TABLE_PULL, type) ? again : []
  const refused = namedBy([...refusals, ...outdated], sent)
  const named = namedBy(conflicts, sent)
  const delivered = (inDoubt ? named : sent).filter((each) => !refused.includes(each))
  const kept = sent.filter((each) => !delivered.includes(each))
  const waiting = kept.flatMap(({ row }) => row?.id ?? [])
  engine.refused.set(type, [...(engine.refused.get(type) ?? []), ...waiting])
  const { lines } = pushRules[type]
  const heads = { table, key: 'id', headKey: 'id' }
  const forGood = refusals.filter(isOwnershipRefusal)
  orLog(`恢复被拒数据失败 ${table}:`, () =>
    db.transaction(() => {
      unmark(db, SYNCED, heads, delivered)
      // A refused head takes all its lines along when it goes again.
      if (lines) unmark(db, SYNCED, lines, [...delivered, ...refused])
      for (const conflict of outdated)
        if (echoes.includes(conflict)) takeVersion(db, table, conflict, sent)
      if (forGood.length > 0) park(engine, type, forGood, namedBy(forGood, sent))
      unmark(db, DIRTY, heads, kept)
      if (lines) unmark(db, DIRTY, lines, kept)
    }),
  )
  if (type === 'member')
    for (const conflict of newer)
      orLog('记录会员冲突失败:', () =>
        noteLostMembers(engine, conflict, sent, foreign.includes(conflict)),
      )
  if (type !== 'dish' && type !== 'member') return
  // They go again by themselves.
  for (const conflict of outdated) journal.markNeedsNobody(type, CONFLICT, causeOf(conflict))
  for (const { row } of delivered.filter((each) => !named.includes(each))) {
    if (!row) continue
    agreed.remember(table, row.id!, row)
    // Until a pull has brought it, a till that is started again has to know it.
    agreed.rememberSent(table, row.id!, row)
  }
}

/** Settles the marks of these frames by head office's reply. Other requests come in between. */
export async function settle(
  engine: Engine,
  collected: Collected,
  { conflicts, failCount, inDoubt, isRepeated, refusal }: Outcome,
  isBehind: boolean,
): Promise<void> {
  const conflictsOf = (type: PushedType) => conflicts.filter(({ dataType }) => dataType === type)
  if (inDoubt && !refusal) {
    const types = [...collected]
      .filter(([type, sent]) => namedBy(conflictsOf(type), sent).length < sent.length)
      .map(([type]) => type)
    log.warn(
      `${failCount} 条失败仅 ${conflicts.length} 条有明细，类型 ${types.join(',')} 未被 conflicts 覆盖，保守恢复待推送`,
    )
  }
  for (const [type, sent] of collected) {
    settleRows(engine, type, sent, conflictsOf(type), { inDoubt, isRepeated, isBehind })
    if (TOMBSTONE_TYPES.includes(type))
      reconcileTombstones(engine, type, sent, conflictsOf(type), inDoubt)
    await setImmediate()
  }
}
