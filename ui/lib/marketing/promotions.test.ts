/*
 * Checks that promotions, coupons and the points setting are read from SQLite as a till must apply
 * them at a given moment. Rows go in as raw SQL through `db`, and the loaders read the same
 * database through `query`. The cases fix the filters by time and status, the order of each list,
 * the translation of head office ids into local ones, and the fallbacks for blank or malformed
 * values.
 */
import { beforeEach, expect, test } from 'vitest'
import type { QueryRows } from '@/common/sql'
import { migratedDatabase, queryRowsOf } from '@/testing/database'
import {
  loadFullGiftActivities,
  loadFullReduceActivities,
  loadMemberCoupons,
  loadMemberDayActivities,
  loadPointsDeductionConfig,
  loadTimeDiscounts,
} from './promotions'
import { giverOf, readRules } from './rules'

let db: ReturnType<typeof migratedDatabase>
let query: QueryRows

// Every case starts from its own database. The four activity tables are emptied because the
// expectations compare whole lists, where a row left by the migrations would show up.
beforeEach(() => {
  db = migratedDatabase()
  query = queryRowsOf(db)
  db.exec(`DELETE FROM full_reduce_activities; DELETE FROM time_discounts;
           DELETE FROM member_day_activities; DELETE FROM full_gift_activities`)
})

test('only what runs now is loaded, in the order in which it is tried', async () => {
  db.exec(`
    INSERT INTO full_reduce_activities (name, condition_amount, reduce_amount, start_time, end_time, status)
    VALUES ('小', 100, 10, NULL, NULL, 1), ('大', 300, 40, '2026-03-01 00:00:00', '2026-03-01 12:00:00', 1),
      ('过', 500, 90, NULL, '2026-03-01 11:59:59', 1), ('停', 400, 50, NULL, NULL, 0);
    INSERT INTO time_discounts (name, discount_rate, start_date, end_date, start_time, end_time, status)
    VALUES ('晚市', 0.7, NULL, NULL, '17:00', '20:00', 1), ('九折', 0.9, NULL, NULL, NULL, NULL, 1),
      ('午市', 0.8, '2026-03-01', '2026-03-01', '11:00', '12:00', 1);
    INSERT INTO member_day_activities (name, day_type, day_value, discount_value)
    VALUES ('周一', 'weekly', '1', 0.7), ('周日', 'weekly', '6, 0,', 0.8), ('一号', 'monthly', '1,15', 0.9);
    INSERT INTO coupons (id, name, type, status)
    VALUES (9007199254740993, '券', 'cash', 1), (901, '停用券', 'cash', 0);
    INSERT INTO full_gift_activities (name, condition_amount, gift_type, gift_value)
    VALUES ('送券', 100, 'coupon', '{"coupon_id":"9007199254740993"}'),
      ('送停用券', 200, 'coupon', '{"coupon_id":901}'), ('送积分', 300, 'points', '{')`)
  // Months count from 0, so this is noon on 1 March 2026: a Sunday (day 0) and the first of the
  // month, which both kinds of member day depend on.
  const names = async (load: (query: QueryRows, moment: Date) => Promise<{ name: string }[]>) =>
    (await load(query, new Date(2026, 2, 1, 12))).map(({ name }) => name)
  // Bounds are inclusive: '大' ends at exactly 12:00:00 and still runs, while '过' ended one second
  // before. The higher threshold comes first, 300 before 100.
  expect(await names(loadFullReduceActivities)).toEqual(['大', '小'])
  expect(await names(loadTimeDiscounts)).toEqual(['午市', '九折'])
  // The day list '6, 0,' must give 6 and 0 only. Its empty last piece is dropped before
  // conversion, since `Number('')` is 0 and would turn any trailing comma into a Sunday.
  expect(await names(loadMemberDayActivities)).toEqual(['周日', '一号'])
  // The broken JSON of '送积分' does no harm, because only coupon gifts have their coupon's status
  // looked up. The id 9007199254740993 is text in the JSON, as a JavaScript number would round it
  // to ...992.
  expect(await names(loadFullGiftActivities)).toEqual(['送积分', '送券'])
})

test("head office's rules reach the dishes and coupons that have another id here", async () => {
  const cloud = '1900000000000000001'
  db.exec(`
    INSERT INTO dishes (id, server_id, name, price) VALUES
      (901, ${cloud}, '私房菜', 33), (902, 8, '春卷', 9), (8, NULL, '同号的菜', 9);
    INSERT INTO coupons (id, server_id, name, type, status) VALUES
      (8, NULL, '同号的券', 'cash', 0), (902, 8, '总部券', 'cash', 1);
    INSERT INTO time_discounts (name, discount_rate, scope_type, scope_ids, server_id) VALUES
      ('八折', 0.8, 'dish', '["${cloud}"]', 1), ('坏', 0.9, 'dish', '["${cloud}', 2),
      ('本店', 0.95, 'dish', '["${cloud}"]', NULL);
    INSERT INTO full_reduce_activities (name, condition_amount, reduce_amount, dish_ids, server_id)
      VALUES ('满减', 100, 10, '["${cloud}",7]', 1);
    INSERT INTO full_gift_activities (name, condition_amount, gift_type, gift_value, server_id)
      VALUES ('满赠', 100, 'dish', '{"dish_id":"${cloud}"}', 1), ('再赠', 9, 'dish', '{"dish_id":8}', 1),
        ('赠券', 8, 'coupon', '{"coupon_id":8}', 1), ('本店', 7, 'coupon', '{"coupon_id":8}', NULL)`)
  const discounts = await loadTimeDiscounts(query)
  // Only the first list is translated. The malformed one keeps its text, because an empty list
  // would admit every dish, and the store's own rule already uses local ids.
  expect(discounts.map(({ scope_ids }) => scope_ids)).toEqual([
    '[901]',
    `["${cloud}`,
    `["${cloud}"]`,
  ])
  expect(await loadFullReduceActivities(query)).toMatchObject([{ dish_ids: '[901,7]' }])
  // The same id 8 means coupon 902 in a head office rule and coupon 8 in a local one. SQL finds
  // `gift_name` from the stored id, so it has to agree with the id rewritten afterwards.
  expect(await readRules(query, 'fullgift')).toMatchObject([
    { gift_value: '{"coupon_id":8}', gift_name: '同号的券' },
    { gift_value: '{"coupon_id":902}', gift_name: '总部券' },
    { gift_value: '{"dish_id":902}', gift_name: '春卷' },
    { gift_value: '{"dish_id":901}', gift_name: '私房菜' },
  ])
  const offered = await loadFullGiftActivities(query)
  expect(offered.map(({ name }) => name)).toEqual(['满赠', '再赠', '赠券'])
  // Coupon 8 is switched off, which hides '本店' from the offers above, yet its giver is still
  // found: `giverOf` looks at the rule's status, not the coupon's.
  const givers = [await giverOf(query, 902), await giverOf(query, 8)]
  expect(givers).toEqual(['满赠活动「赠券」', '满赠活动「本店」'])
})

test('a coupon keeps the face it was issued with, an old one takes that of its template', async () => {
  db.exec(`
    INSERT INTO members (id, phone, name) VALUES (901, '13800000000', '王芳');
    INSERT INTO coupons (id, name, type, discount_value, condition_amount) VALUES (901, '新面', 'cash', 5, 50);
    INSERT INTO member_coupons (id, member_id, coupon_id, status, expire_at, coupon_name, coupon_type, discount_value)
    VALUES (1, 901, 901, 0, NULL, NULL, NULL, NULL), (2, 901, 901, 0, '2026-03-01 12:00:00', '旧面', 'cash', 8),
      (3, 901, 901, 0, '2026-03-01 11:59:59', NULL, NULL, NULL), (4, 901, 901, 1, NULL, NULL, NULL, NULL)`)
  // Each column falls back by itself: coupon 2 keeps its own name and value of 8 but takes the
  // condition of 50 from the template. It expires at this very second and still counts.
  expect(await loadMemberCoupons(query, 901, new Date(2026, 2, 1, 12))).toMatchObject([
    { id: 2, name: '旧面', discount_value: 8, condition_amount: 50 },
    { id: 1, name: '新面', discount_value: 5, condition_amount: 50 },
  ])
})

// Only '1' and 'true' of these switch points on. A ratio of 0, a word or a blank gives 100.
test.each([
  ['1', '50', true, 50],
  ['true', '0', true, 100],
  ['false', 'viele', false, 100],
  ['yes', '', false, 100],
])('points: enable_points %s with ratio %s', async (enabled, ratio, isOn, points) => {
  const set = db.prepare('INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)')
  set.run('enable_points', enabled)
  set.run('points_deduction_ratio', ratio)
  expect(await loadPointsDeductionConfig(query)).toEqual({ enabled: isOn, ratio: points })
})
