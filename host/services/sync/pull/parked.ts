import { createHash } from 'node:crypto'
import { readRecord } from '@/common/json'
import type { Connection, Row } from '@/host/db/connection'
import { DIRTY, isDue, PARKED } from '@/host/db/syncMarks'
import { FUNDS_FIELDS } from '@/host/services/sync/agreedFields'
import { isTypeOf, TYPE_TO_TABLE_PULL, type PulledType } from '@/host/services/sync/dataTypes'
import { textOf } from '@/host/services/sync/fields'
import { HAS_LONG_ID } from './rows'

/*
 * Rows that head office has deleted and that could not go. A pull tells of them only once, and they
 * wait for a person: so they are noted, until somebody has edited or deleted the row.
 */

/** Takes the cloud id twice. A row that was made here and never bound is not meant. */
export const MEANT = `(server_id = ? OR (id = ? AND server_id IS NOT NULL AND ${HAS_LONG_ID}))`

export const UNSENT = '云端已删除但本地有未同步修改，待人工处理'
/** Of a combo that was taken off sale. */
export const LACKS_DISH = '有菜品已被云端删除，已停用，请调整后再启用'

/** What sales, sign-ins, pictures and sync change without anybody's having looked at the row. */
const PASSING = [
  ...['stock', ...FUNDS_FIELDS, 'image', 'detail_images', 'failed_attempts', 'locked_until'],
  ...['updated_at', 'server_id', 'sync_status', 'local_modified'],
]

const keyOf = (type: PulledType, id: string) => `parked:${type}:${id}`

const findMeant = (db: Connection, type: PulledType, id: string): Row | undefined =>
  db.prepare(`SELECT * FROM ${TYPE_TO_TABLE_PULL[type]} WHERE ${MEANT}`).get(id, id)

function stateOf(row: Row | undefined): string {
  const lasting = Object.entries(row ?? {}).filter(([column]) => !PASSING.includes(column))
  return createHash('sha1').update(JSON.stringify(lasting)).digest('hex')
}

const nameOf = (row: Row | undefined) => textOf(row?.name) || undefined

/** A dish that is sold out already is left alone. */
const isLeftAlone = (type: PulledType, row: Row | undefined) => type === 'dish' && row?.status === 0

export function noteParked(db: Connection, type: PulledType, id: string, reason: string) {
  const row = findMeant(db, type, id)
  db.prepare('INSERT OR IGNORE INTO sync_config (key, value) VALUES (?, ?)').run(
    keyOf(type, id),
    JSON.stringify({ reason, state: stateOf(row) }),
  )
  return { name: nameOf(row), needsNobody: isLeftAlone(type, row) }
}

export function readNote(db: Connection, type: PulledType, id: string) {
  const note = db.prepare('SELECT value FROM sync_config WHERE key = ?').get(keyOf(type, id))
  if (!note) return undefined
  const { reason = UNSENT, state } = readRecord(note.value)
  return { reason, isEdited: state !== undefined && state !== stateOf(findMeant(db, type, id)) }
}

/** The condition that head office has deleted a row that is still here. */
export const isNoted = (type: PulledType, row: string) =>
  `EXISTS (SELECT 1 FROM sync_config WHERE key = '${keyOf(type, '')}' || ${row}.server_id)`

/** The condition that head office has deleted an employee, whom his history keeps here. */
export const isDismissed = (row: string) =>
  `(${row}.local_modified = -2 AND ${isNoted('employee', row)})`

/** The condition that a dismissed employee isn't the last owner who can sign in. */
export const isDispensable = (row: string) =>
  `(${row}.role IS NOT '老板' OR EXISTS (SELECT 1 FROM employees o
    WHERE o.role = '老板' AND o.status = 1 AND o.password <> '' AND NOT ${isDismissed('o')}))`

export function lacksDish(db: Connection, id: string): boolean {
  const note = readNote(db, 'combo_package', id)
  return note?.reason === LACKS_DISH && !note.isEdited
}

/** Head office has changed the row, and nobody here. */
export const renewNote = (db: Connection, type: PulledType, id: string) =>
  db
    .prepare("UPDATE sync_config SET value = json_set(value, '$.state', ?) WHERE key = ?")
    .run(stateOf(findMeant(db, type, id)), keyOf(type, id))

export const dropNote = (db: Connection, type: PulledType, id: string) =>
  db.prepare('DELETE FROM sync_config WHERE key = ?').run(keyOf(type, id))

/** Rows of which head office has told that it deleted them: it refuses them for ever. */
export const parkDeleted = (db: Connection, type: 'dish' | 'employee') =>
  db
    .prepare(
      `UPDATE ${TYPE_TO_TABLE_PULL[type]} AS t SET ${PARKED}
       WHERE ${isDue('t')} AND ${isNoted(type, 't')} RETURNING id, server_id`,
    )
    .all()

/** Whoever has been switched on again goes up as a new account, but no owner who was only left in force. */
export function parkDismissed(db: Connection): void {
  for (const { id, server_id } of parkDeleted(db, 'employee')) {
    const sql = `UPDATE employees AS e SET server_id = NULL, ${DIRTY}
      WHERE id = ? AND status = 1 AND ${isDispensable('e')}`
    if (db.prepare(sql).run(id).changes > 0) dropNote(db, 'employee', String(server_id))
  }
}

/** Somebody has seen to a row that has to stay. The note is still what keeps it from going up. */
export const closeParked = (db: Connection, key: string) =>
  db
    .prepare(
      `UPDATE sync_config SET value = json_set(value, '$.isClosed', json('true'))
       WHERE key = ? AND key GLOB 'parked:*'`,
    )
    .run(key)

/** For each row that waits, or has waited, for a person. */
export function readParked(db: Connection) {
  const notes = db.prepare("SELECT key, value FROM sync_config WHERE key GLOB 'parked:*'").all()
  return notes.flatMap(({ key, value }) => {
    const [, dataType, id] = String(key).split(':')
    if (!isTypeOf(TYPE_TO_TABLE_PULL, dataType)) return []
    const row = findMeant(db, dataType, id)
    const { reason, state, isClosed } = readRecord(value)
    if (!row || state !== stateOf(row) || isLeftAlone(dataType, row)) return []
    const failure = {
      ...{ direction: 'pull' as const, dataType, count: 1, reason: textOf(reason) },
      ...{ name: nameOf(row), note: String(key) },
    }
    return { isClosed: !!isClosed, failure }
  })
}
