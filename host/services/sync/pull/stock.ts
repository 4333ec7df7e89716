import type { Id } from '@/common/id'
import { readRecord } from '@/common/json'
import type { Connection } from '@/host/db/connection'
import { AMONG, isDue } from '@/host/db/syncMarks'
import { log } from '@/host/services/sync/log'
import { insertRow, localIdOf, now, stored } from '@/host/services/sync/writes'
import { tillRowApplier } from './applier'
import {
  always,
  bindEcho,
  CLEAN,
  findBound,
  findEcho,
  findRow,
  isClean,
  mapping,
  MissingParent,
  syncedMark,
  updateRow,
  updateUnlessDirty,
  whenPresent,
} from './rows'

/* The other tills' stock records. None of them changes a stock: that comes with the dish. */

export const stockAdjustments = tillRowApplier((target, change) => {
  const { db } = target
  const { data, cloudId } = change
  const fields = {
    ...whenPresent(data, ['adjust_type', 'operator_name']),
    ...always(data, {
      before_stock: 0,
      adjust_amount: 0,
      after_stock: 0,
      reason: null,
      updated_at: now(),
    }),
  }
  const row = findBound(target, change)
  if (row) return updateUnlessDirty(target, row, change, fields)
  const own = findEcho(target, change, 'local_adjustment_id')
  if (own) return bindEcho(target, own, change)
  if (data.dish_id == null) {
    return log.warn(`库存留痕下行为门店自建菜（云端 dish_id NULL），跳过: ${data.dish_name}`)
  }

  const findDish = () => localIdOf(db, 'dishes', data.dish_id)
  const dish_id = findDish()
  if (dish_id === null) {
    const reason = `留痕 ${cloudId} 的菜品尚未下行（云端 dish_id=${data.dish_id}），跳过待下轮`
    throw new MissingParent(reason, () => findDish() !== null)
  }
  insertRow(target, {
    dish_id,
    operator_id: localIdOf(db, 'employees', data.operator_id),
    ...always(data, { dish_name: '', adjust_type: 'set', created_at: now() }),
    ...fields,
    ...syncedMark(change),
  })
}, '库存留痕')

function replaceLines(db: Connection, check_id: Id, items: unknown): void {
  if (!Array.isArray(items)) return
  const lines = items.map(readRecord).flatMap((line) => {
    const dish_id = localIdOf(db, 'dishes', line.dish_id)
    if (dish_id !== null) return { dish_id, line }
    log.warn(`盘点明细菜品未下行，跳过该行: checkId=${check_id}, dish=${line.dish_name}`)
    return []
  })
  const remove = 'DELETE FROM stock_check_items WHERE check_id = ?'
  if (lines.length === items.length) db.prepare(remove).run(check_id)
  else {
    // The line that found no dish may be one of this till, of a dish that head office didn't know.
    const named = JSON.stringify(lines.map(({ dish_id }) => dish_id))
    db.prepare(`${remove} AND dish_id ${AMONG}`).run(check_id, named)
  }
  for (const { dish_id, line } of lines) {
    const fields = always(line, {
      dish_name: '',
      system_stock: 0,
      actual_stock: null,
      diff_amount: 0,
      status: 'pending',
      remark: null,
      checked_at: null,
    })
    const updated_at = stored(line.checked_at) ?? now()
    insertRow(
      { db, table: 'stock_check_items' },
      { check_id, dish_id, ...fields, updated_at, ...CLEAN },
    )
  }
}

const hasDueLine = (db: Connection, checkId: Id) =>
  db.prepare(`SELECT 1 FROM stock_check_items l WHERE check_id = ? AND ${isDue('l')}`).get(checkId)

export const stockChecks = tillRowApplier((target, change) => {
  const { db } = target
  const { data, cloudId } = change
  const fields = {
    ...whenPresent(data, ['check_no', 'operator_name']),
    ...always(data, {
      status: 'pending',
      total_items: 0,
      checked_items: 0,
      diff_items: 0,
      diff_amount: 0,
      remark: null,
      completed_at: null,
      updated_at: now(),
    }),
    ...syncedMark(change),
  }
  const findOwn = () =>
    findEcho(target, change, 'local_check_id') ?? findRow(target, 'check_no = ?', data.check_no)
  const bound = findBound(target, change)
  const own = bound ? undefined : findOwn()
  const row = bound ?? (own?.isFromBackup ? own : undefined)
  if (row) {
    const isCountedHere = !target.run.isRestoring && hasDueLine(db, row.id)
    if (!isClean(row) || isCountedHere) return updateRow(target, row, mapping(change))
    updateRow(target, row, fields)
    return replaceLines(db, row.id, data.items)
  }
  if (own) return bindEcho(target, own, change)
  const id = insertRow(target, {
    check_no: `CLOUD-${cloudId}`,
    operator_id: localIdOf(db, 'employees', data.operator_id),
    created_at: stored(data.created_at),
    ...fields,
  })
  replaceLines(db, id, data.items)
}, '盘点单')
