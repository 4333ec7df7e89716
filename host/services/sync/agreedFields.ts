import type { Id } from '@/common/id'
import type { Row } from '@/host/db/connection'

const same = (a: unknown, b: unknown) =>
  String(a) === String(b) || (typeof a === 'number' && a === Number(b))

/**
 * The fields of each dish and member as head office last sent or accepted them. The pull's overlap
 * and the echo of a push bring such a frame again, and it must not undo what was typed since.
 */
export class AgreedFields {
  private readonly rows = new Map<string, Row>()

  remember(table: string, id: Id, fields: Row): void {
    this.rows.set(`${table}:${id}`, fields)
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
  }
}
