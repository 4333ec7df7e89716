/*
 * Runs listing and exchange of points items against a migrated database that is set up anew before
 * each test. `load` and `exchange` share `db` and the fixed time `at`, so day limits and expiry
 * dates don't depend on when the tests run. The refusal cases change the database between listing
 * and exchange, so that the guards in the SQL have to stop it.
 */
import { beforeEach, expect, test } from 'vitest'
import type { Connection } from '@/host/db/connection'
import { migratedDatabase, queryRowsOf, runStatements } from '@/testing/database'
import {
  exchangeObstacle,
  exchangeStatements,
  loadExchangeItems,
  type ExchangeItem,
} from './pointsExchange'

/**
 * 2^53 + 1, which a JavaScript number would round to 9007199254740992; a step that turned the id
 * into a number would miss the coupon template.
 */
const template = '9007199254740993'
const at = new Date(2026, 2, 5, 14, 20)
let db: Connection

const all = (table: string) => db.prepare(`SELECT * FROM ${table}`).all()
const load = () => loadExchangeItems(queryRowsOf(db), 1, at)
const exchange = (item: ExchangeItem, no = 'PXG1') =>
  runStatements(db, exchangeStatements({ memberId: 1, no, at, operatorId: null }, item))
const setItem = (change: string) => `UPDATE points_exchange_items SET ${change}`
const taken = (memberId: number, time: string, status = 1) =>
  `INSERT INTO points_exchange_records (member_id, item_id, points_used, status, created_at)
   VALUES (${memberId}, 7, 100, ${status}, '${time}')`

// Level 2 gets a `server_id` unlike its id, so a test can tell which of the two a rule means. The
// coupon template is at status 0 and has to be issued all the same.
beforeEach(() => {
  db = migratedDatabase()
  db.exec(`
    DELETE FROM points_exchange_items;
    UPDATE member_levels SET server_id = 9007199254740995 WHERE id = 2;
    INSERT INTO members (id, phone, points, balance, level_id) VALUES (1, '1', 250, 8, 2), (2, '2', 0, 0, 1);
    INSERT INTO coupons (id, name, type, discount_value, valid_days, status)
    VALUES (${template}, '五元券', 'cash', 5, 30, 0);
    INSERT INTO points_exchange_items
      (id, server_id, name, type, type_id, points_required, stock, limit_per_member, limit_per_day, local_modified)
    VALUES (7, 7, '五元券', 'coupon', ${template}, 100, 2, 2, 2, -1)`)
})

test('points buy a coupon, and the item stays open to head office', async () => {
  exchange((await load()).items[0])
  expect(await load()).toMatchObject({
    points: 150,
    items: [{ stock: 1, exchanged_count: 1, my_count: 1, today_count: 1, local_modified: 0 }],
  })
  const [coupon] = all('member_coupons')
  expect(coupon).toMatchObject({
    coupon_id: template,
    discount_value: 5,
    expire_at: '2026-04-04 14:20:00',
    coupon_no: 'CP000000000000001',
  })
  const remark = '积分兑换-五元券（PXG1）'
  expect(all('points_exchange_records')).toMatchObject([{ coupon_id: coupon.id, remark }])
  expect(all('member_transactions')).toMatchObject([
    { type: 'points_deduct', amount: 0, balance: 8, points: -100, remark },
  ])
})

test("head office's item gives the coupon of that id up there", async () => {
  // Coupon 8 now carries in `server_id` the number that the other coupon has as its id. The item
  // has a `server_id` itself, so its `type_id` must lead to coupon 8.
  db.exec(`UPDATE coupons SET name = '同号的券';
    INSERT INTO coupons (id, server_id, name, type) VALUES (8, ${template}, '总部券', 'cash')`)
  exchange((await load()).items[0])
  expect(all('member_coupons')).toMatchObject([{ coupon_id: 8, coupon_name: '总部券' }])
})

test('a template without days gives a lasting coupon, and an endless stock stays so', async () => {
  db.exec(`UPDATE coupons SET valid_days = 0; ${setItem('stock = -1')}`)
  exchange((await load()).items[0])
  db.exec(setItem("type = 'gift', name = '杯子'"))
  exchange((await load()).items[0], 'PXG2')
  expect(all('member_coupons')).toMatchObject([{ expire_at: null }])
  expect(all('member_gifts')).toMatchObject([
    { gift_name: '杯子', gift_value: '{"description":"","points":100}', status: 0 },
  ])
  expect((await load()).items).toMatchObject([{ stock: -1, exchanged_count: 2 }])
})

const withdrawn = '兑换失败：商品已下架、已过有效期或超出限兑次数'

// Each row holds a change, the label expected after reloading and the error expected for the stale
// item. `undefined` means the item has left the list, null that it is still listed without an
// obstacle. Member 2's exchange at midnight uses up the day's limit for member 1 too.
test.each([
  [setItem('status = 0'), undefined, withdrawn],
  [setItem('local_modified = -2'), undefined, withdrawn],
  [setItem("end_date = '2026-03-04'"), undefined, withdrawn],
  [`${taken(1, '2026-01-01 10:00:00')}; ${setItem('limit_per_member = 1')}`, '已达限兑', withdrawn],
  [`${taken(2, '2026-03-05 00:00:00')}; ${setItem('limit_per_day = 1')}`, '今日已罄', withdrawn],
  [setItem('stock = 0'), '已兑完', '兑换失败：库存不足'],
  ['UPDATE members SET points = 99', '积分不足', '积分不足或会员已注销，兑换失败'],
  ['UPDATE members SET status = 0', null, '积分不足或会员已注销，兑换失败'],
  ['DELETE FROM coupons', null, '券模板不存在或已删除，兑换失败'],
])('after %s elsewhere nothing is exchanged', async (change, label, reason) => {
  const [listed] = (await load()).items
  db.exec(change)
  const before = await load()
  expect(() => exchange(listed)).toThrow(reason)
  // The guard for points fails after the record was inserted and the stock reduced, so this holds
  // only if the whole run is undone.
  expect(await load()).toEqual(before)
  expect(before.items[0] && exchangeObstacle(before.items[0], before.points)).toBe(label)
})

test("cancelled exchanges and yesterday's use up no limit of the day", async () => {
  db.exec(`${taken(1, '2026-03-05 09:00:00', 4)}; ${taken(2, '2026-03-04 23:59:59')};
           ${setItem("limit_per_member = 1, limit_per_day = 1, end_date = '2026-03-05'")}`)
  exchange((await load()).items[0])
  expect((await load()).points).toBe(150)
})

// A rule with a `server_id` lists levels by head office's ids, so `[2]` misses the level whose own
// id is 2. An empty or unreadable list shuts nobody out.
test.each([
  ['[9007199254740995]', 7, 2, true],
  ['[2]', 7, 2, false],
  ['[2]', null, 2, true],
  ['["3"]', 7, 3, true],
  ['[2,3]', 7, null, false],
  ['[]', 7, null, true],
  ['[', 7, 2, true],
])('levels %s of rule %s admit level %s: %s', async (levels, serverId, levelId, admitted) => {
  db.prepare(setItem('member_levels = ?, server_id = ?')).run(levels, serverId)
  db.prepare('UPDATE members SET level_id = ?').run(levelId)
  expect((await load()).items).toHaveLength(Number(admitted))
})
