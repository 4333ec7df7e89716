import type { Id } from '@/common/id'
import { readRecord } from '@/common/json'
import { yuanText } from '@/common/money'
import type { Connection, Row } from '@/host/db/connection'
import { same } from './agreedFields'
import { textOf, type Fields } from './fields'

/*
 * Head office holds each member as one row. Of two tills that change it before they have heard of
 * each other, one wins with its totals, and money that was paid in at the other is gone.
 */

const PREFIX = 'lost:member:'

const yuan = (value: unknown) => yuanText(Number(value))

const accounts: Record<string, [label: string, text: (value: unknown) => string]> = {
  balance: ['余额', yuan],
  points: ['积分', String],
  total_consume: ['累计消费', yuan],
}

/** Takes the totals that stay and those that are lost. The note stays until somebody closes it. */
export function noteLostChange(db: Connection, memberId: Id, kept: Fields, lost: Fields): void {
  const differences = Object.entries(accounts).flatMap(([column, [label, text]]) => {
    const [stays, goes] = [kept[column], lost[column]]
    return stays == null || goes == null || same(stays, goes)
      ? []
      : `${label}保留 ${text(stays)}，另一处为 ${text(goes)}`
  })
  // Two tills may have booked the same amount.
  const equal = `两处余额都是 ${yuan(kept.balance)}，可能少记了一笔`
  const { name, phone } = db.prepare('SELECT name, phone FROM members WHERE id = ?').get(memberId)!
  const reason = `会员「${name || phone}」在两处同时有变动，只保留了一处（${differences.join('；') || equal}），请按交易记录核对余额和积分`
  db.prepare('INSERT OR REPLACE INTO sync_config (key, value) VALUES (?, ?)').run(
    `${PREFIX}${memberId}:${Date.now()}`,
    JSON.stringify({ reason }),
  )
}

export const closeLostChange = (db: Connection, key: string) =>
  db.prepare(`DELETE FROM sync_config WHERE key = ? AND key GLOB '${PREFIX}*'`).run(key)

export const readLostChanges = (db: Connection) =>
  db
    .prepare(`SELECT key, value FROM sync_config WHERE key GLOB '${PREFIX}*' ORDER BY updated_at`)
    .all()
    .map(({ key, value }: Row) => ({
      direction: 'push' as const,
      dataType: 'member',
      count: 1,
      reason: textOf(readRecord(value).reason),
      note: String(key),
    }))
