import { couponNoSql } from '@/common/couponNo'

/** Numbers the coupons whose insert stands directly before it in the same transaction list. */
export const couponNoAssignSql = `
UPDATE member_coupons
SET coupon_no = ${couponNoSql}
WHERE id > (SELECT last_insert_rowid() - changes()) AND id <= last_insert_rowid()
  AND coupon_no IS NULL`
