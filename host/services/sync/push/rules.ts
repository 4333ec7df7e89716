import { couponNoSql } from '@/common/couponNo'
import type { Id } from '@/common/id'
import { parseJson } from '@/common/json'
import { isOtherTillsCombo } from '@/common/otherTillsCombo'
import type { Connection, Row } from '@/host/db/connection'
import { FROM_BACKUP, isDue } from '@/host/db/syncMarks'
import { categoryToSend } from '@/host/services/sync/categories'
import { TYPE_TO_TABLE_PUSH, type PushedType } from '@/host/services/sync/dataTypes'
import type { Engine } from '@/host/services/sync/engine'
import { convertKeys, snakeToCamel, type Fields } from '@/host/services/sync/fields'
import { restoreUploadImage } from '@/host/services/sync/images/imageMap'
import { log } from '@/host/services/sync/log'
import { isNoted, parkDeleted, parkDismissed, readNote } from '@/host/services/sync/pull/parked'

/** How a row becomes the data of a frame. */
export interface Shape {
  /** Columns with their tables: beside `dish_id` goes that dish's cloud id, `dishServerId`. */
  refers?: Record<string, string>
  /** Columns that never leave this till. */
  omits?: string[]
}

export interface Lines extends Shape {
  table: string
  /** The lines' column that holds their head's `headKey`. */
  key: string
  headKey: string
}

/** One data type on its way up: collecting, settling and counting all go by this. */
interface PushRule extends Shape {
  /** They go inside their head's frame, all of them, whenever it or one of them is due. */
  lines?: Lines
  /** What else must hold of a row `t`; `?` stands for the store's id. */
  only?: string
  /** The frame carries the row's own cloud id. */
  serverId?: true
  /** Head office files the row under this terminal's number… */
  deviceNo?: true
  /** …and under its local id, which goes once more by this name. */
  localId?: string
  prepare?(engine: Engine): void
  /** That `only` holds of no row, where this is quicker to tell than by looking at each. */
  noneReady?(db: Connection): boolean
  /** Those of the selected rows that can go now. */
  filter?(engine: Engine, rows: Row[]): Row[]
  /** The row as head office is to know it. */
  outward?(db: Connection, row: Row): Row
  /** Further members of the data. */
  extra?(engine: Engine, row: Row): Fields
  /** When it is not the local id. */
  frameId?(row: Row): Id
}

/** Head office cannot file these rows before it has given their member an id, or a new one. */
const ledger = (refers: Shape['refers'] = {}): PushRule => ({
  only: `(SELECT server_id FROM members m WHERE id = t.member_id
    AND (local_modified = -2 OR NOT ${isNoted('member', 'm')})) IS NOT NULL`,
  // The first push of an old store, with years of ledger waiting.
  noneReady: (db) => !db.prepare('SELECT 1 FROM members WHERE server_id IS NOT NULL').get(),
  refers: { member_id: 'members', ...refers },
  serverId: true,
})

const cloudImage = (db: Connection, image: unknown) => restoreUploadImage(db, image) ?? image

const withCloudImage = (db: Connection, row: Row) =>
  ({ ...row, image: cloudImage(db, row.image) }) as Row

function withCloudImages(db: Connection, dish: Row): Row {
  const details = parseJson(String(dish.detail_images))
  const detail_images = Array.isArray(details)
    ? JSON.stringify(details.map((image) => cloudImage(db, image)))
    : dish.detail_images
  return { ...withCloudImage(db, dish), detail_images }
}

function combosOfKnownDishes({ db }: Engine, combos: Row[]): Row[] {
  const unknownDish = db.prepare(
    `SELECT 1 FROM combo_package_items JOIN dishes ON dishes.id = dish_id
     WHERE combo_id = ? AND dishes.server_id IS NULL`,
  )
  const waiting = combos.filter(({ id }) => unknownDish.get(id))
  if (waiting.length > 0) {
    const ids = waiting.map(({ id }) => id).join(',')
    log.debug(
      `[Sync] ${waiting.length} 个套餐明细菜未映射云端主键，本轮跳过（下轮自愈）: ids=${ids}`,
    )
  }
  return combos.filter((combo) => !waiting.includes(combo))
}

/**
 * Head office knows a payment by its `out_trade_no`, and a deposit's is made of the reservation's
 * id, which every till counts for itself.
 */
export function numberDeposits(db: Connection, deviceNo: number | null): void {
  if (Number(deviceNo) < 2) return
  db.prepare(
    `UPDATE payment_transactions AS t SET out_trade_no = transaction_no || '-T' || ?
     WHERE transaction_no GLOB 'DEP*' AND out_trade_no = transaction_no AND ${isDue('t')}
       AND local_modified <> ${FROM_BACKUP}`,
  ).run(deviceNo)
}

/** The tills of a store give the same numbers to coupons until it is connected. */
function numberCoupons({ db, config }: Engine): void {
  db.prepare(
    `UPDATE member_coupons AS t SET coupon_no = ${couponNoSql}
     WHERE coupon_no IS NULL
       OR (? > 1 AND coupon_no GLOB 'CP0000000*' AND server_id IS NULL AND ${isDue('t')})`,
  ).run(config.deviceNo)
}

const activitiesOf = (db: Connection, order: Row) =>
  db
    .prepare(
      `SELECT order_no, activity_type, activity_id, activity_name, discount_amount, detail,
         created_at
       FROM order_activities WHERE order_no = ? ORDER BY id`,
    )
    .all(order.order_no)

export const pushRules: Record<PushedType, PushRule> = {
  order: {
    refers: { employee_id: 'employees', cashier_id: 'employees', operator_id: 'employees' },
    omits: ['was_placed'],
    lines: {
      table: 'order_items',
      key: 'order_no',
      headKey: 'order_no',
      omits: ['stock_deducted', 'stock_restored', 'paid_amount'],
    },
    extra: ({ db }, order) => ({ activities: convertKeys(activitiesOf(db, order), snakeToCamel) }),
  },
  payment_record: {
    refers: { operator_id: 'employees' },
    prepare: ({ db, config }) => numberDeposits(db, config.deviceNo),
  },
  order_item_refund: {},
  order_item_addition: {},
  order_additional_fee: {},

  member: {
    filter: ({ db, newMembersWait }, members) =>
      newMembersWait
        ? members.filter((m) => m.server_id !== null && !readNote(db, 'member', `${m.server_id}`))
        : members,
  },
  member_level: {},
  member_transaction: {
    ...ledger({ employee_id: 'employees' }),
    deviceNo: true,
    localId: 'localTransactionId',
  },
  member_gift: { ...ledger(), deviceNo: true, localId: 'localGiftId' },
  points_exchange_record: {
    ...ledger({ item_id: 'points_exchange_items' }),
    localId: 'localRecordId',
  },
  member_coupon: {
    ...ledger({ coupon_id: 'coupons' }),
    prepare: numberCoupons,
  },

  dish: {
    serverId: true,
    prepare: ({ db }) => void parkDeleted(db, 'dish'),
    outward: withCloudImages,
    frameId: (dish) => String(dish.server_id ?? dish.id),
    extra: ({ config, db }, { id, category_id, server_id }) => ({
      id: String(id),
      categoryId: category_id === null ? null : categoryToSend(db, category_id),
      // The local id of a known dish may be a cloud id, which must not become its key up there.
      ...(server_id === null && { localDishId: String(id), deviceNo: config.deviceNo }),
    }),
  },
  combo_package: {
    only: `(t.server_id IS NULL OR CAST(t.store_id AS TEXT) = ?) AND NOT ${isOtherTillsCombo('t')}`,
    omits: ['store_id'],
    deviceNo: true,
    lines: {
      table: 'combo_package_items',
      key: 'combo_id',
      headKey: 'id',
      refers: { dish_id: 'dishes' },
    },
    filter: combosOfKnownDishes,
    outward: withCloudImage,
  },
  table: { deviceNo: true },
  reservation: { deviceNo: true },

  employee: {
    prepare: ({ db }) => db.transaction(() => parkDismissed(db)),
    omits: ['failed_attempts', 'locked_until'],
    serverId: true,
    deviceNo: true,
  },
  shift_record: {
    only: "t.status = 'closed'",
    refers: { employee_id: 'employees', end_employee_id: 'employees' },
    serverId: true,
    deviceNo: true,
    localId: 'localShiftId',
  },
  stock_adjustment: {
    refers: { dish_id: 'dishes', operator_id: 'employees' },
    serverId: true,
    deviceNo: true,
    localId: 'localAdjustmentId',
  },
  stock_check: {
    refers: { operator_id: 'employees' },
    serverId: true,
    deviceNo: true,
    localId: 'localCheckId',
    lines: {
      table: 'stock_check_items',
      key: 'check_id',
      headKey: 'id',
      refers: { dish_id: 'dishes' },
    },
  },
}

export const pushedTypes = Object.keys(TYPE_TO_TABLE_PUSH) as PushedType[]

/** A type's table and that of its lines. */
export function tablesOf(type: PushedType): string[] {
  const { lines } = pushRules[type]
  return [TYPE_TO_TABLE_PUSH[type], ...(lines ? [lines.table] : [])]
}
