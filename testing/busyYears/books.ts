import type { Id } from '@/common/id'
import type { SqlValue } from '@/common/sql'
import type { Connection, Statement } from '@/host/db/connection'
import { seededRandom } from '@/testing/random'

export const DAY = 86_400
const DAYS = 1096

const unsynced = new Set(['operation_logs', 'print_history', 'order_activities', 'printers'])

export const pad = (n: number, width: number) => String(n).padStart(width, '0')

/** Chance that falls alike every time, so that two measurements see the same rows. */
function dice() {
  const random = seededRandom(1)
  const upTo = (n: number) => 1 + Math.floor(random() * n)
  return {
    random,
    upTo,
    pick: <T>(list: ArrayLike<T>) => list[upTo(list.length) - 1],
    /** Low numbers come up more often: best sellers, regulars. */
    favourite: (n: number) => 1 + Math.floor(random() ** 2 * n),
  }
}

/** Three years that end now. Times are seconds of the local wall clock. */
function calendar() {
  const zone = new Date().getTimezoneOffset() * 60
  const now = Math.floor(Date.now() / 1000) - zone
  const today = now - (now % DAY)
  const firstDay = today - (DAYS - 1) * DAY

  // Millions of times are written; a Date for each would take longer than the database.
  const text = (time: number) => new Date(time * 1000).toISOString()
  const clock = Array.from({ length: DAY }, (_, second) => text(second).slice(11, 19))
  const dates: string[] = []
  const local = (time: number) =>
    `${(dates[Math.floor(time / DAY)] ??= text(time).slice(0, 10))} ${clock[time % DAY]}`

  return {
    now,
    today,
    firstDay,
    local,
    /** What a column's default stores. */
    utc: (time: number) => local(time + zone),
    orderNo: (time: number, id = 0) => local(time).replace(/\D/g, '') + pad(id % 10_000, 4),
    /** The moment at this share of the years: from 10:00 to 22:00, today from midnight to now. */
    moment(share: number) {
      const day = firstDay + Math.floor(share * DAYS) * DAY
      const part = (share * DAYS) % 1
      return day + Math.floor(day === today ? part * (now - today) : 36_000 + part * 43_200)
    },
  }
}

/** The dice, the calendar and the pen with which the years are written. */
export function openBooks(db: Connection) {
  const times = calendar()
  const inserts: Record<string, Statement> = {}
  const counts: Record<string, number> = {}
  const count = (table: string) => counts[table] ?? 0

  /** All rows of a table name the same columns. Today's wait for their upload, earlier ones had it. */
  function add(table: string, time: number, row: Record<string, SqlValue>): Id {
    if (!unsynced.has(table)) {
      row.local_modified = Number(time >= times.today)
      row.sync_status = row.local_modified ? 'pending' : 'synced'
    }
    const values = Object.values(row)
    inserts[table] ??= db.prepare(
      `INSERT INTO ${table} (${Object.keys(row)}) VALUES (${values.map(() => '?')})`,
    )
    counts[table] = count(table) + 1
    return inserts[table].run(...values).lastInsertRowid
  }

  return { ...dice(), ...times, add, count }
}

export type Books = ReturnType<typeof openBooks>
