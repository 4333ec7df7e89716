import { isOtherTillsCombo } from '@/common/otherTillsCombo'
import type { Row } from '@/host/db/connection'
import { log } from '@/host/services/sync/log'
import { insertRow, localIdOf, stored } from '@/host/services/sync/writes'
import { applier } from './applier'
import {
  fieldsOf,
  findBound,
  findRow,
  isClean,
  mapping,
  MissingParent,
  syncedMark,
  updateRow,
  updateUnlessDirty,
  whenPresent,
  type Change,
  type LocalRow,
  type Target,
} from './rows'

/* Menu and marketing rules. A row that comes from head office has its cloud id as its local id. */

const LOCAL_AUTHORITY_FIELDS = ['stock', 'stock_enabled', 'status']

/** A row that was made here and never bound is not found, even if its id equals the cloud's. */
const findKnown = (target: Target, change: Change) =>
  findBound(target, change) ?? findRow(target, 'id = ? AND server_id IS NOT NULL', change.cloudId)

function write(target: Target, change: Change, row: LocalRow | undefined): void {
  const { data, cloudId } = change
  if (row) updateUnlessDirty(target, row, change, whenPresent(data, target.columns))
  else insertRow(target, { id: cloudId, ...fieldsOf(data, target.columns), ...syncedMark(change) })
}

const writeKnown = (target: Target, change: Change) =>
  write(target, change, findKnown(target, change))

export const generic = applier(writeKnown)

/** Units and tags: their names are unique, and every new store has seeded "份" for itself. */
export const uniquelyNamed = applier((target, change) => {
  const namesake = () => findRow(target, 'name = ? AND server_id IS NULL', change.data.name)
  write(target, change, findKnown(target, change) ?? namesake())
})

/** The change with a reference turned into a local id: a dish made here has kept its own. */
function withParent(target: Target, change: Change, column: string, table: string): Change {
  const { db } = target
  const sent = stored(change.data[column])
  if (sent === null) return change
  const find = () =>
    localIdOf(db, table, sent) ?? db.prepare(`SELECT id FROM ${table} WHERE id = ?`).get(sent)?.id
  const id = find()
  if (id == null) {
    throw new MissingParent(`上级记录尚未下行（云端 ${column}=${sent}）`, () => find() != null)
  }
  return { ...change, data: { ...change.data, [column]: id } }
}

const childOf = (column: string, table: string) =>
  applier((target, change) => writeKnown(target, withParent(target, change, column, table)))

export const specGroups = childOf('dish_id', 'dishes')
export const specItems = childOf('group_id', 'dish_spec_groups')

const isOfThisStore = ({ run }: Target, { data }: Change) =>
  String(data.store_id ?? '') === run.engine.config.storeId

/** The local row of a dish or combo; "deleted" for one of the store's that this till has deleted. */
function findSellable(target: Target, change: Change, dataType: string, localIdField: string) {
  const { data, cloudId } = change
  const known = findKnown(target, change)
  if (known || !isOfThisStore(target, change)) return known
  const isEcho = Number(data.device_no ?? 0) === (target.run.engine.config.deviceNo ?? 0)
  const localId = isEcho ? stored(data[localIdField]) : null
  const own = findRow(target, 'id = ? AND server_id IS NULL', localId)
  if (own) return own
  // The tombstone stays: it may have yet to go up, and the overlap brings the frame again.
  const tombstone = target.db
    .prepare(
      `SELECT 1 FROM sync_tombstones
       WHERE data_type = ? AND sync_status IN ('pending', 'pushing')
         AND (server_id = ? OR (server_id IS NULL AND local_id = ?))`,
    )
    .get(dataType, cloudId, localId)
  return tombstone && 'deleted'
}

/** Categories never go up, so one that another till has made does not arrive. */
function withKnownCategory({ db, run, table }: Target, change: Change): Change {
  const sent = stored(change.data.category_id)
  const isHere = () => !!db.prepare('SELECT 1 FROM dish_categories WHERE id = ?').get(sent)
  if (sent === null || isHere()) return change
  log.warn(`${table} 的分类不在本机，按未分类落库 id=${change.cloudId} category_id=${sent}`)
  run.orphans.push(isHere)
  return { ...change, data: { ...change.data, category_id: null } }
}

const withoutStock = (fields: Row): Row =>
  Object.fromEntries(
    Object.entries(fields).filter(([column]) => !LOCAL_AUTHORITY_FIELDS.includes(column)),
  )

/** A dirty dish, as every sale makes one, still takes head office's new name and price. */
export const dishes = applier((target, sent) => {
  const { agreed } = target.run.engine
  const row = findSellable(target, sent, 'dish', 'local_dish_id')
  if (row === 'deleted') return
  const change = withKnownCategory(target, sent)
  const fields = whenPresent(change.data, target.columns)
  if (row && !isClean(row)) {
    const news = agreed.newsIn(target.table, row.id, withoutStock(fields))
    updateRow(target, row, { ...news, ...mapping(change) })
  } else write(target, change, row)
  agreed.remember(target.table, row?.id ?? change.cloudId, fields)
}, '菜品')

export const combos = applier((target, change) => {
  const row = findSellable(target, change, 'combo_package', 'local_combo_id')
  if (row === 'deleted') return
  if (!row || isClean(row)) return write(target, withKnownCategory(target, change), row)
  // Switching off another's combo never goes up, so that row stays dirty and still takes the rest.
  if (findRow(target, `id = ? AND ${isOtherTillsCombo('combo_packages')}`, row.id)) {
    const fields = whenPresent(withKnownCategory(target, change).data, target.columns)
    return updateRow(target, row, { ...withoutStock(fields), ...mapping(change) })
  }
  // Bound without its store it would pass for head office's, and its edits would never go up.
  updateRow(target, row, { ...whenPresent(change.data, ['store_id']), ...mapping(change) })
})

export const comboItems = applier((target, change) => {
  const { db, run } = target
  // A combo of this till has kept its local id and its own items, which these would double.
  const isOfAnotherTill = () =>
    db
      .prepare('SELECT 1 FROM combo_packages WHERE id = ? AND server_id = id')
      .get(stored(change.data.combo_id)) !== undefined
  if (isOfThisStore(target, change) && !isOfAnotherTill())
    return void run.orphans.push(isOfAnotherTill)
  const ofCombo = withParent(target, change, 'combo_id', 'combo_packages')
  writeKnown(target, withParent(target, ofCombo, 'dish_id', 'dishes'))
})
