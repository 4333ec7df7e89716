import type { Id } from '@/common/id'
import type { Row } from '@/host/db/connection'

/** So many answers in a row are seldom lost. */
const MOST_SENT = 5

export const same = (a: unknown, b: unknown) =>
  String(a) === String(b) || (typeof a === 'number' && a === Number(b))

/**
 * The fields of each dish and member as head office last sent or accepted them. The pull's overlap
 * and the echo of a push bring such a frame again, and it must not undo what was typed since.
 */
export class AgreedFields {
  private readonly rows = new Map<string, Row>()
  private readonly sent = new Map<string, Row[]>()

  /** Head office may hold what was sent although its answer was lost. */
  rememberSent(table: string, id: Id, fields: Row): void {
    const key = `${table}:${id}`
    this.sent.set(key, [...(this.sent.get(key) ?? []), fields].slice(-MOST_SENT))
  }

  /** The answer says that head office did not take it. */
  takeBack(table: string, id: Id): void {
    this.sent.get(`${table}:${id}`)?.pop()
  }

  /** Whether another till has changed the fields; of a row unknown since the start it can't be told. */
  isChangedElsewhere(table: string, id: Id, fields: Row): boolean | undefined {
    const key = `${table}:${id}`
    const agreed = this.rows.get(key)
    const known = [...(agreed ? [agreed] : []), ...(this.sent.get(key) ?? [])]
    const differs = (row: Row) =>
      Object.entries(fields).some(([name, value]) => !same(row[name], value))
    return known.length > 0 ? known.every(differs) : undefined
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
    const agreed = this.rows.get(`${table}:${id}`) ?? {}
    return Object.fromEntries(
      Object.entries(fields).filter(
        ([name, value]) => !same(agreed[name], value) && !same(agreed[name], sent[name]),
      ),
    )
  }

  forget(): void {
    this.rows.clear()
    this.sent.clear()
  }
}
