import type { SqlValue } from '../../../common/sql'
import type { Connection } from '../connection'

export type Log = (message: string, ...details: unknown[]) => void

export const logOf =
  (number: string): Log =>
  (message, ...details) =>
    console.log(`[Migration ${number}] ${message}`, ...details)

/** Names a failure in the log before it goes on to the runner. */
export function reported(log: Log, message: string, work: () => void): void {
  try {
    work()
  } catch (error) {
    log(message, error)
    throw error
  }
}

/** Runs `work` in a savepoint; a failure undoes only this piece and is logged. */
export function attempt(db: Connection, log: Log, message: string, work: () => void): void {
  try {
    db.transaction(work)
  } catch (error) {
    // A full disk ends the whole transaction, and going on would commit half a migration.
    if (!db.inTransaction) throw error
    log(message, error)
  }
}

export const hasTable = (db: Connection, table: string): boolean =>
  db.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?").get(table) != null

export const columnsOf = (db: Connection, table: string): string[] =>
  db
    .prepare('SELECT name FROM pragma_table_info(?)')
    .all<{ name: string }>(table)
    .map(({ name }) => name)

/** Adds the columns that the table lacks, in their order, and answers which these were. */
export function addColumns(
  db: Connection,
  log: Log,
  table: string,
  columns: Record<string, string>,
): string[] {
  const present = columnsOf(db, table)
  const added: string[] = []
  for (const [column, definition] of Object.entries(columns)) {
    if (present.includes(column)) {
      log(`${table}.${column} 已存在，跳过`)
      continue
    }
    db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${definition}`)
    added.push(column)
    log(`✓ ${table}.${column} 已添加`)
  }
  return added
}

/** Runs a statement and answers how many rows it changed. */
export const change = (db: Connection, sql: string, ...params: SqlValue[]): number =>
  db.prepare(sql).run(...params).changes

export type SettingRow = readonly [key: string, value: string, type: string, description: string]

/** Adds a settings row unless its key exists, and answers whether it did. */
export const addSetting = (
  db: Connection,
  row: SettingRow,
  updatedAt: 'CURRENT_TIMESTAMP' | "datetime('now', 'localtime')" = 'CURRENT_TIMESTAMP',
): boolean =>
  change(
    db,
    `INSERT OR IGNORE INTO settings (key, value, type, description, updated_at)
      VALUES (?, ?, ?, ?, ${updatedAt})`,
    ...row,
  ) > 0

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

/** The first digits of a configuration value; a store id may be above 2^53. */
function wholeNumber(db: Connection, key: string): string {
  if (!hasTable(db, 'sync_config')) return '0'
  const row = db
    .prepare('SELECT CAST(value AS TEXT) AS value FROM sync_config WHERE key = ?')
    .get<{ value: string | null }>(key)
  return String(BigInt(/^\s*(\d+)/.exec(row?.value ?? '')?.[1] ?? 0))
}

/** What a coupon number begins with; the coupon's id in eight digits follows. */
export const couponNoPrefix = (db: Connection): string =>
  `CP${wholeNumber(db, 'storeId').padStart(5, '0')}${wholeNumber(db, 'deviceNo').padStart(2, '0')}`

type Permissions = Record<string, unknown>

function append(list: unknown[], codes: string[]): void {
  list.push(...codes.filter((code) => !list.includes(code)))
}

/** Adds codes to a bucket of stored permissions; a bucket that is no list is replaced. */
export function addToBucket(permissions: Permissions, bucket: string, codes: string[]): void {
  const list = permissions[bucket]
  if (Array.isArray(list)) append(list, codes)
  else permissions[bucket] = [...codes]
}

/**
 * Gives existing accounts the codes that a newer role template has. Permissions that cannot be
 * read stay as they are.
 */
export function backfillPermissions(
  db: Connection,
  log: Log,
  plan: {
    roles: string[]
    /** What a plain list of codes receives. */
    codes: string[]
    /** What permissions in buckets receive. */
    addToObject: (permissions: Permissions) => void
    /** A list with "all" grants everything already. */
    leaveAll?: boolean
    /** Accounts without permissions get an object of their own. */
    fillEmpty?: boolean
  },
): void {
  const { roles, codes, addToObject, leaveAll = false, fillEmpty = true } = plan
  const employees = db
    .prepare(
      `SELECT id, permissions FROM employees WHERE role IN (${roles.map(() => '?').join(', ')})`,
    )
    .all<{ id: SqlValue; permissions: string | null }>(...roles)
  let written = 0
  for (const { id, permissions } of employees) {
    let stored: unknown
    try {
      stored = JSON.parse(permissions || (fillEmpty ? '{}' : ''))
    } catch {
      continue
    }
    if (stored === null || typeof stored !== 'object') continue
    const before = JSON.stringify(stored)
    if (!Array.isArray(stored)) addToObject(stored as Permissions)
    else if (!leaveAll || !stored.includes('all')) append(stored, codes)
    const after = JSON.stringify(stored)
    if (after === before) continue
    db.prepare('UPDATE employees SET permissions = ? WHERE id = ?').run(after, id)
    written++
  }
  if (written > 0) log(`✓ 已为 ${written} 个账号补充权限`)
}

/** Records every deletion of a row, so that head office can be told of it. */
export const createTombstoneTrigger = (db: Connection, table: string, dataType: string): void =>
  db.exec(`
    DROP TRIGGER IF EXISTS trg_${table}_delete_tombstone;
    CREATE TRIGGER trg_${table}_delete_tombstone AFTER DELETE ON ${table} BEGIN
      INSERT INTO sync_tombstones (data_type, server_id, local_id)
      VALUES ('${dataType}', CAST(OLD.server_id AS TEXT), OLD.id);
    END;`)
