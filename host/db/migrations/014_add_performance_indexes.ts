/*
 * Adds indexes to tables that must already exist, since SQLite rejects an index on an unknown
 * table. The statements are built from a map of index name to table and columns.
 */
import type { Connection } from '@/host/db/connection'
import { logOf } from './helpers'

const log = logOf('014')

/**
 * Column order matters: orders (status, pay_time) serves a search for one status within a span of
 * pay times, but hardly one by pay_time alone, which has its own index.
 */
const indexes = {
  idx_payment_method_status: 'payment_transactions (pay_method, status)',
  idx_payment_status_created: 'payment_transactions (status, created_at)',
  idx_member_gifts_member_id: 'member_gifts (member_id)',
  idx_member_gifts_member_status: 'member_gifts (member_id, status)',
  idx_member_gifts_expire_at: 'member_gifts (expire_at)',
  idx_member_gifts_status: 'member_gifts (status)',
  idx_member_gifts_status_expire: 'member_gifts (status, expire_at)',
  idx_shifts_employee_id: 'shifts (employee_id)',
  idx_shifts_status: 'shifts (status)',
  idx_shifts_employee_status: 'shifts (employee_id, status)',
  idx_shifts_start_time: 'shifts (start_time)',
  idx_orders_pay_time: 'orders (pay_time)',
  idx_orders_status_pay_time: 'orders (status, pay_time)',
  idx_orders_is_suspended: 'orders (is_suspended)',
  idx_members_status_total_consume: 'members (status, total_consume DESC)',
  idx_members_status_points: 'members (status, points DESC)',
  idx_dishes_stock_enabled_stock: 'dishes (stock_enabled, stock)',
  idx_member_coupons_status_expire: 'member_coupons (status, expire_at)',
  idx_reservations_status_time: 'table_reservations (status, reservation_time)',
}

export function up(db: Connection): void {
  log('开始添加性能优化索引...')
  for (const [index, columns] of Object.entries(indexes)) {
    // IF NOT EXISTS compares the name only. Changed columns under an old name have no effect where
    // that index exists.
    db.exec(`CREATE INDEX IF NOT EXISTS ${index} ON ${columns}`)
    log(`✓ ${index}`)
  }
}
