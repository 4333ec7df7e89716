import type { Id } from '@/common/id'
import type { SqlValue } from '@/common/sql'
import type { Connection, Row } from '@/host/db/connection'
import { FROM_BACKUP } from '@/host/db/syncMarks'
import type { Engine } from '@/host/services/sync/engine'
import type { Fields } from '@/host/services/sync/fields'
import { stored } from '@/host/services/sync/writes'

/** One pull, as the appliers see it. */
export interface PullRun {
  readonly engine: Engine
  /** Rows that could not be written. While there is one, the watermark stays. */
  failed: number
  /** For each row that lacked its parent: whether that has come since. */
  readonly orphans: (() => boolean)[]
  readonly writtenMembers: Set<Id>
  /** Members whose number is another's here. They have to wait until the last row has come. */
  readonly putOff: Fields[]
  isAllTold?: boolean
  /** The first pull after a restore. */
  readonly isRestoring: boolean
  /** It only tells this till's new members apart from those that head office has. */
  readonly isBinding?: true
  /** Members of the backup with money of which head office's balance may not tell. */
  readonly overtaken: { row: LocalRow; change: Change }[]
}

/** Where a row of head office's is written to. */
export interface Target {
  run: PullRun
  db: Connection
  table: string
  /** The row's. */
  version: SqlValue
  /** Those that head office's data may fill. */
  columns: string[]
  /** Those of them that take no null, and have a default in its place. */
  neverNull: string[]
}

/** One changed row of head office. */
export interface Change {
  cloudId: string
  version: SqlValue
  /** With the names of columns as keys. */
  data: Fields
  updatedAt: unknown
}

export interface Applier {
  /** Throws when the row cannot be written; false for one that is not even counted. */
  apply(target: Target, change: Change): boolean | void
  /** Logs a row without cloud id; false for one that is not even counted. */
  withoutId(table: string, data: Fields): boolean | void
  /** How the log line of a failed row begins. */
  failure(table: string, id: unknown): string
  /** The version beside the data stands in for one that the data lack. */
  outerVersion?: true
}

/** A row whose parent is not here. If the pull ends without it, head office has deleted it. */
export class MissingParent extends Error {
  constructor(
    message: string,
    readonly hasCome: () => boolean,
  ) {
    super(message)
  }
}

export interface LocalRow {
  id: Id
  server_id: Id | null
  version: number | null
  local_modified: number | null
  sync_status: string | null
  /** It waited in a backup that was restored, and counts as clean where head office knows better. */
  isFromBackup?: boolean
}

/** The fields for a new row, null ones too. */
export function fieldsOf({ neverNull }: Target, data: Fields, columns: readonly string[]): Row {
  const fields: Row = {}
  for (const column of columns) {
    const value = data[column]
    if (value === undefined || (value === null && neverNull.includes(column))) continue
    fields[column] = stored(value)
  }
  return fields
}

/** Columns that a frame writes even when it lacks them, with what they then get. */
export function always(data: Fields, fallbacks: Row): Row {
  const fields: Row = {}
  for (const column in fallbacks) fields[column] = stored(data[column]) ?? fallbacks[column]
  return fields
}

/** Columns that keep their local value when a frame lacks them. */
export function whenPresent(data: Fields, columns: readonly string[]): Row {
  const fields: Row = {}
  for (const column of columns) if (data[column] != null) fields[column] = stored(data[column])
  return fields
}

export const isClean = ({ local_modified, sync_status }: LocalRow): boolean =>
  local_modified === 0 && sync_status !== 'pending'

export function findRow(
  { db, table, run, version }: Target,
  condition: string,
  ...params: unknown[]
): LocalRow | undefined {
  const row = db
    .prepare(
      `SELECT id, server_id, version, local_modified, sync_status FROM ${table}
       WHERE ${condition} ORDER BY id LIMIT 1`,
    )
    .get<LocalRow>(...params.map(stored))
  if (row?.local_modified !== FROM_BACKUP) return row
  const isFromBackup = run.isRestoring && isNews(row, version)
  return isFromBackup
    ? { ...row, isFromBackup, local_modified: 0, sync_status: 'synced' }
    : { ...row, local_modified: 1 }
}

/** Whether head office tells more of the row than the till knew when it last heard of it. */
export const isNews = (row: LocalRow, version: SqlValue): boolean =>
  row.server_id === null || Number(row.version) < Number(version)

/** That a row's id can be head office's: in smaller numbers a till counts its own rows. */
export const HAS_LONG_ID = `id > ${Number.MAX_SAFE_INTEGER}`

export const findBound = (target: Target, { cloudId }: Change) =>
  findRow(target, 'server_id = ?', cloudId)

export function updateRow(
  { db, table }: Pick<Target, 'db' | 'table'>,
  { id }: LocalRow,
  fields: Row,
): void {
  const assignments = Object.keys(fields).map((column) => `${column} = ?`)
  db.prepare(`UPDATE ${table} SET ${assignments.join(', ')} WHERE id = ?`).run(
    ...Object.values(fields),
    id,
  )
}

/** Whether the row holds something else in any of these columns. */
export const hasNews = ({ db, table }: Target, { id }: LocalRow, fields: Row): boolean =>
  !db
    .prepare(
      `SELECT 1 FROM ${table} WHERE id = ? AND (${Object.keys(fields).join(', ')})
      IS (${Object.keys(fields)
        .map(() => '?')
        .join(', ')})`,
    )
    .get(id, ...Object.values(fields))

export const CLEAN = { sync_status: 'synced', local_modified: -1 }

/** Written by itself, this leaves the row dirty: it goes up again, with the cloud's version. */
export const mapping = ({ cloudId, version }: Change): Row => ({ server_id: cloudId, version })

export const syncedMark = (change: Change): Row => Object.assign(mapping(change), CLEAN)

/** A clean row takes the fields; one with changes that head office lacks keeps its own. */
export function updateUnlessDirty(
  target: Target,
  row: LocalRow,
  change: Change,
  fields: Row,
): void {
  updateRow(target, row, isClean(row) ? { ...fields, ...syncedMark(change) } : mapping(change))
}

/** Whether the row was made on this till, or on the one whose backup it now has. */
export function isFromHere({ run }: Target, { device_no }: Fields): boolean {
  const { deviceNo, restoredFrom } = run.engine.config
  const maker = Number(device_no ?? 0)
  return maker === (deviceNo ?? 0) || (run.isRestoring && maker === Number(restoredFrom))
}

/** This till's own row, if the frame is its echo. Without a terminal number none is recognised. */
export function findEcho(target: Target, { data }: Change, localId: string): LocalRow | undefined {
  const { deviceNo } = target.run.engine.config
  if (deviceNo === null || data.device_no == null || data[localId] == null) return undefined
  if (isFromHere(target, data)) return findRow(target, 'id = ?', data[localId])
  // A backup may have been restored before, and sent its rows as another terminal.
  const twin = `id = ? AND created_at = ? AND local_modified = ${FROM_BACKUP}`
  return target.run.isRestoring ? findRow(target, twin, data[localId], data.created_at) : undefined
}

/** Gives a row that has come back its cloud id; one that has another is left alone. */
export function bindEcho(target: Target, row: LocalRow, change: Change): void {
  if (row.server_id !== null) return
  const isOnItsWay = row.local_modified === 2 && target.run.engine.pushInFlight
  if (row.local_modified !== 1 && !isOnItsWay) return updateRow(target, row, syncedMark(change))
  updateRow(target, row, { ...mapping(change), local_modified: 1 })
  // It may carry a newer change than its echo, so that push alone can settle it.
  if (isOnItsWay) updateRow(target, row, { local_modified: 2 })
}
