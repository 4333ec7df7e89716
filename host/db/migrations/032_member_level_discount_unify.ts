import type { Connection } from '@/host/db/connection'
import { change, logOf } from './helpers'

const log = logOf('032')

/** Brings discounts that were stored in tenths (9.5) to fractions of the price (0.95). */
export function up(db: Connection): void {
  const [levels, members] = ['member_levels', 'members'].map((table) =>
    // A discount of 9 is a whole number, and a whole-number division would make it 0.
    change(db, `UPDATE ${table} SET discount = ROUND(discount / 10.0, 2) WHERE discount > 1`),
  )
  log(`✓ 折扣统一为小数：等级 ${levels} 条、会员 ${members} 条`)
  const renamed = change(
    db,
    `UPDATE members SET level = (SELECT name FROM member_levels WHERE id = members.level_id)
      WHERE level_id IS NOT NULL`,
  )
  log(`✓ 会员等级名称已刷新 ${renamed} 条`)
}
