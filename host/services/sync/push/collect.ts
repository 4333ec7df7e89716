/*
 * Picks the local rows that wait to go up, marks them as being pushed and builds the frames that
 * are sent. For each type the ids are selected first, and then read, marked and framed in
 * transactions of 100; a row may change in between, so it is checked again. Deletions follow once
 * the rows of all types are done and join the same map. The ids in engine.refused decide which
 * rows go last, and the list is dropped once it has been used.
 */
import { setImmediate } from 'node:timers/promises'
import { messageOf } from '@/common/error'
import type { Id } from '@/common/id'
import type { Connection, Row } from '@/host/db/connection'
import { AMONG, isDue } from '@/host/db/syncMarks'
import { TYPE_TO_TABLE_PUSH, type PushedType } from '@/host/services/sync/dataTypes'
import type { Engine } from '@/host/services/sync/engine'
import { snakeToCamel, type Fields } from '@/host/services/sync/fields'
import { log } from '@/host/services/sync/log'
import type { Collected, Frame, Outgoing } from './frames'
import { pushRules, type Lines, type Shape } from './rules'
import { restorePushing } from './settle'
import { collectTombstones, hasTombstones, restoreTombstones, TOMBSTONE_TYPES } from './tombstones'

/**
 * Rows and deletions are limited separately. Delivery takes a type with 500 or more frames as one
 * that may have further rows waiting.
 */
export const MOST_ROWS = 500
/** Of a longer backlog of lines only the beginning is looked at; the rest has its turn later. */
const MOST_HEADS_BY_LINE = 2000
/** All 500 orders with their lines would keep a sale waiting for too long. */
const ROWS_AT_ONCE = 100
const OLDEST_FIRST = 'ORDER BY t.updated_at, t.id'
const BOOKKEEPING = ['sync_status', 'local_modified', 'server_id']

function columnsOf({ refers = {} }: Shape): string {
  // For cashier_id this adds cashier_server_id, which is null while the employee has no cloud id.
  // The cast to text keeps ids above 2^53 exact.
  const cloudIds = Object.entries(refers).map(
    ([column, table]) =>
      `(SELECT CAST(server_id AS TEXT) FROM ${table} WHERE id = t.${column})
       AS ${column.replace(/id$/, 'server_id')}`,
  )
  return ['t.*', ...cloudIds].join(', ')
}

function dataOf(row: Row, { omits }: Shape): Fields {
  const data: Fields = {}
  for (const column in row) {
    if (BOOKKEEPING.includes(column) || omits?.includes(column)) continue
    // A reference without a cloud id is left out, while any other null is sent, so an empty
    // category_id goes up as null.
    if (row[column] !== null || !column.endsWith('_server_id'))
      data[snakeToCamel(column)] = row[column]
  }
  return data
}

/**
 * The oldest of the rows that are due, or have a line that is. Those that were refused last time go
 * behind the others, or enough of them would hold up all.
 */
function selectDue({ db, config, refused }: Engine, type: PushedType): Id[] {
  const table = TYPE_TO_TABLE_PUSH[type]
  const { lines, only = 'TRUE' } = pushRules[type]
  const behind = refused.get(type) ?? []
  // The store id comes first because its placeholder stands before the list of refused ids in the
  // query.
  const params = [...(only.includes('?') ? [config.storeId] : []), JSON.stringify(behind)]
  const wanted = `${only} AND t.id NOT ${AMONG}`
  const oldest = `${OLDEST_FIRST} LIMIT ${MOST_ROWS}`
  const sources = [`SELECT t.id FROM ${table} t WHERE ${isDue('t')} AND ${wanted} ${oldest}`]
  if (lines) {
    // SQLite keeps the order of a CROSS JOIN, so the search starts from the due lines and not from
    // the heads.
    sources.push(
      `SELECT DISTINCT t.id FROM ${lines.table} l CROSS JOIN ${table} t
       WHERE ${isDue('l')} AND t.${lines.headKey} = l.${lines.key} AND ${wanted}
       LIMIT ${MOST_HEADS_BY_LINE}`,
    )
  }
  // In SQLite a part of a UNION cannot have its own ORDER BY or LIMIT, hence the subqueries. An id
  // that both sources find does no harm inside IN.
  const ids = sources.map((source) => `SELECT id FROM (${source})`).join(' UNION ALL ')
  const others = db
    .prepare(`SELECT t.id FROM ${table} t WHERE t.id IN (${ids}) ${oldest}`)
    .all<{ id: Id }>(...sources.flatMap(() => params))
    .map(({ id }) => id)
  // With one other row and 500 refused ones, this gives that row and 499 of the refused.
  return [...others, ...behind].slice(0, MOST_ROWS)
}

export const hasWaiting = (engine: Engine, types: PushedType[]): boolean =>
  types.some((type) => selectDue(engine, type).length > 0) || hasTombstones(engine.db)

/** Without those that a pull has settled since they were selected. */
function readStillDue(db: Connection, type: PushedType, ids: Id[]): Row[] {
  const { lines } = pushRules[type]
  const byLine = lines
    ? `EXISTS (SELECT 1 FROM ${lines.table} l WHERE l.${lines.key} = t.${lines.headKey} AND ${isDue('l')})`
    : 'FALSE'
  // The list of ids brings no order into the query, so it sorts again. NOT INDEXED rules out
  // secondary indexes but not a lookup by rowid.
  return db
    .prepare(
      `SELECT ${columnsOf(pushRules[type])} FROM ${TYPE_TO_TABLE_PUSH[type]} t NOT INDEXED
       WHERE t.id ${AMONG} AND (${isDue('t')} OR ${byLine}) ${OLDEST_FIRST}`,
    )
    .all(JSON.stringify(ids))
}

function mark(db: Connection, table: string, column: string, values: unknown[]): void {
  db.prepare(`UPDATE ${table} SET local_modified = 2 WHERE ${column} ${AMONG}`).run(
    JSON.stringify(values),
  )
}

/**
 * Lines that are not due are taken as well, since a head goes up whole.
 */
const linesOf = (db: Connection, lines: Lines, head: Row): Fields[] =>
  db
    .prepare(`SELECT ${columnsOf(lines)} FROM ${lines.table} t WHERE ${lines.key} = ? ORDER BY id`)
    .all(head[lines.headKey])
    .map((line) => dataOf(line, lines))

function frameOf(engine: Engine, type: PushedType, row: Row): Frame {
  const rule = pushRules[type]
  const data = Object.assign(dataOf(row, rule), rule.extra?.(engine, row))
  if (rule.serverId && row.server_id !== null) data.serverId = String(row.server_id)
  if (rule.deviceNo) data.deviceNo = engine.config.deviceNo
  if (rule.localId) data[rule.localId] = row.id
  if (rule.lines) data.items = linesOf(engine.db, rule.lines, row)
  const id = rule.frameId?.(row) ?? row.id!
  return { id, operation: 'UPSERT', data, version: row.version || 1, updatedAt: row.updated_at }
}

/**
 * Runs inside a transaction, so that a failure while building a frame also takes back the marks of
 * this piece.
 */
function takeRows(engine: Engine, type: PushedType, ids: Id[]): Outgoing[] {
  const { db } = engine
  const { lines, filter, outward } = pushRules[type]
  const due = readStillDue(db, type, ids)
  const rows = filter?.(engine, due) ?? due
  if (rows.length === 0) return []
  const values = (column: string) => rows.map((row) => row[column])
  // Only what the filter let through is marked; the rest stays due for a later push.
  mark(db, TYPE_TO_TABLE_PUSH[type], 'id', values('id'))
  if (lines) mark(db, lines.table, lines.key, values(lines.headKey))
  return rows
    .map((row) => outward?.(db, row) ?? row)
    .map((row) => ({ row, frame: frameOf(engine, type, row) }))
}

async function collectRows(engine: Engine, type: PushedType): Promise<Outgoing[]> {
  const { db } = engine
  const { prepare, noneReady } = pushRules[type]
  prepare?.(engine)
  const ids = noneReady?.(db) ? [] : selectDue(engine, type)
  // This has to come after selectDue, which still reads the list. If the selection throws, the
  // list is kept.
  engine.refused.delete(type)
  const outgoing: Outgoing[] = []
  while (ids.length > 0) {
    outgoing.push(...db.transaction(() => takeRows(engine, type, ids.splice(0, ROWS_AT_ONCE))))
    if (ids.length > 0) await setImmediate()
  }
  return outgoing
}

/**
 * Turns what is due into frames and marks it as being pushed; an edit takes that mark off again.
 * A type that fails is reported and left out. Other requests come in between.
 */
export async function collectLocalChanges(engine: Engine, types: PushedType[]): Promise<Collected> {
  const { db, journal } = engine
  const collected: Collected = new Map()
  const add = (type: PushedType, outgoing: Outgoing[]) => {
    if (outgoing.length > 0) collected.set(type, [...(collected.get(type) ?? []), ...outgoing])
  }
  const report = (type: PushedType, failure: string, name: string, error: unknown) => {
    log.error(`${failure} ${name}:`, error)
    journal.recordFailure('push', type, 0, `${failure}: ${messageOf(error)}`)
  }

  // What is still marked was left by a push that died, and would be settled without being sent.
  restoreTombstones(db)
  for (const type of types) {
    restorePushing(db, type)
    try {
      add(type, await collectRows(engine, type))
    } catch (error) {
      report(type, '收集本地变更失败', TYPE_TO_TABLE_PUSH[type], error)
      // Only the piece that failed is rolled back. If the third piece fails, 200 rows are already
      // marked while their frames are lost, so those marks have to come off too.
      restorePushing(db, type)
    }
    await setImmediate()
  }
  for (const type of TOMBSTONE_TYPES.filter((each) => types.includes(each))) {
    try {
      add(
        type,
        db.transaction(() => collectTombstones(db, type, MOST_ROWS)),
      )
    } catch (error) {
      report(type, '收集删除墓碑失败', type, error)
    }
  }
  return collected
}
