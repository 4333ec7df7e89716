/*
 * Runs the issuing and numbering statements against a migrated database, first without a store or
 * till configured and then with both. Coupons numbered earlier must keep their numbers after that
 * change.
 */
import { expect, test } from 'vitest'
import { migratedDatabase, runStatements } from '@/testing/database'
import { couponNoAssignSql } from './couponNumbers'

test('coupons are numbered by store, till and their own id, and never again', () => {
  const db = migratedDatabase()
  db.exec(`INSERT INTO members (id, phone, name) VALUES (901, '13800000000', '王芳');
           INSERT INTO coupons (id, name, type, discount_value) VALUES (901, '代金券', 'cash', 5)`)
  const issue = { sql: 'INSERT INTO member_coupons (member_id, coupon_id) VALUES (901, 901)' }
  const number = { sql: couponNoAssignSql }
  runStatements(db, [issue, number, issue, number])
  const configure = db.prepare('INSERT OR REPLACE INTO sync_config (key, value) VALUES (?, ?)')
  configure.run('storeId', '9007199254740993')
  configure.run('deviceNo', '1')
  // The second numbering still covers row 3, but finds its number set and leaves it. The store id
  // is beyond 2^53, so it must stay exact.
  runStatements(db, [issue, number, number])
  expect(db.prepare('SELECT coupon_no FROM member_coupons ORDER BY id').all()).toEqual([
    { coupon_no: 'CP000000000000001' },
    { coupon_no: 'CP000000000000002' },
    { coupon_no: 'CP90071992547409930100000003' },
  ])
})
