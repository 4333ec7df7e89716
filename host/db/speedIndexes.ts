import type { Connection } from './connection'
import { isDue } from './syncMarks'

/** The tables that grow with the years, by the way in which sync looks into them. */
const pulled = [
  'dishes',
  'dish_spec_groups',
  'dish_spec_items',
  'combo_package_items',
  'members',
  'member_transactions',
  'member_coupons',
  'member_gifts',
  'stock_adjustments',
]
const pushedBy = {
  orders: 'updated_at',
  order_items: 'order_no',
  order_item_refunds: 'updated_at',
  order_item_additions: 'updated_at',
  order_additional_fees: 'updated_at',
  payment_transactions: 'updated_at',
  members: 'updated_at',
  member_transactions: 'updated_at',
  member_coupons: 'updated_at',
  member_gifts: 'updated_at',
  points_exchange_records: 'updated_at',
  table_reservations: 'updated_at',
  stock_adjustments: 'updated_at',
  stock_check_items: 'check_id',
}

/** Rows by their cloud id, rows that wait to go up, and rows that are on their way. */
const syncIndexes = Object.fromEntries<string>([
  ...pulled.map(
    (table) =>
      [`speed_${table}_cloud`, `${table} (server_id) WHERE server_id IS NOT NULL`] as const,
  ),
  ...Object.entries(pushedBy).flatMap(([table, column]) => [
    [`speed_${table}_due`, `${table} (${column}) WHERE ${isDue(table)}`] as const,
    [`speed_${table}_pushing`, `${table} (id) WHERE local_modified = 2`] as const,
  ]),
])

/**
 * Indexes that only speed needs: no migration records them, and every statement is right without
 * them. Each earns its place by a measurement on the busy store, and `checkout.bench.ts` shows what
 * they cost a sale together. One that is to change needs a new name.
 */
const indexes = {
  // The lines of an order; deleting an order looks for them too.
  speed_order_items_order: 'order_items (order_id)',
  // The order list's search and filters, without a look at the rows. Deleting an employee looks
  // here for the operator, and in the next for the cashier, whom no sale names.
  speed_orders_list:
    'orders (order_time, id, status, employee_id, table_id, member_id, order_no, operator_id)',
  speed_orders_cashier: 'orders (cashier_id) WHERE cashier_id IS NOT NULL',
  // The money of a shift or a period.
  speed_payments_paid: 'payment_transactions (pay_time) WHERE pay_time IS NOT NULL',
  speed_payments_refunded: 'payment_transactions (refund_time) WHERE refund_time IS NOT NULL',
  // The coupons used in a period.
  speed_member_coupons_used: 'member_coupons (used_at) WHERE used_at IS NOT NULL',
  // The cashier's search, which has to look at every member; a sale changes none of these columns.
  speed_members_search: 'members (status, name, id, phone)',
  // Any page of the print history and its count, under any filter, without a look at the rows.
  speed_print_history: 'print_history (created_at, id, status, printer_id)',
  ...syncIndexes,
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
