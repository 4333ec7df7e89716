/*
 * Splits the refund type of member_transactions by the sign of the amount, and throws if a row of
 * the old type is left.
 */
import type { Connection } from '@/host/db/connection'
import { change, logOf } from './helpers'

const log = logOf('058')

export function up(db: Connection): void {
  // The condition becomes part of the SQL text, so it must be a fixed fragment; the type is bound.
  const retype = (type: string, condition: string) =>
    change(
      db,
      `UPDATE member_transactions SET type = ? WHERE type = 'refund' AND ${condition}`,
      type,
    )
  const paidOut = retype('balance_refund', 'amount < 0')
  const putBack = retype('order_refund', 'amount > 0')
  // Zero and NULL amounts are counted apart for the log, though they share a type with the
  // negative ones.
  const zero = retype('balance_refund', '(amount = 0 OR amount IS NULL)')
  const { rest } = db
    .prepare("SELECT COUNT(*) AS rest FROM member_transactions WHERE type = 'refund'")
    .get<{ rest: number }>()!
  log(
    `✓ refund 拆 type：balance_refund ×${paidOut + zero}（含零值 ${zero}）、order_refund ×${putBack}、残留 ${rest}`,
  )
  if (rest > 0) {
    throw new Error(`[Migration 058] 拆分后仍有 ${rest} 行 type='refund' 残留，阻断启动待人工核查`)
  }
}
