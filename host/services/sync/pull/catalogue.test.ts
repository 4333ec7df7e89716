import { expect, test } from 'vitest'
import { openTill, tillAndOffice } from '@/testing/till'

const BIG = '1900000000000000001'

test('a new row takes nulls, a clean one passes over them, and a dirty one keeps its own', async () => {
  const { db, pullRows, row } = await tillAndOffice()
  const rule = () =>
    row(
      'SELECT id, name, stackable, status, dish_ids, version, local_modified FROM full_reduce_activities',
    )
  const amounts = { conditionAmount: 100, reduceAmount: 10 }
  await pullRows({
    activity: [{ id: BIG, name: '满减', ...amounts, stackable: null, dishIds: [BIG] }],
  })
  const first = { id: BIG, name: '满减', stackable: null, status: 1, dish_ids: `["${BIG}"]` }
  expect(rule()).toEqual({ ...first, version: 1, local_modified: 0 })

  await pullRows({ activity: [{ id: BIG, name: null, stackable: true, version: 2 }] })
  expect(rule()).toEqual({ ...first, stackable: 1, version: 2, local_modified: 0 })

  db.exec('UPDATE full_reduce_activities SET status = 0')
  await pullRows({ activity: [{ id: BIG, name: '新名', status: 1, version: 3 }] })
  expect(rule()).toEqual({ ...first, stackable: 1, status: 0, version: 3, local_modified: 1 })
})

test("head office's units and tags take the seeded ones of their names", async () => {
  const { pullRows, row, rows, isUpToDate } = await tillAndOffice()
  const tag = row('SELECT id, name FROM dish_tags')
  await pullRows({ unit: [{ id: BIG, name: '份' }], dish_tag: [{ id: BIG, name: tag.name }] })
  expect(isUpToDate()).toBe(true)
  expect(rows("SELECT server_id FROM units WHERE name = '份'")).toEqual([{ server_id: BIG }])
  expect(row('SELECT id, name FROM dish_tags WHERE server_id = ?', BIG)).toEqual(tag)
})

test('a child whose parent comes later holds the watermark; one whose parent is gone does not', async () => {
  const { office, sync, rows, reasons, pullRows, isUpToDate } = await tillAndOffice()
  const children = {
    dish_spec_group: [{ id: 20, dishId: 10, groupName: '辣度' }],
    dish_spec_item: [{ id: 30, groupId: 20, itemName: '微辣' }],
    stock_adjustment: [{ id: 40, dishId: 10 }],
    combo_package_item: [{ id: 50, comboId: 60, dishId: 10 }],
    member_transaction: [{ id: 70, memberId: 80 }],
    member_coupon: [{ id: 71, memberId: 80 }],
    member_gift: [{ id: 72, memberId: 80, giftType: 'dish' }],
  }
  await pullRows(children)
  expect(reasons()).toHaveLength(7)
  expect(isUpToDate()).toBe(true)

  const dish = { id: 10, data: { name: '水煮鱼', price: 1 } }
  const group = { id: 20, data: children.dish_spec_group[0] }
  office.answer(
    'pull',
    { changes: { dish_spec_group: [group] }, hasMore: true },
    { changes: { dish: [dish] }, serverTime: 'later' },
  )
  await sync.pull()
  expect(sync.config.lastSyncTime).not.toBe('later')
  await pullRows(children)
  expect(rows('SELECT item_name FROM dish_spec_items')).toEqual([{ item_name: '微辣' }])
})

test("a dish that was sold from keeps its stock and takes head office's new price", async () => {
  const { office, db, sync, row } = await tillAndOffice()
  const id = office.add('dish', { name: '米饭', price: 2, stock: 10, status: 1 })
  await sync.pull()
  db.exec('UPDATE dishes SET stock = 0, status = 0')
  office.change(id, { price: 3, stock: 99 })
  await sync.pull()
  expect(row('SELECT id, price, stock, status, version, local_modified FROM dishes')).toEqual({
    id,
    price: 3,
    stock: 0,
    status: 0,
    version: 2,
    local_modified: 1,
  })
})

test('a price typed here survives the overlap and the echo of the last push', async () => {
  const { office, db, sync, row } = await tillAndOffice()
  const id = office.add('dish', { name: '米饭', price: 2, categoryId: 1 })
  await sync.pull()
  for (const price of [5, 6]) {
    db.exec(`UPDATE dishes SET price = ${price}`)
    office.change(id, { name: `米饭${price}` })
    await sync.pull()
    expect(row('SELECT name, price FROM dishes')).toEqual({ name: `米饭${price}`, price })
    await sync.push()
  }
  expect(office.rows('dish')[0].data.price).toBe(6)
})

test("a till's own dish and combo are bound when they come back, and reach the other till", async () => {
  const { office, ...first } = await tillAndOffice()
  const second = openTill(office)
  first.db.exec(`
    INSERT INTO dishes (id, name, price) VALUES (7, '私房菜', 30);
    INSERT INTO combo_packages (id, name, price) VALUES (3, '单人餐', 35);
    INSERT INTO combo_package_items (combo_id, dish_id, quantity) VALUES (3, 7, 2)`)
  second.db.exec("INSERT INTO dishes (id, name, price) VALUES (7, '另一道', 1)")
  await first.sync.syncCycle()
  await first.sync.syncCycle()
  const [dishId, comboId] = ['dish', 'combo_package'].map((type) => office.rows(type)[0].id)
  office.add('dish_spec_group', { dishId, groupName: '辣度' })
  await first.sync.pull()
  await second.sync.pull()

  const items = 'SELECT combo_id, dish_id, quantity FROM combo_package_items'
  expect(first.rows('SELECT id, server_id FROM dishes')).toEqual([{ id: 7, server_id: dishId }])
  expect(first.rows(items)).toEqual([{ combo_id: 3, dish_id: 7, quantity: 2 }])
  expect(first.rows('SELECT dish_id FROM dish_spec_groups')).toEqual([{ dish_id: 7 }])
  expect(second.rows('SELECT name FROM dishes ORDER BY id')).toEqual([
    { name: '另一道' },
    { name: '私房菜' },
  ])
  expect(second.rows(items)).toEqual([{ combo_id: comboId, dish_id: dishId, quantity: 2 }])
  expect([first.isUpToDate(), second.isUpToDate()]).toEqual([true, true])

  second.db.exec('UPDATE combo_packages SET status = 0')
  expect(await second.pushed(['combo_package'])).toEqual({})
  first.db.exec('UPDATE combo_packages SET price = 40')
  await first.sync.push()
  await second.sync.pull()
  expect(second.rows('SELECT price, status FROM combo_packages')).toEqual([
    { price: 40, status: 0 },
  ])
})

test.each([
  ['before it was bound', 'push', 1],
  ['after it was bound', 'syncCycle', 0],
] as const)('no echo brings back a dish that was deleted %s', async (_, before, leftUpThere) => {
  const { office, db, sync, rows } = await tillAndOffice()
  db.exec("INSERT INTO dishes (name, price) VALUES ('私房菜', 30)")
  await sync[before]()
  db.exec('DELETE FROM dishes')
  await sync.pull()
  await sync.pull()
  await sync.syncCycle()
  expect(rows('SELECT id FROM dishes')).toEqual([])
  expect(office.rows('dish')).toHaveLength(leftUpThere)
})

test('a combo that is edited before its echo arrives still goes up', async () => {
  const { office, db, sync, marks } = await tillAndOffice()
  db.exec("INSERT INTO combo_packages (name, price) VALUES ('单人餐', 35)")
  await sync.push()
  db.exec('UPDATE combo_packages SET price = 36')
  await sync.pull()
  await sync.push()
  expect(office.rows('combo_package').map(({ data }) => data.price)).toEqual([36])
  expect(marks('combo_packages')).toEqual([0])
})

test("what is in another till's own category arrives without one", async () => {
  const { office, ...first } = await tillAndOffice()
  const second = openTill(office)
  first.db.exec(`
    INSERT INTO dish_categories (id, name) VALUES (77, '私房');
    INSERT INTO dishes (name, price, category_id) VALUES ('私房菜', 30, 77);
    INSERT INTO combo_packages (name, price, category_id) VALUES ('单人餐', 35, 77)`)
  await first.sync.syncCycle()
  await second.sync.pull()
  expect(second.isUpToDate()).toBe(true)
  second.db.exec('UPDATE dishes SET stock = 5')
  await second.sync.push()
  await first.sync.pull()

  const categories =
    'SELECT category_id FROM dishes UNION ALL SELECT category_id FROM combo_packages'
  expect(second.rows(categories)).toEqual([{ category_id: null }, { category_id: null }])
  expect(first.rows(categories)).toEqual([{ category_id: 77 }, { category_id: 77 }])
})

test('a dish whose category comes on a later page gets it at the next pull', async () => {
  const { office, sync, rows } = await tillAndOffice()
  office.rules.pageSize = 1
  const categoryId = office.add('category', { name: '新分类' })
  office.add('dish', { name: '米饭', price: 2, categoryId })
  office.advance(60)
  office.change(categoryId, { sort: 1 })
  await sync.pull()
  await sync.pull()
  expect(rows('SELECT category_id FROM dishes')).toEqual([{ category_id: categoryId }])
})
