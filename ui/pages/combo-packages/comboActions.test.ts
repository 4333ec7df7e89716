/*
 * Checks who may edit or delete a combo, and that saving keeps its dishes and choices, against a
 * database opened anew for each test. Messages are replaced by a module whose list, told, shows
 * what the user would have read. Several ids are too large for a JavaScript number, so they have
 * to pass through all steps as text.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { Connection } from '@/host/db/connection'
import { told } from '@/testing/messages'
import { openPageBridge } from '@/testing/pageBridge'
import { dbQuery } from '@/ui/core/database'
import { useUserStore } from '@/ui/core/staff/user'
import {
  comboDish,
  comboFields,
  describeComboDish,
  loadComboList,
  loadPickableDishes,
  newPlainDishes,
  readComboDishes,
} from '@/ui/lib/menu/combos'
import { deleteCombo, mayEdit, saveCombo } from './comboActions'

vi.mock('element-plus', () => import('@/testing/messages'))

/**
 * This is 2^53 + 1, which a number would round to 9007199254740992.
 */
const big = '9007199254740993'

let db: Connection
beforeEach(() => {
  db = openPageBridge()
  // The list of permissions is empty, so the role alone has to grant the rights.
  useUserStore().setUser({ id: 1, username: 'a', name: '张', role: '老板', permissions: [] })
})

// A combo without a server id can be deleted. With one, both store ids must be known and equal;
// the third row differs by 1 only, and would match if the ids were compared as numbers.
test.each([
  [null, null, null, true],
  [5, big, big, true],
  [5, '9007199254740992', big, false],
  [5, null, big, false],
  [5, big, null, false],
])('server id %s of store %s, in store %s: deleted %s', async (serverId, storeId, own, deleted) => {
  db.prepare(
    "INSERT INTO combo_packages (name, price, server_id, store_id) VALUES ('午餐', 1, ?, ?)",
  ).run(serverId, storeId)
  db.prepare("INSERT OR REPLACE INTO sync_config (key, value) VALUES ('storeId', ?)").run(own)
  const [combo] = await loadComboList(dbQuery)
  expect(await deleteCombo(combo, vi.fn())).toBe(deleted)
  expect(await loadComboList(dbQuery)).toHaveLength(deleted ? 0 : 1)
})

test("another till's combo is edited there", async () => {
  // Its store is this store, 42, so it can be deleted here, yet editing is refused.
  db.exec(`INSERT INTO combo_packages (id, name, price, server_id, store_id) VALUES (${big}, '午餐', 1, ${big}, 42);
    INSERT INTO sync_config (key, value) VALUES ('storeId', '42')`)
  const [combo] = await loadComboList(dbQuery)
  expect([mayEdit(combo), await deleteCombo(combo, vi.fn())]).toEqual([false, true])
})

test('a combo keeps its dishes with their choices, and its name to itself', async () => {
  // Two leftovers must not show up: the size with status 0, and the group of a dish whose
  // spec_mode is none.
  db.exec(`
    INSERT INTO combo_packages (id, name, price) VALUES (${big}, '午餐', 1);
    INSERT INTO dishes (id, name, price, spec_mode) VALUES (1, '茶', 10.1, 'multi'), (2, '饭', 2, 'none');
    INSERT INTO dish_spec_groups (id, dish_id, group_name) VALUES (1, 1, '杯型'), (2, 2, '旧规格');
    INSERT INTO dish_spec_items (id, group_id, item_name, price_diff, status)
    VALUES (1, 1, '已停售', 0, 0), (${big}, 1, '大杯', 0.2, 1)`)
  const [tea, rice] = await loadPickableDishes(dbQuery)
  const dishes = [comboDish(tea, tea.groups[0].items), ...newPlainDishes([], [rice])]
  // Rice is already among the dishes, so picking it again adds nothing.
  expect([rice.groups, newPlainDishes(dishes, [rice])]).toEqual([[], []])

  expect(await saveCombo(null, comboFields({ name: '午餐' }, dishes))).toBe(false)
  expect(told).toEqual(['已存在同名套餐「午餐」，请修改名称'])
  await saveCombo(null, comboFields({ name: '晚餐' }, dishes))
  const [dinner] = await loadComboList(dbQuery)
  expect(await readComboDishes(dbQuery, dinner.id)).toEqual(dishes)
  expect(dishes[0].spec_selections).toContain(`"item_id":"${big}"`)
  // 10.1 + 0.2 gives 10.299999999999999 in floating point, so the price has to be rounded.
  expect(describeComboDish(dishes[0])).toEqual({ specText: '大杯', unitPrice: 10.3 })

  // Saving under its own name is no clash, and the new list of dishes replaces the old one.
  expect(await saveCombo(dinner, comboFields(dinner, dishes.slice(1)))).toBe(true)
  expect(await readComboDishes(dbQuery, dinner.id)).toEqual(dishes.slice(1))
})
