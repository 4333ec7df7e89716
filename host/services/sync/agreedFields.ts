import type { Id } from '@/common/id'
import { readList } from '@/common/json'
import type { Row } from '@/host/db/connection'
import { whenPresent } from './pull/rows'

/** Never written over a recharge or a sale that head office has not heard of. */
export const FUNDS_FIELDS = [
  'balance',
  'balance_principal',
  'balance_gift',
  'points',
  'total_consume',
  'visit_count',
]

/** By these a newer row up there is told from one that this till sent, also by the next run. */
export const TELLING: Record<string, string[]> = {
  members: FUNDS_FIELDS,
  dishes: ['name', 'price', 'status'],
}

/** More often one row seldom changes while the line is down. */
const MOST_SENT = 20

export const same = (a: unknown, b: unknown) =>
  String(a) === String(b) || (typeof a === 'number' && a === Number(b))

export const differs = (row: Row, fields: Row): boolean =>
  Object.entries(fields).some(([name, value]) => !same(row[name], value))

/**
 * The fields of each dish and member as head office last sent or accepted them. The pull's overlap
 * and the echo of a push bring such a frame again, and it must not undo what was typed since.
 */
export class AgreedFields {
  private readonly rows = new Map<string, Row>()
  private sent = new Map<string, Row[]>()

  /** Begins with what an earlier run has sent and not seen again. */
  load(unseenPush: string): void {
    this.rows.clear()
    this.sent = new Map(readList(unseenPush).slice(1) as [string, Row[]][])
  }

  /** For the next run, until a pull has followed. The time tells each push from the one before. */
  describePush(): string {
    const known = [...this.sent].map(([key, sent]) => {
      const telling = TELLING[key.split(':')[0]]
      const rows = [this.rows.get(key) ?? [], sent].flat()
      return [key, rows.map((row) => whenPresent(row, telling))]
    })
    return JSON.stringify([Date.now(), ...known])
  }

  /** Head office may hold what was sent although its answer was lost. */
  rememberSent(table: string, id: Id, fields: Row): void {
    const key = `${table}:${id}`
    const sent = this.sent.get(key) ?? []
    // In a long outage the same goes again and again. Two are kept, as one may be taken back.
    if (sent.length > 1 && !sent.slice(-2).some((row) => differs(row, fields))) return
    this.sent.set(key, [...sent, fields].slice(-MOST_SENT))
  }

  /** The answer says that head office did not take it. */
  takeBack(table: string, id: Id): void {
    this.sent.get(`${table}:${id}`)?.pop()
  }

  /** Whether head office has these newer fields from somebody else. */
  isChangedElsewhere(table: string, id: Id, fields: Row): boolean {
    const key = `${table}:${id}`
    const agreed = this.rows.get(key)
    const known = [...(agreed ? [agreed] : []), ...(this.sent.get(key) ?? [])]
    return known.every((row) => differs(row, fields))
  }

  /** Nothing for a row that is unknown since the start. */
  lastOf(table: string, id: Id): Row | undefined {
    return this.rows.get(`${table}:${id}`)
  }

  remember(table: string, id: Id, fields: Row): void {
    const key = `${table}:${id}`
    this.rows.set(key, fields)
    // Another till may come back to the same totals.
    this.sent.delete(key)
  }

  /**
   * Those of the fields that head office has really changed. What it calls otherwise than this till,
   * such as a picture, is in `sent` as it came.
   */
  newsIn(table: string, id: Id, fields: Row, sent = fields): Row {
    const key = `${table}:${id}`
    const known = [this.rows.get(key) ?? {}, ...(this.sent.get(key) ?? [])]
    return Object.fromEntries(
      Object.entries(fields).filter(
        ([name, value]) =>
          !known.some((row) => same(row[name], value) || same(row[name], sent[name])),
      ),
    )
  }
}
