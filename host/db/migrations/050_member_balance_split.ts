/*
 * Adds principal and gift parts to the member balance and counts an old balance wholly as
 * principal.
 */
import type { Connection } from '@/host/db/connection'
import { addColumns, change, logOf } from './helpers'

const log = logOf('050')

export function up(db: Connection): void {
  addColumns(db, log, 'members', {
    balance_principal: 'DECIMAL(10,2) DEFAULT 0',
    balance_gift: 'DECIMAL(10,2) DEFAULT 0',
  })
  // A member with either part already set is left alone.
  const split = change(
    db,
    `UPDATE members SET balance_principal = balance, balance_gift = 0
      WHERE balance_principal = 0 AND balance_gift = 0 AND balance <> 0`,
  )
  log(`✓ ${split} 位会员的存量余额计入本金`)
}
