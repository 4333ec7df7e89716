/*
 * Checks how the dish editor saves, against a database set up anew before each test. `edit` plays
 * the user: it opens the stored dish, changes a copy and returns the function that saves it.
 * Because saving is separate, a test can alter the database in between, as a second window or a
 * sale would. The outcome is read back from the tables, mainly to see that a save touches nothing
 * the user left alone.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { Connection } from '@/host/db/connection'
import { migratedDatabase, queryRowsOf, runStatements } from '@/testing/database'
import type { DishRow } from './dishes'
import { createDish, dishFields, updateDish, type DishFields } from './dishForm'
import { saleWindowProblem, type TimePeriod } from './saleWindows'
import { ensureDefaults, loadSpecGroups, newSpecGroup, newSpecItem } from './specForm'

/**
 * This id and the next are odd and above 2^53, so they are exact only as text; as a number this
 * one would end in 992.
 */
const tea = '9007199254740993'
const sizes = '9007199254740995'
const now = '2026-03-01 10:00:00'

let db: Connection
const rows = (sql: string) => db.prepare(sql).all()
const stored = () => db.prepare('SELECT * FROM dishes WHERE id = ?').get<DishRow>(tea)!
const specs = () => ({
  groups: rows('SELECT * FROM dish_spec_groups'),
  items: rows('SELECT * FROM dish_spec_items'),
})
/**
 * One text per item, as dish id, group and item, which shows at once whether each found its right
 * parent.
 */
const names = () =>
  rows(
    `SELECT dish_id || ' ' || group_name || ' ' || item_name AS name
     FROM dish_spec_items i JOIN dish_spec_groups g ON g.id = i.group_id ORDER BY g.id, i.id`,
  ).map(({ name }) => name)

// The dish has one group with two items on sale and a third at status 0. The rows are at -1 in
// `local_modified`, so a test can see which of them a save has touched.
beforeEach(() => {
  db = migratedDatabase()
  db.exec(`
    INSERT INTO dishes (id, name, category_id, price, stock, spec_mode, tags, time_limit)
    VALUES (${tea}, '奶茶', 1, 12, NULL, 'multi', '["旧标签"]',
      '[{"times":[{"start":"08:00","end":"11:00"}],"dateRange":null}]');
    INSERT INTO dish_spec_groups (id, server_id, dish_id, group_name, local_modified)
    VALUES (${sizes}, ${sizes}, ${tea}, '杯型', -1);
    INSERT INTO dish_spec_items (id, server_id, group_id, item_name, status, local_modified)
    VALUES (1, 1, ${sizes}, '中杯', 1, -1), (2, 2, ${sizes}, '大杯', 1, -1),
      (3, 3, ${sizes}, '特大杯', 0, -1)`)
})

/** Opens the editor, and answers its saving. */
async function edit(change: (fields: DishFields) => unknown) {
  const opened = {
    ...dishFields(stored()),
    spec_groups: await loadSpecGroups(queryRowsOf(db), tea),
  }
  // A deep copy, because the groups are nested: a change that reached `opened` too would leave
  // `updateDish` no difference to find.
  const fields = structuredClone(opened)
  change(fields)
  ensureDefaults(fields.spec_groups, opened.spec_groups)
  // Nothing runs until the returned function is called.
  return () => runStatements(db, updateDish(tea, opened, fields, now))
}

test('a new dish gets its groups and each group its items, among ids above 2^53', () => {
  const group = (name: string) => {
    // The spaces around the name must be gone in the stored row.
    const made = newSpecGroup(0, ` ${name} `, '甲')
    return { ...made, items: [...made.items, { ...newSpecItem(1), item_name: '乙' }] }
  }
  const fields = { ...dishFields(), name: '咖啡', category_id: 1, price: 20, spec_mode: 'multi' }
  runStatements(db, createDish({ ...fields, spec_groups: [group('糖'), group('冰')] }))
  // The first three names belong to the dish of the set-up. The new dish takes the next id,
  // 9007199254740993 + 1, and the items must hang on their own group, not all on the latest one.
  expect(names().slice(3)).toEqual(
    ['糖 甲', '糖 乙', '冰 甲', '冰 乙'].map((name) => `9007199254740994 ${name}`),
  )
})

test('an edit writes what the user changed, and no more', async () => {
  const save = await edit((fields) => (fields.description = '现煮'))
  // Stands for changes made elsewhere while the editor is open. The user touched neither field, so
  // the save must not put back the old price and stock.
  db.exec('UPDATE dishes SET price = 14, stock = 3')
  const before = { dish: stored(), specs: specs() }
  save()
  expect(stored()).toEqual({ ...before.dish, description: '现煮', updated_at: now })
  expect(specs()).toEqual(before.specs)
})

test("head office's items stay in place: the changed one is updated, the removed one goes", async () => {
  const save = await edit(({ spec_groups: [{ items }] }) => {
    // Index 1 is the large size only as long as the medium one is still there, so the price is set
    // before the removal.
    items[1].price_diff = 4
    items.splice(0, 1)
    items.push({ ...newSpecItem(2), item_name: '小杯' })
  })
  save()
  // The removed item's row is gone and the remaining ones keep their `server_id`. Only the changed
  // and the new item are marked with 1; the item at status 0 and the group move from -1 to 0.
  expect(rows('SELECT server_id, price_diff, status, local_modified FROM dish_spec_items')).toEqual(
    [
      { server_id: 2, price_diff: 4, status: 1, local_modified: 1 },
      { server_id: 3, price_diff: 0, status: 0, local_modified: 0 },
      { server_id: null, price_diff: 0, status: 1, local_modified: 1 },
    ],
  )
  expect(specs().groups).toMatchObject([{ id: sizes, local_modified: 0 }])
})

test('only a group that has to be answered gets a default', async () => {
  const noDefault = (is_required: number) => {
    // The two groups differ only in `is_required`, and both start without a default, so the 1
    // expected below can only come from `ensureDefaults`.
    const group = { ...newSpecGroup(1, '配料', '珍珠'), is_required }
    group.items[0].is_default = 0
    return group
  }
  const save = await edit(({ spec_groups }) => spec_groups.push(noDefault(0), noDefault(1)))
  save()
  expect(rows("SELECT is_default FROM dish_spec_items WHERE item_name = '珍珠'")).toEqual([
    { is_default: 0 },
    { is_default: 1 },
  ])
})

test("two windows that save the store's own groups leave them once", async () => {
  const add = await edit(({ spec_groups }) => {
    spec_groups[0].items.push({ ...newSpecItem(3), item_name: '小杯' })
    spec_groups.push(newSpecGroup(1, '配料', '珍珠'))
  })
  add()
  const once = names()
  // Both windows are opened before the first one saves, so the second saves over rows that were
  // written after it had read them.
  for (const save of [await edit(() => {}), await edit(() => {})]) save()
  expect(names()).toEqual(once)
  // Three items from the set-up and the two just added.
  expect(once).toHaveLength(5)
})

// The dish is in `single` mode here while its groups are still stored. Renaming it must leave
// them, and only the explicit choice of `none` deletes them.
test('groups go when the user picks "none", not when a dish of another mode is saved', async () => {
  db.exec("UPDATE dishes SET spec_mode = 'single'")
  const rename = await edit((fields) => (fields.name = '红茶'))
  rename()
  expect([stored().spec_mode, names().length]).toEqual(['single', 3])
  const strip = await edit((fields) =>
    Object.assign(fields, { spec_mode: 'none', spec_groups: [] }),
  )
  strip()
  expect(specs()).toEqual({ groups: [], items: [] })
})

// A window lacking its start or end is dropped. If that leaves a period without windows, the
// period goes too, and with no period left the column becomes null.
test.each([
  [[{ start: '08:00', end: null }], null],
  [
    [
      { start: null, end: '09:00' },
      { start: '17:00', end: '20:30' },
    ],
    '[{"dateRange":null,"times":[{"start":"17:00","end":"20:30"}]}]',
  ],
])('of the sale windows %j the complete ones are kept', async (times, time_limit) => {
  const save = await edit((fields) => (fields.time_periods[0].times = times))
  save()
  expect(stored().time_limit).toBe(time_limit)
})

// Each row holds the dates, the window and a part of the expected message, or `undefined` if the
// window is fine. A window can't run past midnight, so 11:00 to 04:00 is answered with two, and an
// end at 00:00 with 23:59. `9:00` to `20:30` must pass although `9:00` sorts after `20:30` as
// text.
test.each([
  [null, ['08:00', null], '需同时填写开始和结束时间'],
  [null, ['11:00', '04:00'], '改为 11:00 至 23:59 和 00:00 至 04:00 两个时段'],
  [null, ['11:00', '00:00'], '改为 11:00 至 23:59'],
  [null, ['00:00', '00:00'], '改为 00:00 至 23:59'],
  [['2026-03-01', '2026-03-31'], [null, null], '请为日期 2026-03-01 至 2026-03-31 填写可售时段'],
  [null, [null, null], undefined],
  [['2026-03-01', '2026-03-31'], ['9:00', '20:30'], undefined],
])('on the dates %j the sale window %j is refused: %s', (dateRange, [start, end], problem) => {
  const periods = [{ dateRange: dateRange as TimePeriod['dateRange'], times: [{ start, end }] }]
  const found = saleWindowProblem(periods)
  if (problem) expect(found).toContain(problem)
  else expect(found).toBeUndefined()
})

test('a period that came without windows is shown, and gone once the sale is no longer limited', async () => {
  // The stored period lacks `times` altogether; the editor must show an empty list for it.
  db.exec(`UPDATE dishes SET time_limit = '[{"dateRange":["2026-03-01","2026-03-31"]}]'`)
  const save = await edit((fields) => {
    expect(fields.time_periods).toEqual([{ dateRange: ['2026-03-01', '2026-03-31'], times: [] }])
    fields.time_limit_enabled = false
  })
  save()
  expect(stored().time_limit).toBeNull()
})

test('unreadable lists count as empty, and a deleted dish is no success', async () => {
  // The warnings about unreadable JSON are expected here and kept out of the test output.
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // The first value isn't valid JSON, while the other two are valid but no lists; all three must
  // come out as empty lists.
  db.exec(`UPDATE dishes SET tags = '[', detail_images = '{}', time_limit = '"x"'`)
  expect(dishFields(stored())).toMatchObject({ tags: [], detail_images: [], time_periods: [] })
  const save = await edit(() => {})
  // Even a save without changes must fail once the row is gone, so that the user isn't told it
  // worked.
  db.exec('DELETE FROM dishes')
  expect(save).toThrow('记录不存在或已删除')
})
