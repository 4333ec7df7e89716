import { isRecord, readRecord } from '@/common/json'
import type { Connection } from '@/host/db/connection'
import { DIRTY } from '@/host/db/syncMarks'
import { isTypeOf, TYPE_TO_TABLE_CONFLICT } from '@/host/services/sync/dataTypes'
import type { Engine } from '@/host/services/sync/engine'
import { textOf, type Fields } from '@/host/services/sync/fields'
import { log, orLog } from '@/host/services/sync/log'

/** A frame that head office did not take as it was sent. */
export type Conflict = Fields

/** What head office says of the frames of one request. */
export interface Outcome {
  successCount: number
  failCount: number
  /** The conflicts in the reply's own form. */
  received?: unknown
  conflicts: Conflict[]
  /** More have failed than the conflicts name, so any of the others may be among them. */
  inDoubt: boolean
  /** It was sent more than once, so a newer row up there may be what was sent first. */
  isRepeated?: boolean
  /** Why nothing at all was looked at. */
  refusal?: string
}

const OWNERSHIP_REJECT = /无权(通过同步修改全局|同步其他门店)/

/** Head office has no version of its own to offer. */
export const isRefusal = ({ serverData }: Conflict): boolean => serverData == null

/** The row is not this store's to change, however often it is sent. */
export const isOwnershipRefusal = ({ reason }: Conflict): boolean =>
  OWNERSHIP_REJECT.test(textOf(reason))

export const hasId = ({ id }: Conflict): boolean => typeof id === 'number' || textOf(id) !== ''

export const idsOf = (conflicts: Conflict[]): string[] =>
  conflicts.filter(hasId).map(({ id }) => String(id))

/** They come as one list, or as a list for each data type. */
function flattenConflicts(conflicts: unknown): Conflict[] {
  if (Array.isArray(conflicts)) return conflicts.filter(isRecord)
  return Object.entries(isRecord(conflicts) ? conflicts : {}).flatMap(([dataType, list]) =>
    Array.isArray(list) ? list.filter(isRecord).map((entry) => ({ ...entry, dataType })) : [],
  )
}

export function readOutcome({ successCount, failCount, conflicts: received }: Fields): Outcome {
  const conflicts = flattenConflicts(received)
  const traceable = conflicts.filter((each) => !isRefusal(each) || (each.dataType && hasId(each)))
  return {
    successCount: Number(successCount) || 0,
    failCount: Number(failCount) || 0,
    received,
    conflicts,
    inDoubt: Number(failCount) > traceable.length,
  }
}

export const refusedAsAWhole = (refusal: string): Outcome => ({
  successCount: 0,
  failCount: 0,
  conflicts: [],
  inDoubt: true,
  refusal,
})

function timeOf(data: unknown): unknown {
  const { updatedAt, updated_at } = readRecord(data)
  return updatedAt ?? updated_at
}

const instantOf = (time: unknown) => (typeof time === 'number' ? time : Date.parse(textOf(time)))

function isClientNewer(db: Connection, table: string, conflict: Conflict): boolean {
  const local = db.prepare(`SELECT updated_at FROM ${table} WHERE id = ?`).get(String(conflict.id))
  const client = timeOf(conflict.clientData) ?? local?.updated_at
  return instantOf(client) >= instantOf(timeOf(conflict.serverData))
}

/** Whether the store's row goes up again. */
const strategies: Record<string, typeof isClientNewer> = {
  SERVER_WINS: () => false,
  CLIENT_WINS: () => true,
  TIMESTAMP_WINS: isClientNewer,
}

function resolve(db: Connection, conflict: Conflict, strategy: string): boolean | undefined {
  const type = conflict.dataType || conflict.type
  if (!isTypeOf(TYPE_TO_TABLE_CONFLICT, type) || !conflict.id) return false
  if (!Object.hasOwn(strategies, strategy)) return false
  const table = TYPE_TO_TABLE_CONFLICT[type]
  return orLog(`解决冲突失败 ${table}#${conflict.id}:`, () => {
    if (strategies[strategy](db, table, conflict))
      db.prepare(`UPDATE ${table} SET ${DIRTY} WHERE id = ?`).run(String(conflict.id))
    return true
  })
}

export const CONFLICT = '数据冲突'

export const causeOf = ({ reason }: Conflict) => textOf(reason) || undefined

export function handleConflicts({ db, config, journal }: Engine, conflicts: Conflict[]): void {
  if (conflicts.length === 0) return
  log.debug(`检测到 ${conflicts.length} 条冲突`)
  for (const conflict of conflicts)
    journal.recordFailure('push', textOf(conflict.dataType), 1, CONFLICT, {
      cause: causeOf(conflict),
    })
  const { strategy } = config
  if (strategy === 'MANUAL') return journal.sendToRenderer('sync:conflicts', conflicts)
  const resolved = db.transaction(() => conflicts.filter((each) => resolve(db, each, strategy)))
  const counts = { count: conflicts.length, resolvedCount: resolved.length }
  journal.sendToRenderer('sync:conflictsResolved', { strategy, ...counts })
}
