/*
 * Writes the lists of a pulled page into their local tables, types of parents first. The lists are
 * sorted by rank, each is given the applier of its type or the generic one, and each item is
 * applied in a transaction of its own. Failed rows and orphans are gathered on the run that is
 * passed in, while the journal gets the failures to show and the progress.
 */
import { messageOf } from '@/common/error'
import { isRecord } from '@/common/json'
import type { Connection } from '@/host/db/connection'
import { TYPE_TO_TABLE_PULL, type PulledType } from '@/host/services/sync/dataTypes'
import { camelToSnake, convertKeys } from '@/host/services/sync/fields'
import { log } from '@/host/services/sync/log'
import { stored } from '@/host/services/sync/writes'
import * as catalogue from './catalogue'
import { categories } from './categories'
import { memberCoupons, memberGifts, memberTransactions } from './ledger'
import { memberLevels, members } from './members'
import { cloudIdOf, knownLists, type Page } from './page'
import { MissingParent, type Applier, type PullRun, type Target } from './rows'
import { inSlices } from './slices'
import { employees, shiftRecords } from './staff'
import { stockAdjustments, stockChecks } from './stock'

const appliers: Partial<Record<PulledType, Applier>> = {
  dish: catalogue.dishes,
  category: categories,
  combo_package: catalogue.combos,
  combo_package_item: catalogue.comboItems,
  unit: catalogue.uniquelyNamed,
  dish_tag: catalogue.uniquelyNamed,
  dish_spec_group: catalogue.specGroups,
  dish_spec_item: catalogue.specItems,
  points_exchange_item: catalogue.exchangeItems,
  member: members,
  member_level: memberLevels,
  member_coupon: memberCoupons,
  member_gift: memberGifts,
  member_transaction: memberTransactions,
  employee: employees,
  shift_record: shiftRecords,
  stock_adjustment: stockAdjustments,
  stock_check: stockChecks,
}

/** Parents before their children; every other type ranks 1. */
const APPLY_ORDER: Partial<Record<PulledType, number>> = {
  category: 0,
  combo_package: 2,
  dish_spec_group: 2,
  combo_package_item: 3,
  dish_spec_item: 3,
}

export const rankOf = (type: PulledType): number => APPLY_ORDER[type] ?? 1

const EXCLUDE_ALWAYS = ['id', 'server_id', 'version', 'sync_status', 'local_modified']

/**
 * neverNull holds the columns that are NOT NULL and have a default, for which a null from head
 * office cannot be stored as it is.
 */
function dataColumnsOf(db: Connection, table: string) {
  const columns = db
    .prepare(
      'SELECT name, "notnull" AND dflt_value IS NOT NULL AS isNeverNull FROM pragma_table_info(?)',
    )
    .all<{ name: string; isNeverNull: number }>(table)
    .filter(({ name }) => !EXCLUDE_ALWAYS.includes(name))
  const namesOf = (list: typeof columns) => list.map(({ name }) => name)
  return {
    columns: namesOf(columns),
    neverNull: namesOf(columns.filter(({ isNeverNull }) => isNeverNull)),
  }
}

/** Whether the item counts as applied. */
function applyItem(
  columns: Omit<Target, 'version'>,
  applier: Applier,
  item: Record<string, unknown>,
): boolean {
  const data = convertKeys(isRecord(item.data) ? item.data : {}, camelToSnake)
  const cloudId = cloudIdOf(data.id) ?? cloudIdOf(item.id)
  // Only an explicit false means "not applied", here and below; an applier that returns nothing
  // counts as having applied the item.
  if (!cloudId) return applier.withoutId(columns.table, data) !== false
  // A version of 0 is passed over like a missing one. The version outside `data` is read only for
  // appliers with outerVersion, and 1 is the last resort.
  const version = stored(data.version || (applier.outerVersion && item.version) || 1)
  const change = { cloudId, version, data, updatedAt: item.updatedAt }
  const target = { ...columns, version }
  return target.db.transaction(() => applier.apply(target, change)) !== false
}

async function applyType(run: PullRun, type: PulledType, items: unknown[]): Promise<number> {
  const { db, journal } = run.engine
  const table = TYPE_TO_TABLE_PULL[type]
  const applier = appliers[type] ?? catalogue.generic
  let applied = 0
  let failed = 0
  try {
    const target = { run, db, table, ...dataColumnsOf(db, table) }
    await inSlices(db, items, (each) => {
      const item = isRecord(each) ? each : {}
      try {
        if (applyItem(target, applier, item)) applied++
      } catch (error) {
        log.error(applier.failure(table, cloudIdOf(item.id)), messageOf(error))
        failed++
        // An orphan is told in the journal with the other failures, but kept out of run.failed: it
        // goes to run.orphans with the parent that it waits for.
        if (error instanceof MissingParent) run.orphans.push(error.hasCome)
        else run.failed++
      }
    })
  } catch (error) {
    log.error(`事务应用变更失败 ${table}:`, error)
    journal.recordFailure('pull', type, items.length, messageOf(error))
    // An error outside the single items counts the whole list as failed and none of it as applied.
    run.failed += failed = items.length
    applied = 0
  }
  if (failed > 0) journal.recordFailure('pull', type, failed, '写入本地数据库失败')
  return applied
}

/** Writes the changed rows of a page, and answers how many. A row that fails costs only itself. */
export async function applyServerChanges(
  run: PullRun,
  { changes }: Pick<Page, 'changes'>,
): Promise<number> {
  // For example category (0), dish (1), dish_spec_group (2), dish_spec_item (3): a child applied
  // before its parent on the same page would be taken for an orphan.
  const lists = knownLists(changes).sort(([a], [b]) => rankOf(a) - rankOf(b))
  const total = Object.keys(changes).length
  let applied = 0
  for (const [index, [type, items]] of lists.entries()) {
    applied += await applyType(run, type, items)
    const message = `应用 ${type} 变更（${items.length} 条）`
    run.engine.journal.sendProgress('pull', message, index + 1, total)
  }
  return applied
}
