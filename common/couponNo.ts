/** How the names begin of templates that only hold what another till has granted. */
export const ARCHIVED_COUPON = '云端存档券#'

/**
 * The number of a row of `member_coupons`, unique across the chain's stores and tills.
 * `printf` reads the settings as integers and only widens them, so long ids stay whole.
 */
export const couponNoSql = `'CP'
  || printf('%05d', COALESCE(CAST((SELECT value FROM sync_config WHERE key = 'storeId') AS INTEGER), 0))
  || printf('%02d', COALESCE(CAST((SELECT value FROM sync_config WHERE key = 'deviceNo') AS INTEGER), 0))
  || printf('%08d', id)`
