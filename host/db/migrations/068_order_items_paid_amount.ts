import type { Connection } from '@/host/db/connection'
import { addColumns, logOf } from './helpers'

/** Lines that earlier versions sold stay without one. */
export function up(db: Connection): void {
  addColumns(db, logOf('068'), 'order_items', { paid_amount: 'DECIMAL(10,2)' })
}
