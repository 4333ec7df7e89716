/**
 * Numbers the coupons whose insert stands directly before it in the same transaction list.
 * `printf` reads the settings as integers and only widens them, so long ids stay whole.
 */
export const couponNoAssignSql = `
UPDATE member_coupons
SET coupon_no = 'CP'
  || printf('%05d', COALESCE(CAST((SELECT value FROM sync_config WHERE key = 'storeId') AS INTEGER), 0))
  || printf('%02d', COALESCE(CAST((SELECT value FROM sync_config WHERE key = 'deviceNo') AS INTEGER), 0))
  || printf('%08d', id)
WHERE id > (SELECT last_insert_rowid() - changes()) AND id <= last_insert_rowid()
  AND coupon_no IS NULL`
