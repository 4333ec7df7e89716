import type { GuardedStatement, QueryRows } from '@/common/sql'
import { readRows } from '@/ui/lib/read'
import { marksFor } from '@/ui/lib/sql'

/** Children first: a parent with children is refused, or has them searched for row by row. */
const businessTables = [
  'order_items',
  'order_item_refunds',
  'order_item_additions',
  'order_additional_fees',
  'order_activities',
  'payment_transactions',
  'orders',
  'member_transactions',
  'member_coupons',
  'member_gifts',
  'points_exchange_records',
  'table_reservations',
  'members',
  'stock_adjustments',
  'stock_check_items',
  'stock_checks',
  'shift_records',
  'shifts',
  'print_history',
  'export_history',
  'sync_log',
  'operation_logs',
  'notifications',
]

/**
 * What empties the store's books. Head office files rows under their local ids and skips those that
 * it holds, so in a store that it knows the synchronised tables count on.
 */
export async function planClearing(query: QueryRows, isKnownToHeadOffice: boolean) {
  const present = await readRows<{ name: string; isSynced: number }>(
    query,
    `SELECT t.name,
            EXISTS (SELECT 1 FROM pragma_table_info(t.name) c WHERE c.name = 'local_modified') AS isSynced
     FROM sqlite_master t WHERE t.type = 'table'`,
  )
  const tables = businessTables.flatMap((name) => present.filter((table) => table.name === name))
  const restarted = tables
    .filter(({ isSynced }) => !(isSynced && isKnownToHeadOffice))
    .map(({ name }) => name)
  const statements: GuardedStatement[] = [
    ...tables.map(({ name }) => ({ sql: `DELETE FROM "${name}"` })),
    // Its keys are ids that begin anew: a new dish would pass for one that was only held.
    { sql: 'DELETE FROM unfinished_work' },
    { sql: 'UPDATE tables SET status = 0 WHERE status IS NOT 0' },
    {
      sql: `DELETE FROM sqlite_sequence WHERE name IN (${marksFor(restarted)})`,
      params: restarted,
    },
  ]
  // Their sales have just gone, and would be missed.
  if (present.some(({ name }) => name === 'online_payment_orders'))
    statements.push({ sql: 'UPDATE online_payment_orders SET is_settled = 1 WHERE is_settled = 0' })
  return { tableCount: tables.length, statements }
}
