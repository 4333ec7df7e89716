/*
 * Gives member coupons a number and a copy of their template's terms, then marks those without a
 * server id for upload. The order matters: the columns come first, and the numbers are written
 * before the unique index is built on them.
 */
import type { Connection } from '@/host/db/connection'
import { couponNoPrefix } from './couponNo'
import { addColumns, change, logOf } from './helpers'
import { fillUpdatedAt } from './sync'

const log = logOf('041')

export function up(db: Connection): void {
  addColumns(db, log, 'member_coupons', {
    coupon_no: 'TEXT',
    coupon_name: 'TEXT',
    coupon_type: 'TEXT',
    discount_value: 'REAL',
    condition_amount: 'REAL',
    stackable: 'INTEGER',
    updated_at: 'TEXT',
  })
  const prefix = couponNoPrefix(db)
  // The row id makes the number unique under one prefix: id 42 gives the prefix followed by
  // 00000042. An id of more than eight digits is printed in full, not cut.
  const numbered = change(
    db,
    "UPDATE member_coupons SET coupon_no = ? || printf('%08d', id) WHERE coupon_no IS NULL",
    prefix,
  )
  log(`✓ 已为 ${numbered} 张会员券编号（前缀 ${prefix}）`)
  // An issued coupon keeps its face when its template changes.
  change(
    db,
    `UPDATE member_coupons
      SET (coupon_name, coupon_type, discount_value, condition_amount, stackable) = (
        SELECT name, type, discount_value, condition_amount, stackable
        FROM coupons WHERE coupons.id = member_coupons.coupon_id)
      WHERE coupon_name IS NULL`,
  )
  fillUpdatedAt(db, 'member_coupons', 'used_at, created_at')
  db.exec(`CREATE UNIQUE INDEX IF NOT EXISTS uk_member_coupons_coupon_no
    ON member_coupons (coupon_no)`)
  // IS NOT also matches a NULL sync_status, which a plain <> would leave out.
  const queued = change(
    db,
    `UPDATE member_coupons SET local_modified = 1, sync_status = 'pending'
      WHERE server_id IS NULL AND local_modified = 0 AND sync_status IS NOT 'pending'`,
  )
  log(`✓ ${queued} 张会员券等待上传`)
}
