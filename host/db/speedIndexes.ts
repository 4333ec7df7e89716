import type { Connection } from './connection'

/**
 * Indexes that only speed needs: no migration records them, and every statement is right without
 * them. Each earns its place by a measurement on the busy store, and `checkout.bench.ts` shows what
 * they cost a sale together. One that is to change needs a new name.
 */
const indexes = {
  // The lines of an order; deleting an order looks for them too.
  speed_order_items_order: 'order_items (order_id)',
  // The money of a shift or a period.
  speed_payments_paid: 'payment_transactions (pay_time) WHERE pay_time IS NOT NULL',
  speed_payments_refunded: 'payment_transactions (refund_time) WHERE refund_time IS NOT NULL',
  // Any page of the print history and its count, under any filter, without a look at the rows.
  speed_print_history: 'print_history (created_at, id, status, printer_id)',
}

/** Makes the missing ones. A store that has no room for one still sells, only more slowly. */
export function ensureSpeedIndexes(db: Connection): void {
  for (const [name, definition] of Object.entries(indexes)) {
    try {
      db.exec(`CREATE INDEX IF NOT EXISTS ${name} ON ${definition}`)
    } catch (error) {
      console.warn(`[DB] 无法建立索引 ${name}:`, error)
    }
  }
}
