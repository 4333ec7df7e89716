import type { Connection } from '@/host/db/connection'
import { change } from './helpers'

/** The tables that were the first to be exchanged with head office. */
export const firstSyncedTables = [
  'dishes',
  'dish_categories',
  'dish_spec_groups',
  'dish_spec_items',
  'dish_tags',
  'combo_packages',
  'combo_package_items',
  'units',
  'members',
  'member_transactions',
  'member_coupons',
  'member_gifts',
  'points_exchange_items',
  'points_exchange_records',
  'recharge_gifts',
  'full_reduce_activities',
  'time_discounts',
  'second_half_price',
  'member_day_activities',
  'full_gift_activities',
  'coupons',
  'orders',
  'order_items',
  'order_item_refunds',
  'order_item_additions',
  'payment_transactions',
  'order_additional_fees',
  'additional_fee_configs',
]

export const syncColumns = {
  server_id: 'INTEGER',
  version: 'INTEGER DEFAULT 1',
  sync_status: "TEXT DEFAULT 'synced'",
  local_modified: 'INTEGER DEFAULT 0',
}

/** The bookkeeping of the tables whose columns came with their own `updated_at`. */
export const syncColumnsWithTime = {
  ...syncColumns,
  sync_status: "VARCHAR(20) DEFAULT 'synced'",
  updated_at: 'DATETIME',
}

/** Gives the rows that are older than the column the first of these times that they have. */
export const fillUpdatedAt = (db: Connection, table: string, times = 'created_at'): number =>
  change(
    db,
    `UPDATE ${table} SET updated_at = COALESCE(${times}, datetime('now', 'localtime'))
      WHERE updated_at IS NULL`,
  )

/** Business writes mark their row for upload; `stamped` also renews its `updated_at`. */
export function createDirtyTriggers(
  db: Connection,
  table: string,
  {
    stamped,
    updateCondition = 'NEW.local_modified = OLD.local_modified AND NEW.local_modified <> -1',
  }: { stamped: boolean; updateCondition?: string },
): void {
  const mark = `UPDATE ${table}
      SET local_modified = 1, sync_status = 'pending'${
        stamped ? ", updated_at = datetime('now', 'localtime')" : ''
      }
      WHERE rowid = NEW.rowid;`
  db.exec(`
    DROP TRIGGER IF EXISTS trg_${table}_dirty_insert;
    DROP TRIGGER IF EXISTS trg_${table}_dirty_update;
    CREATE TRIGGER trg_${table}_dirty_insert AFTER INSERT ON ${table}
    WHEN NEW.local_modified = 0 BEGIN
      ${mark}
    END;
    CREATE TRIGGER trg_${table}_dirty_update AFTER UPDATE ON ${table}
    WHEN ${updateCondition} BEGIN
      ${mark}
    END;`)
}

/** A write with -1 carries head office's state, and leaves the row clean. */
export function createCleanTriggers(db: Connection, table: string): void {
  const create = (event: 'insert' | 'update') => `
    DROP TRIGGER IF EXISTS trg_${table}_clean_${event};
    CREATE TRIGGER trg_${table}_clean_${event} AFTER ${event.toUpperCase()} ON ${table}
    WHEN NEW.local_modified = -1 BEGIN
      UPDATE ${table} SET local_modified = 0, sync_status = 'synced' WHERE rowid = NEW.rowid;
    END;`
  db.exec(create('insert') + create('update'))
}

export function createStampingTriggers(db: Connection, table: string): void {
  createDirtyTriggers(db, table, { stamped: true })
  createCleanTriggers(db, table)
}

/** Records every deletion of a row, so that head office can be told of it. */
export const createTombstoneTrigger = (db: Connection, table: string, dataType: string): void =>
  db.exec(`
    DROP TRIGGER IF EXISTS trg_${table}_delete_tombstone;
    CREATE TRIGGER trg_${table}_delete_tombstone AFTER DELETE ON ${table} BEGIN
      INSERT INTO sync_tombstones (data_type, server_id, local_id)
      VALUES ('${dataType}', CAST(OLD.server_id AS TEXT), OLD.id);
    END;`)
