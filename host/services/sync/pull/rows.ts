import type { Id } from '@/common/id'
import type { SqlValue } from '@/common/sql'
import type { Connection, Row } from '@/host/db/connection'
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
}

/** The table that a type's rows are written to. */
export interface Target {
  run: PullRun
  db: Connection
  table: string
  /** Those that head office's data may fill. */
  columns: string[]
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
}

/** The fields that the data have, null ones too. Only `columns` can get into a statement. */
export function fieldsOf(data: Fields, columns: readonly string[]): Row {
  const fields: Row = {}
  for (const column of columns)
    if (data[column] !== undefined) fields[column] = stored(data[column])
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

export const findRow = ({ db, table }: Target, condition: string, ...params: unknown[]) =>
  db
    .prepare(
      `SELECT id, server_id, version, local_modified, sync_status FROM ${table}
       WHERE ${condition} ORDER BY id LIMIT 1`,
    )
    .get<LocalRow>(...params.map(stored))

export const findBound = (target: Target, { cloudId }: Change) =>
  findRow(target, 'server_id = ?', cloudId)

export function updateRow({ db, table }: Target, { id }: LocalRow, fields: Row): void {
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

/** This till's own row, if the frame is its echo. Without a terminal number none is recognised. */
export function findEcho(target: Target, { data }: Change, localId: string): LocalRow | undefined {
  const { deviceNo } = target.run.engine.config
  const isOwn = deviceNo !== null && data.device_no != null && Number(data.device_no) === deviceNo
  return isOwn && data[localId] != null ? findRow(target, 'id = ?', data[localId]) : undefined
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
