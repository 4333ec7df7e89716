import { expect, test } from 'vitest'
import { tillAndOffice } from '@/testing/till'

const BIG = '1900000000000000001'
const UNSENT = '云端已删除但本地有未同步修改，待人工处理'

async function tillWithDish() {
  const till = await tillAndOffice()
  await till.pullRows({
    dish: [{ id: BIG, name: '米饭', price: 2 }],
    combo_package: [{ id: 20, name: '套餐', price: 9 }],
    combo_package_item: [{ id: 30, comboId: 20, dishId: BIG }],
  })
  return { ...till, deleteDish: () => till.pullRows({}, { dish: [BIG] }) }
}

test("a clean dish goes out of its combos, and a dish that was never bound isn't meant", async () => {
  const { db, sync, pullRows, rows, marks } = await tillWithDish()
  db.exec("INSERT INTO dishes (id, name, price, local_modified) VALUES (5, '自建', 1, -1)")
  expect(await pullRows({}, { dish: [BIG, 5, 6] })).toMatchObject({ appliedCount: 1 })
  expect(rows('SELECT id FROM dishes')).toEqual([{ id: 5 }])
  expect(marks('combo_package_items')).toEqual([])
  expect(rows('SELECT status FROM combo_packages')).toEqual([{ status: 0 }])
  expect(sync.journal.lastFailures).toMatchObject([
    { name: '套餐', reason: '有菜品已被云端删除，已停用，请调整后再启用' },
  ])
})

test('a combo that lost a dish comes back with the next dish, and is named until then', async () => {
  const { sync, deleteDish, pullRows, row } = await tillWithDish()
  const state = () => [
    row('SELECT status FROM combo_packages').status,
    sync.getFailures().map(({ note }) => note),
  ]
  const halted = [0, ['parked:combo_package:20']]
  await deleteDish()
  expect(state()).toEqual(halted)
  await pullRows({ combo_package: [{ id: 20, name: '套餐', price: 8, status: 1, version: 2 }] })
  expect(state()).toEqual(halted)
  await pullRows({
    dish: [{ id: 11, name: '面条', price: 2 }],
    combo_package_item: [{ id: 31, comboId: 20, dishId: 11 }],
  })
  expect(state()).toEqual([1, []])
  for (const status of [0, 1]) {
    await pullRows({ combo_package: [{ id: 20, status }] })
    expect(state()).toEqual([status, []])
  }
})

test('a category goes together with its combos', async () => {
  const { pullRows, rows, reasons } = await tillAndOffice()
  await pullRows({
    category: [{ id: 80, name: '套餐专区' }],
    combo_package: [{ id: 20, name: '套餐', price: 9, categoryId: 80 }],
  })
  await pullRows({}, { category: [80], combo_package: [20] })
  expect([rows('SELECT id FROM dish_categories WHERE id = 80'), reasons()]).toEqual([[], []])
})

test('a dish with local changes is parked, however often the deletion comes', async () => {
  const { db, deleteDish, marks, reasons, isUpToDate } = await tillWithDish()
  db.exec('UPDATE dishes SET stock = 3')
  for (let round = 0; round < 3; round++) {
    await deleteDish()
    expect([marks('dishes'), reasons(), isUpToDate()]).toEqual([[-2], [UNSENT], true])
  }
  db.exec('UPDATE dishes SET local_modified = -1')
  await deleteDish()
  expect(marks('dishes')).toEqual([])
})

test('a dish that is referred to is parked with its combo lines, and goes once it is free', async () => {
  const { db, deleteDish, marks, reasons } = await tillWithDish()
  db.exec(`INSERT INTO stock_checks (id, check_no) VALUES (1, 'PD1');
    INSERT INTO stock_check_items (check_id, dish_id, dish_name, system_stock) VALUES (1, ${BIG}, '米饭', 1)`)
  for (let round = 0; round < 2; round++) {
    await deleteDish()
    expect([marks('dishes'), marks('combo_package_items')]).toEqual([[-2], [0]])
    expect(reasons()).toEqual([expect.stringContaining('删除受阻（本机仍有引用）')])
  }
  db.exec('DELETE FROM stock_checks')
  await deleteDish()
  expect(marks('dishes')).toEqual([])
})

test('a member does not take along a transaction that head office has not got', async () => {
  const { db, pullRows, marks, reasons } = await tillAndOffice()
  await pullRows({ member: [{ id: BIG, phone: '138' }] })
  db.exec("INSERT INTO member_transactions (member_id, type, amount) VALUES (1, 'recharge', 100)")
  await pullRows({}, { member: [BIG] })
  expect([marks('members'), marks('member_transactions'), reasons()]).toEqual([[-2], [1], [UNSENT]])
})

test('whoever pays in after his deletion goes up, though that is told once more', async () => {
  const { db, pullRows, pushed } = await tillAndOffice()
  await pullRows({ member: [{ id: BIG, phone: '138' }] })
  db.exec("INSERT INTO orders (order_no, member_id) VALUES ('A1', 1)")
  await pullRows({}, { member: [BIG] })
  db.exec('UPDATE members SET balance = 100')
  await pullRows({}, { member: [BIG] })
  expect(await pushed()).toMatchObject({ member: [{ data: { balance: 100 } }] })
})

test('a dish that was sold here goes up no more, until head office has it again', async () => {
  const { db, deleteDish, pullRows, pushed, marks, reasons } = await tillWithDish()
  db.exec('UPDATE dishes SET stock = 3')
  await deleteDish()
  db.exec('UPDATE dishes SET status = 0')
  expect(await pushed()).not.toHaveProperty('dish')
  db.exec('UPDATE dishes SET stock = 2')
  expect(await pushed()).not.toHaveProperty('dish')
  await deleteDish()
  expect([marks('dishes'), reasons()]).toEqual([[-2], []])

  await pullRows({ dish: [{ id: BIG, name: '米饭', price: 2 }] })
  expect(await pushed()).toMatchObject({ dish: [{ id: BIG, data: { status: 0, stock: 2 } }] })
})

test.each([
  ['edited', 'UPDATE dishes SET price = 3'],
  ['deleted', 'DELETE FROM dishes'],
])('a dish that was sold here is named until somebody has %s it', async (_, handling) => {
  const { db, sync, deleteDish, pullRows } = await tillWithDish()
  const told = () => sync.getFailures().map(({ name, reason }) => [name, reason])
  db.exec('DELETE FROM combo_packages; UPDATE dishes SET stock = 3')
  await deleteDish()
  expect(told()).toEqual([['米饭', UNSENT]])
  db.exec("UPDATE dishes SET stock = 2, updated_at = 'later'")
  await pullRows({})
  await pullRows({})
  expect(told()).toEqual([['米饭', UNSENT]])
  db.exec(handling)
  expect(told()).toEqual([])
  // The overlap brings the deletion again, and it must not undo the decision.
  await deleteDish()
  expect(told()).toEqual([])
})

test('a dish that is sold out already needs nobody', async () => {
  const { db, sync, deleteDish } = await tillWithDish()
  db.exec('DELETE FROM combo_packages; UPDATE dishes SET status = 0, stock = 3')
  await deleteDish()
  expect(sync.getStatus().hasFailures).toBe(false)
  db.exec('UPDATE dishes SET stock = 2')
  await sync.push()
  expect(sync.getStatus().hasFailures).toBe(false)
})

test.each([
  ['dish', 'a dish that was sold here', 'UPDATE dishes SET stock = 3'],
  [
    'member',
    'a member with orders',
    "INSERT INTO orders (order_no, member_id) SELECT 'A1', id FROM members",
  ],
])('%s: %s can only be seen to', async (type, _, work) => {
  const { db, sync, pullRows, marks } = await tillAndOffice()
  await pullRows({ [type]: [{ id: BIG, name: '王', phone: '138', price: 1 }] })
  db.exec(work)
  await pullRows({}, { [type]: [BIG] })
  const [{ note }, ...others] = sync.getFailures()
  expect(others).toEqual([])
  sync.closeNote(note!)
  expect(sync.getStatus().hasFailures).toBe(false)
  // The overlap brings the deletion again.
  await pullRows({}, { [type]: [BIG] })
  expect(sync.getStatus().hasFailures).toBe(false)
  expect(marks(`${type}${type === 'dish' ? 'es' : 's'}`)).toEqual([-2])
})
