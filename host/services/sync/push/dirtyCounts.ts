/*
 * Counts the rows of each pushed type that wait to go up, one type after another, with a pause for
 * other work in between. An order counts once, whether it is due itself or only through its lines,
 * and a type whose count fails does not stop the rest.
 */
import { setImmediate } from 'node:timers/promises'
import type { SqlValue } from '@/common/sql'
import type { Connection } from '@/host/db/connection'
import { isDue } from '@/host/db/syncMarks'
import { TYPE_TO_TABLE_PUSH, type PushedType } from '@/host/services/sync/dataTypes'
import { log } from '@/host/services/sync/log'
import { pushedTypes } from './rules'

const ORDERS_AT_ONCE = 5000

/** In pieces: in a store that has never synchronised, every line of every order is due. */
async function countCleanOrdersWithDueLines(db: Connection): Promise<number> {
  // The LEFT JOIN lets last move on past lines whose order is due itself or absent, while
  // COUNT(t.id) leaves those out.
  const piece = db.prepare(
    `SELECT MAX(l.order_no) AS last, COUNT(t.id) AS n
     FROM (SELECT DISTINCT order_no FROM order_items l WHERE ${isDue('l')} AND order_no > ?
           ORDER BY order_no LIMIT ${ORDERS_AT_ONCE}) l
     LEFT JOIN orders t ON t.order_no = l.order_no AND ${isDue('t')} IS NOT TRUE`,
  )
  let count = 0
  // With 12000 such orders the pieces cover 5000, 5000 and 2000; the fourth finds none, so MAX
  // gives null and the loop ends.
  for (let after: SqlValue = ''; after !== null; await setImmediate()) {
    const { last, n } = piece.get<{ last: SqlValue; n: number }>(after)!
    count += n
    after = last as SqlValue
  }
  return count
}

async function countDue(db: Connection, type: PushedType): Promise<number> {
  const { n } = db
    .prepare(`SELECT COUNT(*) AS n FROM ${TYPE_TO_TABLE_PUSH[type]} t WHERE ${isDue('t')}`)
    .get<{ n: number }>()!
  return type === 'order' ? n + (await countCleanOrdersWithDueLines(db)) : n
}

/** The rows of each type that wait to go up; -1 where they cannot be counted. */
export async function getDirtyCounts(db: Connection): Promise<Record<PushedType, number>> {
  const counts = {} as Record<PushedType, number>
  for (const type of pushedTypes) {
    counts[type] = await countDue(db, type).catch((error: unknown) => {
      log.error(`统计待上传数据失败 ${type}:`, error)
      return -1
    })
    await setImmediate()
  }
  return counts
}
