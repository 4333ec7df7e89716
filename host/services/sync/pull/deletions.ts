import { messageOf } from '@/common/error'
import type { Id } from '@/common/id'
import { isOtherTillsCombo } from '@/common/otherTillsCombo'
import type { Connection } from '@/host/db/connection'
import { isDue, PARKED } from '@/host/db/syncMarks'
import {
  PUSH_DEFAULT_TYPES,
  TYPE_TO_TABLE_PULL,
  type PulledType,
} from '@/host/services/sync/dataTypes'
import type { Engine } from '@/host/services/sync/engine'
import { log, orLog } from '@/host/services/sync/log'
import { now } from '@/host/services/sync/writes'
import { rankOf } from './applyChanges'
import { cloudIdOf, knownLists, type Page } from './page'
import {
  dropNote,
  isDismissed,
  isDispensable,
  LACKS_DISH,
  MEANT,
  noteParked,
  readNote,
  renewNote,
  UNSENT,
} from './parked'
import { HAS_LONG_ID } from './rows'
import { inSlices } from './slices'

/** Tables whose rows go up, and would go with the deleted row; each with its reference to it. */
const CASCADES: Partial<Record<PulledType, Record<string, string>>> = {
  member: { member_transactions: 'member_id', member_coupons: 'member_id' },
  coupon: { member_coupons: 'coupon_id' },
  dish: { stock_adjustments: 'dish_id' },
  stock_check: { stock_check_items: 'check_id' },
}

/** That a row `t` has changes that head office is to get. */
function isUnsent(type: PulledType): string {
  if (type === 'combo_package') return `(${isDue('t')} AND NOT ${isOtherTillsCombo('t')})`
  return PUSH_DEFAULT_TYPES.includes(type) ? isDue('t') : 'FALSE'
}

function readState(db: Connection, type: PulledType, id: string) {
  const dependants = Object.entries(CASCADES[type] ?? {}).map(
    ([table, column]) =>
      `EXISTS (SELECT 1 FROM ${table} c WHERE ${column} = t.id AND ${isDue('c')})`,
  )
  return db
    .prepare(
      `SELECT ${[isUnsent(type), ...dependants].join(' OR ')} AS unsent, local_modified = -2 AS parked
       FROM ${TYPE_TO_TABLE_PULL[type]} t WHERE ${MEANT}`,
    )
    .get(id, id)
}

/** Answers the sets that are off sale now: without the dish they must not keep their full price. */
function takeOutOfCombos(db: Connection, dishId: string) {
  // A small id may be that of another dish, which was made here.
  const meant = `SELECT id FROM dishes WHERE id = ? AND (server_id = id OR ${HAS_LONG_ID})`
  const items = `combo_package_items WHERE dish_id = (${meant})`
  // The store hasn't switched off those of others, which are to come back.
  const halted = db
    .prepare(
      `UPDATE combo_packages SET status = 0,
         local_modified = IIF(${isOtherTillsCombo('combo_packages')}, -1, local_modified)
       WHERE status = 1 AND id IN (SELECT combo_id FROM ${items}) RETURNING name, server_id`,
    )
    .all<{ name: string; server_id: Id | null }>(dishId)
  db.prepare(`DELETE FROM ${items}`).run(dishId)
  return halted
}

function deleteRows({ db, journal }: Engine, type: PulledType, id: string): number {
  const table = TYPE_TO_TABLE_PULL[type]
  const state = readState(db, type, id)
  if (!state) return 0
  const park = (reason: string) => {
    journal.recordFailure('pull', type, 1, reason, noteParked(db, type, id, reason))
    const sql = `UPDATE ${table} SET ${PARKED} WHERE ${MEANT} AND local_modified IS NOT -2`
    orLog(`标记冲突失败 ${table} id=${id}:`, () => db.prepare(sql).run(id, id))
    return 0
  }

  if (readNote(db, type, id)?.reason === LACKS_DISH) dropNote(db, type, id)
  // Once parked, a row no longer shows that it has local changes, and the deletion comes again.
  const note = readNote(db, type, id)
  if ((state.unsent || state.parked) && note?.isEdited) return 0
  // He has come again since, and goes up as a new one.
  if (type === 'member' && state.unsent && note) return 0
  if (state.unsent || (state.parked && note?.reason === UNSENT)) {
    log.warn(`云端删除遇本地脏行，保留并标记冲突: ${table} id=${id}`)
    return park(UNSENT)
  }
  try {
    const { halted, changes } = db.transaction(() => ({
      halted: type === 'dish' ? takeOutOfCombos(db, id) : [],
      changes: db.prepare(`DELETE FROM ${table} WHERE ${MEANT}`).run(id, id).changes,
    }))
    dropNote(db, type, id)
    for (const { name, server_id } of halted) {
      if (server_id !== null) {
        dropNote(db, 'combo_package', String(server_id))
        noteParked(db, 'combo_package', String(server_id), LACKS_DISH)
      }
      journal.recordFailure('pull', 'combo_package', 1, LACKS_DISH, { name })
    }
    return changes
  } catch (error) {
    log.warn(`删除单行受阻 ${table} id=${id}:`, messageOf(error))
    const reason = `删除受阻（本机仍有引用），已标记冲突待人工处理: ${messageOf(error)}`
    if (note?.reason !== reason) dropNote(db, type, id)
    return park(reason)
  }
}

/** Whom only his history keeps here signs in no more. The last owner who can is left in force. */
function switchOffDismissed(db: Connection): void {
  const off = db
    .prepare(
      // No mark may be written over itself.
      `UPDATE employees AS e SET status = 0, local_modified = -3, updated_at = ?
       WHERE status = 1 AND ${isDismissed('e')} AND ${isDispensable('e')}
       RETURNING server_id`,
    )
    .all(now())
  db.prepare('UPDATE employees SET local_modified = -2 WHERE local_modified = -3').run()
  // Switched on again, he counts as edited.
  for (const { server_id } of off) renewNote(db, 'employee', String(server_id))
}

/** Deletes what head office has deleted, and answers how many. What cannot go is parked. */
export async function applyServerDeletions(engine: Engine, { deletions }: Page): Promise<number> {
  let deleted = 0
  // Children first, or their parent could not go.
  const lists = knownLists(deletions).sort(([a], [b]) => rankOf(b) - rankOf(a))
  for (const [type, list] of lists) {
    const table = TYPE_TO_TABLE_PULL[type]
    const ids = list.flatMap((id) => cloudIdOf(id) ?? [])
    try {
      await inSlices(engine.db, ids, (id) => (deleted += deleteRows(engine, type, id)))
      log.debug(`删除 ${table} 共 ${ids.length} 条（含脏行保护判定）`)
    } catch (error) {
      log.error(`应用删除失败 ${table}:`, error)
      engine.journal.recordFailure('pull', type, ids.length, messageOf(error))
    }
  }
  orLog('停用已删除员工失败:', () => engine.db.transaction(() => switchOffDismissed(engine.db)))
  return deleted
}
