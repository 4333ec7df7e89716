/*
 * Takes each rule editor through a full round: fields to row, row to database, and back to fields.
 * `save` does one pass the way an editor would, and `expectStored` adds a second pass without
 * changes to show that opening and saving a rule alters nothing but its time stamp. The remaining
 * cases cover the text that announces a gift, gift types that the editor can't make, and the
 * refusals.
 */
import { beforeEach, expect, test } from 'vitest'
import type { Connection } from '@/host/db/connection'
import { migratedDatabase, queryRowsOf, runStatements } from '@/testing/database'
import {
  fullGiftForm,
  fullReduceForm,
  memberDayForm,
  secondHalfForm,
  timeDiscountForm,
  type Hours,
  type Scope,
} from './activityForms'
import { getFullGiftDescription } from './promotionMatches'
import { couponForm, readChoices, rechargeGiftForm, type RuleForm } from './ruleForms'
import { readRules, saveRule, type Rule, type RuleKind } from './rules'

/**
 * One above 2^53, so it survives only as a string; as a number it would become 9007199254740992
 * and name another dish.
 */
const large = '9007199254740993'
const now = '2026-03-05 14:20:00'
const hours: Hours = { dates: ['2026-03-01', '2026-03-31'], window: [null, null], weekdays: [6, 0] }
/**
 * Both lists are filled whatever the type, so the stored row shows which of them the form went by.
 */
const scope = (type: string, categoryIds = [901], dishIds = [large]): Scope => ({
  type,
  categoryIds,
  dishIds,
})
let db: Connection

beforeEach(() => {
  db = migratedDatabase()
  // Dish 2 is not on offer and dish 4 has no category, so category 901 must come down to the large
  // id and dish 1.
  db.exec(`INSERT INTO dish_categories (id, name) VALUES (901, '茶饮');
           INSERT INTO dishes (id, name, price, category_id, status) VALUES
             (1, '绿茶', 8, 901, 1), (2, '沽清', 8, 901, 0), (${large}, '奶茶', 9, 901, 1), (4, '面', 9, NULL, 1)`)
})

/** Saves through the form, and answers the row or the form's refusal. */
async function save<Kind extends RuleKind, Fields>(
  form: RuleForm<Kind, Fields>,
  changes: Partial<Fields>,
  stored?: Rule<Kind>,
) {
  const fields = { ...form.fieldsOf(stored ?? {}), ...changes }
  // The refusal is thrown before anything is written, and its text is what the last test matches.
  const problem = form.problem?.(fields)
  if (problem) throw new Error(problem)
  const row = form.rowOf(fields, await readChoices(queryRowsOf(db)))
  runStatements(db, [saveRule(form.kind, stored?.id, row, now)])
  // The newest rule comes first, so after an insert this is the row just added.
  return (await readRules(queryRowsOf(db), form.kind))[0]
}

/** The row is stored as expected, and saving it again as it opens changes nothing. */
async function expectStored<Kind extends RuleKind, Fields>(
  form: RuleForm<Kind, Fields>,
  changes: Partial<Fields>,
  expected: object,
) {
  const stored = await save(form, changes)
  expect(stored).toMatchObject(expected)
  // An insert leaves `updated_at` to the column's default and only an update writes `now`. For
  // tables without that column `stamp` is false, and spreading false adds nothing.
  const stamp = 'updated_at' in stored && { updated_at: now }
  expect(await save(form, {}, stored)).toEqual({ ...stored, ...stamp })
}

test('each kind is stored in the form that the cashier reads, and opens as it was saved', async () => {
  // Coupons are listed by `created_at` first, so a template with a later stamp than `now` would be
  // returned in place of the saved one.
  db.exec('DELETE FROM coupons')
  await expectStored(
    couponForm,
    { condition_amount: null, stackable: true },
    { type: 'discount', discount_value: 9, condition_amount: 0, stackable: 1, created_at: now },
  )
  await expectStored(rechargeGiftForm, { gift_type: 'points' }, { gift_value: '{"points":100}' })
  // A reduction of 99.99 still passes, while the refusals below include one of 100.
  await expectStored(
    fullReduceForm,
    { period: [now, '2026-03-31 23:59:59'], scope: scope('dish'), reduce_amount: 99.99 },
    { dish_ids: `["${large}"]`, start_time: now, end_time: '2026-03-31 23:59:59' },
  )
  await expectStored(
    timeDiscountForm,
    { hours: { ...hours, window: ['14:00', '17:00'] }, scope: scope('category') },
    { weekdays: '[6,0]', scope_ids: '[901]', end_date: '2026-03-31', end_time: '17:00' },
  )
  // A rate of 0 is a real value and must not be replaced by a default when the rule is opened
  // again. The category is stored along with the dishes it stands for.
  await expectStored(
    secondHalfForm,
    { hours, scope: scope('category'), discount_rate: 0 },
    { dish_ids: `["${large}",1]`, category_ids: '[901]', start_time: null, discount_rate: 0 },
  )
  await expectStored(
    memberDayForm,
    { day_type: 'monthly', days: [1, 15], levelIds: [2, 3], scope: scope('all') },
    { day_value: '1,15', member_levels: '[2,3]', scope_ids: '[]', discount_value: 0.9 },
  )
  await expectStored(
    fullGiftForm,
    { gift: { dish_id: large, coupon_id: null, points: 100, gift_name: '' }, gift_quantity: null },
    {
      gift_value: `{"dish_id":"${large}","coupon_id":null,"points":100,"gift_name":""}`,
      gift_quantity: 1,
      start_date: null,
    },
  )
})

test('a full gift is announced by its name, and as many points as are booked', async () => {
  const gift = { dish_id: large, coupon_id: null, points: 50, gift_name: '' }
  const describe = async (gift_type: string) =>
    getFullGiftDescription(await save(fullGiftForm, { gift_type, gift, gift_quantity: 2 }))
  // The quantity of 2 multiplies the dish but not the points, which stay at 50. The dish's name is
  // read along by `readRules`, as the saved `gift_name` is blank.
  expect([await describe('dish'), await describe('points')]).toEqual(['奶茶 x2', '50积分'])
})

test('a recharge gift that the editor does not offer stays as it is', async () => {
  db.exec(`INSERT INTO recharge_gifts (recharge_amount, gift_type, gift_value)
           VALUES (100, 'dish', '{"dish_name":"凉菜"}')`)
  const [stored] = await readRules(queryRowsOf(db), 'recharge')
  // The form fills in a cash amount of 10 and 100 points for this row, so `rowOf` has to leave out
  // both gift columns or the dish would be overwritten.
  expect(await save(rechargeGiftForm, { recharge_amount: 200 }, stored)).toEqual({
    ...stored,
    recharge_amount: 200,
  })
})

// The attempts are functions so that they run after `beforeEach` has set `db`. Only the first
// problem is reported, so later cases pass valid `hours` to get beyond the check of dates. A
// window from 22:00 to 02:00 is refused because no time of day is both after its start and before
// its end.
test.each<[string, () => Promise<unknown>]>([
  [
    '减免金额必须小于门槛金额',
    () => save(fullReduceForm, { period: [now, now], reduce_amount: 100 }),
  ],
  ['请选择活动日期', () => save(timeDiscountForm, {})],
  ['请选择适用星期', () => save(timeDiscountForm, { hours: { ...hours, weekdays: [] } })],
  ['请选择适用分类', () => save(timeDiscountForm, { hours, scope: scope('category', []) })],
  ['必须晚于', () => save(secondHalfForm, { hours: { ...hours, window: ['22:00', '02:00'] } })],
  ['同时填写', () => save(secondHalfForm, { hours: { ...hours, window: ['22:00', null] } })],
  ['请选择参与活动的菜品', () => save(secondHalfForm, { hours })],
  ['请选择会员日的星期', () => save(memberDayForm, {})],
  ['请选择赠送的优惠券', () => save(fullGiftForm, { gift_type: 'coupon' })],
])('a rule that could never apply is refused: %s', (problem, attempt) =>
  expect(attempt()).rejects.toThrow(problem),
)
