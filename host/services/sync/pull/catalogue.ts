import { sameId, type Id } from '@/common/id'
import { readList } from '@/common/json'
import { isOtherTillsCombo } from '@/common/otherTillsCombo'
import type { Row } from '@/host/db/connection'
import { PASS_THROUGH, SYNCED } from '@/host/db/syncMarks'
import { same } from '@/host/services/sync/agreedFields'
import { categoryMeant } from '@/host/services/sync/categories'
import { picturesToShow } from '@/host/services/sync/images/pictures'
import { log } from '@/host/services/sync/log'
import { insertRow, localIdOf, stored } from '@/host/services/sync/writes'
import { applier } from './applier'
import { dropNote, lacksDish, MEANT, renewNote } from './parked'
import {
  fieldsOf,
  findBound,
  findRow,
  HAS_LONG_ID,
  hasNews,
  isClean,
  isFromHere,
  mapping,
  MissingParent,
  syncedMark,
  updateRow,
  whenPresent,
  type Change,
  type LocalRow,
  type Target,
} from './rows'

/* Menu and marketing rules. A row that comes from head office has its cloud id as its local id. */

const LOCAL_AUTHORITY_FIELDS = ['stock', 'stock_enabled']

const without = (fields: Row, columns: string[]): Row =>
  Object.fromEntries(Object.entries(fields).filter(([column]) => !columns.includes(column)))

/** A row that was made here and never bound is not found, even if its id equals the cloud's. */
export const findKnown = (target: Target, change: Change) =>
  findBound(target, change) ??
  findRow(target, `id = ? AND server_id IS NOT NULL AND ${HAS_LONG_ID}`, change.cloudId)

/** Of a row that never goes up only its place, and a switch that was set off here, are the store's. */
function writeChanged(target: Target, change: Change, row: LocalRow, fields: Row): void {
  const { db, table } = target
  const isOff = (column: string) =>
    db.prepare(`SELECT 1 FROM ${table} WHERE id = ? AND ${column} = 0`).get(row.id)
  const switches = ['status', 'enabled'].filter((column) => column in fields)
  const setOff = switches.filter(isOff)
  const isMoved = 'sort' in fields && hasNews(target, row, { sort: fields.sort })
  // Once nothing of it is the store's, an "off" that comes down is not taken for one set here.
  const isSame = switches.length > 0 && setOff.length === 0 && !isMoved
  updateRow(target, row, {
    ...without(fields, ['sort', ...setOff]),
    ...(isSame ? syncedMark(change) : mapping(change)),
  })
}

/** Answers the row's local id. */
function write(target: Target, change: Change, row: LocalRow | undefined): Id {
  const { data, cloudId } = change
  const fields = whenPresent(data, target.columns)
  // A till counts its own rows in small numbers too.
  const isTaken = () => target.db.prepare(`SELECT 1 FROM ${target.table} WHERE id = ?`).get(cloudId)
  if (!row)
    return insertRow(target, {
      ...(!isTaken() && { id: cloudId }),
      ...fieldsOf(target, data, target.columns),
      ...syncedMark(change),
    })
  if (isClean(row)) updateRow(target, row, { ...fields, ...syncedMark(change) })
  else writeChanged(target, change, row, fields)
  return row.id
}

export function writeKnown(target: Target, change: Change): void {
  write(target, change, findKnown(target, change))
}

export const generic = applier(writeKnown)

/** Head office may not have counted yet what members have exchanged here. */
export const exchangeItems = applier((target, change) => {
  const { db, table } = target
  const { data } = change
  const row = findKnown(target, change)
  const limited = `SELECT exchanged_count FROM ${table} WHERE id = ? AND stock <> -1`
  const own = row && db.prepare(limited).get(row.id)
  if (!own || data.stock == null || Number(data.stock) === -1)
    return void write(target, change, row)
  const counted = Number(data.exchanged_count ?? 0)
  const exchanged_count = Math.max(counted, Number(own.exchanged_count))
  const stock = Math.max(0, Number(data.stock) + counted - exchanged_count)
  write(target, { ...change, data: { ...data, stock, exchanged_count } }, row)
})

/**
 * Units and tags: their names are unique, and every new store has seeded "份" for itself. Dishes
 * know them by their names.
 */
export const uniquelyNamed = applier((target, change) => {
  const { db, table } = target
  const known = findKnown(target, change)
  const namesake = findRow(target, 'name = ? AND id IS NOT ?', change.data.name, known?.id)
  if (!known && namesake?.server_id === null) return void write(target, change, namesake)
  if (namesake?.server_id === null) {
    db.prepare(`DELETE FROM ${table} WHERE id = ?`).run(namesake.id)
  } else if (namesake) {
    // Its own new name is on the way: the two have changed theirs.
    const sql = `UPDATE ${table} SET name = name || ' ' || server_id, ${PASS_THROUGH} WHERE id = ?`
    db.prepare(sql).run(namesake.id)
  }
  write(target, change, known)
})

/** The change with a reference turned into a local id: a dish made here has kept its own. */
function withParent(target: Target, change: Change, column: string, table: string): Change {
  const { db } = target
  const sent = stored(change.data[column])
  if (sent === null) return change
  const find = () =>
    localIdOf(db, table, sent) ??
    db.prepare(`SELECT id FROM ${table} WHERE id = ? AND ${HAS_LONG_ID}`).get(sent)?.id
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
  const localId = isFromHere(target, data) ? stored(data[localIdField]) : null
  const own = findRow(target, 'id = ? AND server_id IS NULL', localId)
  if (own) return own
  // The tombstone stays until head office has been told, and the overlap brings the frame again.
  const waiting = "data_type = ? AND sync_status IN ('pending', 'pushing')"
  target.db
    .prepare(
      `UPDATE sync_tombstones SET server_id = ?
       WHERE ${waiting} AND server_id IS NULL AND local_id = ?`,
    )
    .run(cloudId, dataType, localId)
  const tombstone = target.db
    .prepare(`SELECT 1 FROM sync_tombstones WHERE ${waiting} AND server_id = ?`)
    .get(dataType, cloudId)
  return tombstone && 'deleted'
}

function withKnownCategory({ db, run, table }: Target, change: Change): Change {
  const sent = stored(change.data.category_id)
  if (sent === null) return change
  const category_id = categoryMeant(db, sent) ?? null
  if (category_id === null) {
    log.debug(`${table} 的分类不在本机，保留原分类 id=${change.cloudId} category_id=${sent}`)
    run.orphans.push(() => categoryMeant(db, sent) !== undefined)
  }
  return { ...change, data: { ...change.data, category_id } }
}

function withPictures({ db, run, table }: Target, change: Change, row: LocalRow | undefined) {
  const { image, detail_images } = change.data
  const held = row && db.prepare(`SELECT * FROM ${table} WHERE id = ?`).get(row.id)
  const show = (sent: unknown[], shown: unknown[]) =>
    picturesToShow(db, run.engine.config.origin, sent, shown)
  const details = readList(detail_images)
  return {
    ...change,
    data: {
      ...change.data,
      ...(image != null && { image: show([image], [held?.image])[0] }),
      ...(details.length > 0 && { detail_images: show(details, readList(held?.detail_images)) }),
    },
  }
}

/** A dirty dish, as every sale makes one, still takes head office's new name and price. */
export const dishes = applier((target, sent) => {
  const { agreed } = target.run.engine
  const row = findSellable(target, sent, 'dish', 'local_dish_id')
  if (row === 'deleted') return
  dropNote(target.db, 'dish', sent.cloudId)
  const change = withPictures(target, withKnownCategory(target, sent), row)
  const asSent = whenPresent(sent.data, target.columns)
  let id = row?.id
  if (row && !isClean(row)) {
    const { status } = target.db.prepare('SELECT status FROM dishes WHERE id = ?').get(row.id)!
    // Of a dish unknown since the start only an "off" can be taken for the store's.
    const isStatusOwn = !same(agreed.lastOf(target.table, row.id)?.status ?? 1, status)
    const fields = without(whenPresent(change.data, target.columns), [
      ...LOCAL_AUTHORITY_FIELDS,
      ...(isStatusOwn ? ['status'] : []),
    ])
    const news = agreed.newsIn(target.table, row.id, fields, asSent)
    updateRow(target, row, { ...news, ...mapping(change) })
  } else id = write(target, change, row)
  agreed.remember(target.table, id!, asSent)
}, '菜品')

function writeCombo(target: Target, change: Change, row: LocalRow | undefined): void {
  const isOthers = () =>
    findRow(target, `id = ? AND ${isOtherTillsCombo('combo_packages')}`, row!.id)
  if (!row || isClean(row) || isOthers())
    write(target, withPictures(target, withKnownCategory(target, change), row), row)
  // Bound without its store it would pass for head office's, and its edits would never go up.
  else updateRow(target, row, { ...whenPresent(change.data, ['store_id']), ...mapping(change) })
}

/** One that has lost a dish stays off sale until head office has put another in. */
export const combos = applier((target, change) => {
  const { db } = target
  const { cloudId, data } = change
  const row = findSellable(target, change, 'combo_package', 'local_combo_id')
  if (row === 'deleted') return
  if (!lacksDish(db, cloudId)) return writeCombo(target, change, row)
  writeCombo(target, { ...change, data: { ...data, status: 0 } }, row)
  // One of this till's own comes back with the "off" that it got here.
  const isPaused = stored(data.status) === 0 && sameId(row?.id, row?.server_id)
  if (isPaused) dropNote(db, 'combo_package', cloudId)
  else renewNote(db, 'combo_package', cloudId)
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
  const ofDish = withParent(target, ofCombo, 'dish_id', 'dishes')
  const known = findKnown(target, change)
  write(target, ofDish, known)
  const combo = String(change.data.combo_id)
  if (known || !lacksDish(db, combo)) return
  db.prepare(`UPDATE combo_packages SET status = 1, ${SYNCED} WHERE ${MEANT}`).run(combo, combo)
  dropNote(db, 'combo_package', combo)
})
