import type { Id } from '@/common/id'
import { readRecord } from '@/common/json'
import { yuanText } from '@/common/money'
import type { Connection, Row } from '@/host/db/connection'
import { textOf } from './fields'

/*
 * Head office holds each member as one row. Of two tills that change it before they have heard of
 * each other, one wins with its totals, and money that was paid in at the other is gone.
 */

const PREFIX = 'lost:member:'

/** Takes the balance that stays and the one that is lost. The note stays until somebody closes it. */
export function noteLostChange(db: Connection, memberId: Id, kept: unknown, lost: unknown): void {
  const { name, phone } = db.prepare('SELECT name, phone FROM members WHERE id = ?').get(memberId)!
  const balances = `余额保留 ${yuanText(Number(kept))}，另一处为 ${yuanText(Number(lost))}`
  const reason = `会员「${name || phone}」在两处同时有变动，只保留了一处（${balances}），请按交易记录核对余额和积分`
  db.prepare('INSERT OR REPLACE INTO sync_config (key, value) VALUES (?, ?)').run(
    PREFIX + memberId,
    JSON.stringify({ reason }),
  )
}

export const readLostChanges = (db: Connection) =>
  db
    .prepare(`SELECT key, value FROM sync_config WHERE key GLOB '${PREFIX}*' ORDER BY updated_at`)
    .all()
    .map(({ key, value }: Row) => ({
      direction: 'push' as const,
      dataType: 'member',
      count: 1,
      reason: textOf(readRecord(value).reason),
      /** The note's key in `sync_config`, by which it is closed. */
      note: String(key),
    }))
