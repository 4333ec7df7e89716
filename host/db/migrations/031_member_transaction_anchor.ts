/*
 * Adds payment method, gift amount and a unique transaction_no to member_transactions.
 */
import type { Connection } from '@/host/db/connection'
import { addColumns, logOf } from './helpers'

const log = logOf('031')

export function up(db: Connection): void {
  addColumns(db, log, 'member_transactions', {
    pay_method: 'VARCHAR(20)',
    gift_amount: 'DECIMAL(10,2) DEFAULT 0',
    transaction_no: 'VARCHAR(64)',
  })
  // Existing rows may all stay NULL, because SQLite treats NULLs in a unique index as different.
  db.exec(`CREATE UNIQUE INDEX IF NOT EXISTS idx_member_transactions_txno
    ON member_transactions (transaction_no)`)
}
