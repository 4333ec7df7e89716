/*
 * Adds points deduction columns to orders, deletes one setting and moves the vouchers of
 * member_gifts with status 0 into member_coupons. The new coupons share one template, which
 * systemTemplate finds or creates, and take their value from amountOf. A voucher whose value is
 * not a positive number stays where it is.
 */
import type { Id } from '@/common/id'
import type { Connection } from '@/host/db/connection'
import { couponNoPrefix } from './couponNo'
import { addColumns, change, logOf } from './helpers'

const log = logOf('052')

const templateName = '充值赠送抵扣券'

interface Voucher {
  id: Id
  member_id: Id
  gift_value: string | null
  expire_at: string | null
  created_at: string | null
}

/** A voucher's yuan stand in a JSON object or by themselves. */
function amountOf(giftValue: string | null): number {
  // The text 20 is valid JSON without an amount and is read by the last line. NULL and empty text
  // make JSON.parse throw and end as 0, which the caller refuses.
  try {
    const { amount } = JSON.parse(giftValue ?? '')
    // Number would turn blank text into 0, so a blank amount stays text and is not taken.
    const inObject = typeof amount === 'string' && amount.trim() ? Number(amount) : amount
    if (typeof inObject === 'number' && !Number.isNaN(inObject)) return inObject
  } catch {
    // Plain text, read below.
  }
  return Number(giftValue)
}

function systemTemplate(db: Connection): Id {
  // MIN gives one row even when nothing matches, with a NULL id, so the result of get is present.
  // With several matches the lowest id wins.
  const find = () =>
    db
      .prepare("SELECT MIN(id) AS id FROM coupons WHERE name = ? AND type = 'cash'")
      .get<{ id: Id | null }>(templateName)!.id
  if (find() === null) {
    change(
      db,
      `INSERT INTO coupons
          (name, type, condition_amount, discount_value, valid_days, stackable, status)
        VALUES (?, 'cash', 0, 0, 30, 0, 0)`,
      templateName,
    )
  }
  const id = find()
  // Without a template the coupons would refer to nothing, so the move does not start.
  if (id === null) throw new Error('[Migration 052] 系统券模板落位失败')
  return id
}

export function up(db: Connection): void {
  addColumns(db, log, 'orders', {
    points_deduction_amount: 'REAL DEFAULT 0',
    points_used: 'INTEGER DEFAULT 0',
  })
  const deleted = change(db, "DELETE FROM settings WHERE key = 'points_rate'")
  if (deleted > 0) log(`✓ 已删除 ${deleted} 条废弃设置 points_rate`)

  const template = systemTemplate(db)
  log(`✓ 系统券模板 #${template}`)
  const prefix = couponNoPrefix(db)
  const vouchers = db
    .prepare(
      `SELECT id, member_id, gift_value, expire_at, created_at FROM member_gifts
        WHERE gift_type = 'voucher' AND status = 0`,
    )
    .all<Voucher>()
  let moved = 0
  let skipped = 0
  for (const { id, member_id, gift_value, expire_at, created_at } of vouchers) {
    const amount = amountOf(gift_value)
    // Refuses NaN and infinity as well as zero and negative amounts.
    if (!Number.isFinite(amount) || amount <= 0) {
      console.warn(
        `[Migration 052] ⚠ member_gifts#${id} gift_value 无法解析（${gift_value}），跳过搬迁`,
      )
      skipped++
      continue
    }
    const coupon = db
      .prepare(
        `INSERT INTO member_coupons
            (member_id, coupon_id, status, expire_at, coupon_name, coupon_type, discount_value,
              condition_amount, stackable, created_at)
          VALUES (?, ?, 0, ?, ?, 'cash', ?, 0, 0, ?)`,
      )
      .run(
        member_id,
        template,
        expire_at || null,
        `¥${amount}抵扣券（充值赠送）`,
        amount,
        created_at || null,
      )
    // The number is built from the row's id, which is known only after the insert.
    change(
      db,
      `UPDATE member_coupons SET coupon_no = ? || printf('%08d', id)
        WHERE id = ? AND coupon_no IS NULL`,
      prefix,
      coupon.lastInsertRowid,
    )
    // Status 2 takes the voucher out of the query above, so another run does not move it twice.
    change(db, 'UPDATE member_gifts SET status = 2 WHERE id = ? AND status = 0', id)
    moved++
  }
  if (vouchers.length > 0) {
    log(`✓ 存量 voucher 搬迁 ${moved} 张 → member_coupons（跳过 ${skipped} 张解析失败）`)
  }
}
