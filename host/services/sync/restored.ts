import type { Id } from '@/common/id'
import { roundTo } from '@/common/money'
import type { Connection, Row } from '@/host/db/connection'
import { FROM_BACKUP, isDue, SYNCED } from '@/host/db/syncMarks'
import { numberDeposits, pushedTypes, tablesOf } from './push/rules'

/*
 * A backup holds as waiting what has long gone up since it was made. So a restored store pulls
 * before it pushes: what head office holds counts, and only what it lacks goes up.
 */

/** Readies a backup of a till with this number for its first pull. */
export function awaitNews(restored: Connection, deviceNo: number | null): void {
  // A number that is there already is that of a backup before, whose news have not come yet.
  restored
    .prepare(
      `INSERT INTO sync_config (key, value) VALUES ('restoredFrom', ?)
       ON CONFLICT (key) DO UPDATE SET value = excluded.value WHERE value = ''`,
    )
    .run(deviceNo ?? 0)
  numberDeposits(restored, deviceNo)
  // Orders never come down, and one that is open here may have been paid since.
  const open = "SELECT order_no FROM orders WHERE status IN ('pending', 'confirmed')"
  for (const table of ['order_items', 'orders'])
    restored.exec(
      `UPDATE ${table} SET ${SYNCED} WHERE ${isDue(table)} AND local_modified <> -1
       AND order_no IN (${open})`,
    )
  for (const table of pushedTypes.flatMap(tablesOf))
    restored.exec(
      `UPDATE ${table} SET local_modified = ${FROM_BACKUP}, sync_status = 'pending'
       WHERE ${isDue(table)} AND local_modified <> ${FROM_BACKUP}`,
    )
}

/**
 * What a member's recharges and payments that head office lacks make of its figures. Those up to
 * `sentLedger` wait to go up themselves, but have gone into a balance that did.
 */
export function addUnsentLedger(db: Connection, id: Id, sentLedger: string): void {
  const { count, principal, gift, points, spent, visits } = db
    .prepare(
      `SELECT COUNT(*) AS count,
         TOTAL(IIF(t.type = 'consume' AND o.pay_method IS NOT 'balance', 0, t.amount)) AS principal,
         TOTAL(t.gift_amount) AS gift,
         TOTAL(CASE t.type
           WHEN 'consume' THEN COALESCE(o.points_earned, 0) - COALESCE(o.points_used, 0)
           -- A sale's own deduction tells what is left, and is in its order.
           WHEN 'points_deduct' THEN MIN(t.points, 0)
           WHEN 'recharge' THEN t.points
           WHEN 'points_return' THEN t.points END) AS points,
         TOTAL(IIF(t.type = 'consume', o.final_amount, 0)) AS spent,
         TOTAL(t.type = 'consume') AS visits
       FROM member_transactions t LEFT JOIN orders o ON o.id = t.order_id
       WHERE t.member_id = ? AND ${isDue('t')} AND t.server_id IS NULL AND t.id > ?`,
    )
    .get<Record<string, number>>(id, sentLedger || 0)!
  if (count === 0) return
  const changes: Row = {
    balance: roundTo(principal + gift),
    balance_principal: roundTo(principal),
    balance_gift: roundTo(gift),
    points,
    total_consume: roundTo(spent),
    visit_count: visits,
  }
  const sums = Object.keys(changes).map(
    (column) => `${column} = ROUND(COALESCE(${column}, 0) + ?, 2)`,
  )
  db.prepare(`UPDATE members SET ${sums} WHERE id = ?`).run(...Object.values(changes), id)
}
