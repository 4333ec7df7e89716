/*
 * Runs whole tills against a simulated head office and checks what pulls make of dishes, combos,
 * categories, units and rules. Rows come down either straight through pullRows or by way of
 * office.add and office.change followed by a pull. Plain SQL on the till's database plays the part
 * of the staff, so its place between the pulls and pushes is what each test is about. Some tests
 * open a second till on the same office, to see what one till's rows become at the other.
 */
import { expect, test } from 'vitest'
import { openConnection } from '@/host/db/connection'
import { openTill, tillAndOffice } from '@/testing/till'

/**
 * Above 2 ** 53, so it would lose its last digit as a JavaScript number; it has to come through as
 * text.
 */
const BIG = '1900000000000000001'

test('a new row takes nulls, a later one passes over them, and what is off here stays off', async () => {
  const { db, pullRows, row } = await tillAndOffice()
  const rule = () =>
    row(
      'SELECT id, name, stackable, status, dish_ids, version, local_modified FROM full_reduce_activities',
    )
  const amounts = { conditionAmount: 100, reduceAmount: 10 }
  // `status` is not sent and still reads 1 afterwards, while the null for `stackable` is stored,
  // as the row is new.
  await pullRows({
    activity: [{ id: BIG, name: '满减', ...amounts, stackable: null, dishIds: [BIG] }],
  })
  const first = { id: BIG, name: '满减', stackable: null, status: 1, dish_ids: `["${BIG}"]` }
  expect(rule()).toEqual({ ...first, version: 1, local_modified: 0 })

  // The null name leaves the old one standing, and `true` is stored as 1.
  await pullRows({ activity: [{ id: BIG, name: null, stackable: true, version: 2 }] })
  expect(rule()).toEqual({ ...first, stackable: 1, version: 2, local_modified: 0 })

  db.exec('UPDATE full_reduce_activities SET status = 0')
  // The new name is taken although the row was changed here, but the 1 does not switch the rule on
  // again. The row keeps its local mark.
  await pullRows({ activity: [{ id: BIG, name: '新名', status: 1, version: 3 }] })
  expect(rule()).toEqual({
    ...first,
    name: '新名',
    stackable: 1,
    status: 0,
    version: 3,
    local_modified: 1,
  })
})

test('a rule and a combo that were switched here still change and go with head office', async () => {
  const { office, db, sync, rows } = await tillAndOffice()
  const rule = office.add('activity_time_discount', { name: '八折', discountRate: 0.8 })
  const combo = office.add('combo_package', { name: '双人餐', price: 88 })
  const category = office.add('category', { name: '川菜', sort: 1 })
  await sync.pull()
  // The rule is switched off and on again, so it ends as it was pulled; the combo stays off, and
  // the category gets a sort of its own.
  db.exec(`
    UPDATE time_discounts SET status = 0;
    UPDATE time_discounts SET status = 1;
    UPDATE combo_packages SET status = 0;
    UPDATE dish_categories SET sort = 9`)

  office.advance(60)
  office.change(rule, { discountRate: 0.9, status: 0 })
  office.change(combo, { price: 99, status: 1 })
  office.change(category, { name: '湘菜', sort: 2 })
  await sync.pull()
  // The rule's status is back at what head office sent, so nothing of the till's stands against
  // the new 0.
  expect(rows('SELECT discount_rate, status FROM time_discounts')).toEqual([
    { discount_rate: 0.9, status: 0 },
  ])
  // The price follows head office, while the "off" that was set here outlasts its 1.
  expect(rows('SELECT price, status FROM combo_packages')).toEqual([{ price: 99, status: 0 }])
  // Field by field again: the name was not touched here and changes, the sort was typed here and
  // stays 9.
  expect(rows('SELECT name, sort FROM dish_categories WHERE id = ?', category)).toEqual([
    { name: '湘菜', sort: 9 },
  ])

  office.advance(60)
  for (const id of [rule, combo, category]) office.remove(id)
  await sync.pull()
  // A deletion at head office wins over the local edits. The condition on server_id belongs to the
  // last SELECT only, because the seeded categories are the store's own and remain.
  expect(
    rows(`SELECT id FROM time_discounts UNION ALL SELECT id FROM combo_packages
      UNION ALL SELECT id FROM dish_categories WHERE server_id IS NOT NULL`),
  ).toEqual([])
  expect(sync.journal.lastFailures).toEqual([])
})

test('only an "off" that was set here outlasts that of head office', async () => {
  const { db, pullRows, row } = await tillAndOffice()
  const rule = { id: BIG, name: '八折', discountRate: 0.8 }
  // Pulls the rule as off and then as on, and gives the status that the till shows after each.
  const followed = async () => {
    const seen = []
    for (const status of [0, 1]) {
      await pullRows({ activity_time_discount: [{ ...rule, status }] })
      seen.push(row('SELECT status FROM time_discounts').status)
    }
    return seen
  }
  // This first round only brings the rule in; its result is not looked at.
  await followed()
  db.exec('UPDATE time_discounts SET status = 0; UPDATE time_discounts SET status = 1')
  expect(await followed()).toEqual([0, 1])
  db.exec('UPDATE time_discounts SET status = 0')
  // Now the "off" is the till's own, so the 1 in the second pull changes nothing.
  expect(await followed()).toEqual([0, 0])
})

test('a gift that was exchanged here is in stock again only when head office has more', async () => {
  const { db, pullRows, row } = await tillAndOffice()
  const gift = { id: BIG, name: '杯子', type: 'gift', pointsRequired: 10 }
  const stockAfter = async (stock: number, exchangedCount: number) => {
    await pullRows({ points_exchange_item: [{ ...gift, stock, exchangedCount }] })
    return row('SELECT stock FROM points_exchange_items').stock
  }
  await stockAfter(1, 0)
  // One exchange at the till: the last piece is gone, and head office has not heard of it yet.
  db.exec('UPDATE points_exchange_items SET stock = 0, exchanged_count = 1, local_modified = -1')
  // Head office still says 1 with none exchanged. Taking that over would put the piece that was
  // handed out back in stock.
  expect(await stockAfter(1, 0)).toBe(0)
  // Here head office has counted the exchange itself, and both sides agree on 0.
  expect(await stockAfter(0, 1)).toBe(0)
  // With the same count of exchanges the stock has risen from 0 to 5, so these are new pieces. The
  // two steps after it follow head office as well, down to -1 and up to 3.
  expect(await stockAfter(5, 1)).toBe(5)
  expect(await stockAfter(-1, 1)).toBe(-1)
  expect(await stockAfter(3, 1)).toBe(3)
})

test("head office's small ids meet none of the store's own rows", async () => {
  const { db, pullRows, pushed, rows, isUpToDate } = await tillAndOffice()
  // Ids 1 and 2 are in use here for dishes and categories. Both discounts say `[2]`, but the first
  // is the store's own and means its category 2, while the second has a server_id and means head
  // office's category 2.
  db.exec(`
    INSERT INTO dishes (id, name, price, category_id) VALUES (1, '鱼', 1, 1), (2, '面', 1, 2);
    INSERT INTO time_discounts (name, discount_rate, scope_type, scope_ids, server_id) VALUES
      ('凉菜八折', 0.8, 'category', '[2]', NULL), ('火锅八折', 0.8, 'category', '[2]', 2)`)
  await pullRows({
    category: [
      { id: 1, name: '热菜' },
      { id: 2, name: '火锅' },
    ],
    unit: [
      { id: 2, name: '份' },
      { id: 1, name: '扎' },
    ],
    dish: [{ id: 2, name: '虾', price: 2, categoryId: 2 }],
    dish_spec_group: [{ id: 1, dishId: 2, groupName: '辣度' }],
  })
  expect(isUpToDate()).toBe(true)
  // `menu` is declared further down, which works because the test bodies run only after the module
  // has been evaluated.
  expect(rows(menu)).toEqual([
    { name: '虾', category: '火锅' },
    { name: '面', category: '凉菜' },
    { name: '鱼', category: '热菜' },
  ])
  // The same `[2]` has ended in two different categories, each the one that its rule meant.
  expect(
    rows(`SELECT t.name, c.name AS category
      FROM time_discounts t JOIN dish_categories c ON c.id = scope_ids ->> 0 ORDER BY t.id`),
  ).toEqual([
    { name: '凉菜八折', category: '凉菜' },
    { name: '火锅八折', category: '火锅' },
  ])
  // dishId 2 is head office's 虾, not the store's own 面, which has the local id 2.
  expect(rows('SELECT name FROM dishes JOIN dish_spec_groups ON dish_id = dishes.id')).toEqual([
    { name: '虾' },
  ])
  expect(rows('SELECT name FROM units WHERE server_id > 0 ORDER BY server_id')).toEqual([
    { name: '扎' },
    { name: '份' },
  ])
  // What goes up has to carry ids that head office knows: 热菜 exists there as 1, but 凉菜 does not,
  // so 面 goes without a category rather than with a 2 that would mean 火锅.
  const { dish } = await pushed()
  expect(dish.map(({ data }) => [data.name, data.categoryId])).toEqual([
    ['鱼', '1'],
    ['面', null],
  ])
})

test("head office's units and tags take the seeded ones of their names", async () => {
  const { pullRows, row, rows, isUpToDate } = await tillAndOffice()
  const tag = row('SELECT id, name FROM dish_tags')
  await pullRows({ unit: [{ id: BIG, name: '份' }], dish_tag: [{ id: BIG, name: tag.name }] })
  expect(isUpToDate()).toBe(true)
  expect(rows("SELECT server_id FROM units WHERE name = '份'")).toEqual([{ server_id: BIG }])
  // The seeded row keeps its local id and is only bound by server_id, so whatever refers to it
  // here stays valid.
  expect(row('SELECT id, name FROM dish_tags WHERE server_id = ?', BIG)).toEqual(tag)
})

test('a child whose parent comes later holds the watermark; one whose parent is gone does not', async () => {
  const { office, sync, rows, reasons, pullRows, isUpToDate } = await tillAndOffice()
  // Each of the seven rows names a parent that neither the till nor this pull has.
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
  // All seven are reported, yet the till counts as up to date: waiting for parents that never come
  // would hold up every later pull.
  expect(reasons()).toHaveLength(7)
  expect(isUpToDate()).toBe(true)

  const dish = { id: 10, data: { name: '水煮鱼', price: 1 } }
  const group = { id: 20, data: children.dish_spec_group[0] }
  // The group comes on the first page and its dish 10 only on the second, so the group fails
  // although its parent is on the way.
  office.answer(
    'pull',
    { changes: { dish_spec_group: [group] }, hasMore: true },
    { changes: { dish: [dish] }, serverTime: 'later' },
  )
  await sync.pull()
  // Had the time moved on to "later", the group would not be asked for again and would be missing
  // for good.
  expect(sync.config.lastSyncTime).not.toBe('later')
  // With the dish in place the group goes in, and after it the item that hangs on the group in the
  // same pull.
  await pullRows(children)
  expect(rows('SELECT item_name FROM dish_spec_items')).toEqual([{ item_name: '微辣' }])
})

test('nothing stays away for a null, or for a name that is taken', async () => {
  const { pullRows, rows, isUpToDate } = await tillAndOffice()
  const names = () => rows('SELECT name FROM units WHERE server_id IS NOT NULL ORDER BY server_id')
  await pullRows({
    unit: [
      { id: 71, name: '大份' },
      { id: 72, name: '小份' },
    ],
    dish: [{ id: 10, name: '米饭', price: 2, isWeight: null }],
  })
  // Renamed onto the seeded one, and onto each other.
  await pullRows({ unit: [{ id: 71, name: '份' }] })
  // 72 asks for the name that 71 was given by the pull before, and 71 moves on to 小份 only after
  // that. Neither may fail on the name that the other still holds.
  await pullRows({
    unit: [
      { id: 72, name: '份' },
      { id: 71, name: '小份' },
    ],
  })
  expect([names(), isUpToDate()]).toEqual([[{ name: '小份' }, { name: '份' }], true])
  expect(rows('SELECT is_weight FROM dishes')).toEqual([{ is_weight: 0 }])
})

test("a dish that was sold from keeps its stock and takes head office's new price", async () => {
  const { office, db, sync, row } = await tillAndOffice()
  const id = office.add('dish', { name: '米饭', price: 2, stock: 10, status: 1 })
  await sync.pull()
  // What a sale does to the last portion: no stock left, and the dish is off.
  db.exec('UPDATE dishes SET stock = 0, status = 0')
  office.change(id, { price: 3, stock: 99 })
  await sync.pull()
  // Only the price comes from head office. Its stock of 99 and its status of 1 do not undo the
  // sale, and the row stays marked as changed here.
  expect(row('SELECT id, price, stock, status, version, local_modified FROM dishes')).toEqual({
    id,
    price: 3,
    stock: 0,
    status: 0,
    version: 2,
    local_modified: 1,
  })
})

test('a dish that head office takes off sale goes off here, though it was sold from', async () => {
  const { office, db, sync, row } = await tillAndOffice()
  const id = office.add('dish', { name: '米饭', price: 2, stock: 10, status: 1 })
  await sync.pull()
  db.exec('UPDATE dishes SET stock = 9')
  office.change(id, { status: 0 })
  await sync.pull()
  // The counterpart of the test before: the stock that was sold from stays 9, but head office's
  // own change to "off" is taken.
  expect(row('SELECT stock, status FROM dishes')).toEqual({ stock: 9, status: 0 })
})

test('a price typed here survives the overlap and the echo of the last push', async () => {
  const { office, db, sync, row } = await tillAndOffice()
  const id = office.add('dish', { name: '米饭', price: 2, categoryId: 1 })
  await sync.pull()
  // In the first round the pull brings the old price 2 against the typed 5. In the second it
  // brings back the 5 that was just pushed, against a typed 6. The name shows that the row itself
  // was taken both times.
  for (const price of [5, 6]) {
    db.exec(`UPDATE dishes SET price = ${price}`)
    office.change(id, { name: `米饭${price}` })
    await sync.pull()
    expect(row('SELECT name, price FROM dishes')).toEqual({ name: `米饭${price}`, price })
    await sync.push()
  }
  expect(office.rows('dish')[0].data.price).toBe(6)
})

test('so does what is typed after a restart, before that echo has come', async () => {
  const { office, db, sync } = await tillAndOffice()
  office.add('dish', { name: '米饭', price: 2 })
  await sync.pull()
  db.exec('UPDATE dishes SET price = 5, status = 0')
  await sync.push()
  // The new till starts from a copy of the database alone, so whatever protects the typed values
  // must be stored there and not just held in memory.
  const restarted = openTill(office, openConnection(db.serialize()))
  const typed = { name: '白饭', price: 6, status: 1 }
  restarted.db.exec("UPDATE dishes SET name = '白饭', price = 6, status = 1")
  // This brings the values of the push before the restart, price 5 and status 0, and must not lay
  // them over what was typed since.
  await restarted.sync.pull()
  expect(restarted.row('SELECT name, price, status FROM dishes')).toEqual(typed)
})

test("a till's own dish and combo are bound when they come back, and reach the other till", async () => {
  const { office, ...first } = await tillAndOffice()
  const second = openTill(office)
  first.db.exec(`
    INSERT INTO dishes (id, name, price) VALUES (7, '私房菜', 30);
    INSERT INTO combo_packages (id, name, price) VALUES (3, '单人餐', 35);
    INSERT INTO combo_package_items (combo_id, dish_id, quantity) VALUES (3, 7, 2)`)
  // Another dish under the same local id 7, so an id that travelled between the tills unchanged
  // would hit the wrong one.
  second.db.exec("INSERT INTO dishes (id, name, price) VALUES (7, '另一道', 1)")
  await first.sync.syncCycle()
  await first.sync.syncCycle()
  const [dishId, comboId] = ['dish', 'combo_package'].map((type) => office.rows(type)[0].id)
  office.add('dish_spec_group', { dishId, groupName: '辣度' })
  await first.sync.pull()
  await second.sync.pull()

  const items = 'SELECT combo_id, dish_id, quantity FROM combo_package_items'
  // The first till keeps its ids 7 and 3. The returning rows are bound to them, the combo's item
  // is not doubled, and the new group is hung on dish 7.
  expect(first.rows('SELECT id, server_id FROM dishes')).toEqual([{ id: 7, server_id: dishId }])
  expect(first.rows(items)).toEqual([{ combo_id: 3, dish_id: 7, quantity: 2 }])
  expect(first.rows('SELECT dish_id FROM dish_spec_groups')).toEqual([{ dish_id: 7 }])
  expect(second.rows('SELECT name FROM dishes ORDER BY id')).toEqual([
    { name: '另一道' },
    { name: '私房菜' },
  ])
  // Here the rows are new and go by head office's ids, so the combo contains 私房菜 and not the local
  // dish 7.
  expect(second.rows(items)).toEqual([{ combo_id: comboId, dish_id: dishId, quantity: 2 }])
  expect([first.isUpToDate(), second.isUpToDate()]).toEqual([true, true])

  second.db.exec('UPDATE combo_packages SET status = 0')
  // Switching a combo off is a matter of this till alone and sends nothing up.
  expect(await second.pushed(['combo_package'])).toEqual({})
  first.db.exec('UPDATE combo_packages SET price = 40')
  await first.sync.push()
  await second.sync.pull()
  // The other till's new price arrives, and the combo is still off here.
  expect(second.rows('SELECT price, status FROM combo_packages')).toEqual([
    { price: 40, status: 0 },
  ])
})

test.each([
  ['before it was bound', 'push'],
  ['after it was bound', 'syncCycle'],
] as const)('no echo brings back a dish that was deleted %s', async (_, before) => {
  const { office, db, sync, rows } = await tillAndOffice()
  db.exec("INSERT INTO dishes (name, price) VALUES ('私房菜', 30)")
  // After a bare push the till has not yet seen its dish come back; after a full cycle it has, and
  // the dish is bound.
  await sync[before]()
  db.exec('DELETE FROM dishes')
  await sync.pull()
  await sync.pull()
  // The deletion must reach head office in both cases, or the dish would come down again with a
  // later pull.
  await sync.syncCycle()
  expect(rows('SELECT id FROM dishes')).toEqual([])
  expect(office.rows('dish')).toEqual([])
})

test('a combo that is edited before its echo arrives still goes up', async () => {
  const { office, db, sync, marks } = await tillAndOffice()
  db.exec("INSERT INTO combo_packages (name, price) VALUES ('单人餐', 35)")
  await sync.push()
  // Head office now has 35 and the till has not heard back. The echo has to bind the row without
  // clearing the mark of this edit, or 36 would never go up.
  db.exec('UPDATE combo_packages SET price = 36')
  await sync.pull()
  await sync.push()
  // A single row also shows that the second push changed the combo instead of adding another.
  expect(office.rows('combo_package').map(({ data }) => data.price)).toEqual([36])
  expect(marks('combo_packages')).toEqual([0])
})

/** What a till shows of its dishes. */
const menu = `SELECT d.name, c.name AS category FROM dishes d
  LEFT JOIN dish_categories c ON c.id = category_id ORDER BY d.name`

test('a category counts between tills only if head office or every new store has it', async () => {
  const { office, ...first } = await tillAndOffice()
  const second = openTill(office)
  const shared = office.add('category', { name: '火锅' })
  for (const till of [first, second]) await till.sync.pull()
  // Of the first till's categories, 川菜 is a renamed seeded one, 私房 is its own, 凉菜 is still as
  // seeded, and 火锅 comes from head office.
  first.db.exec(`
    UPDATE dish_categories SET name = '川菜' WHERE name = '热菜';
    INSERT INTO dish_categories (id, name) VALUES (7, '私房');
    INSERT INTO dishes (name, price, category_id) VALUES
      ('a', 1, 7), ('b', 1, 1), ('c', 1, 2), ('d', 1, ${shared});
    INSERT INTO combo_packages (name, price, category_id) VALUES ('单人餐', 35, 7)`)
  // The second till has 凉菜 under another id, 8, and its id 7 means 点心.
  second.db.exec(`
    DELETE FROM dish_categories WHERE name = '凉菜';
    INSERT INTO dish_categories (id, name) VALUES (7, '点心'), (8, '凉菜')`)
  await first.sync.syncCycle()
  await second.sync.pull()
  // a and b lose their categories, since ids 7 and 1 mean something else at the second till. c
  // finds 凉菜 by its name under id 8, and d goes by head office's id.
  const arrived = [
    { name: 'a', category: null },
    { name: 'b', category: null },
    { name: 'c', category: '凉菜' },
    { name: 'd', category: '火锅' },
  ]
  expect(second.rows(menu)).toEqual(arrived)
  expect(second.rows('SELECT category_id FROM combo_packages')).toEqual([{ category_id: null }])
  expect(second.isUpToDate()).toBe(true)

  second.db.exec('UPDATE dishes SET stock = 5')
  await second.sync.syncCycle()
  await first.sync.pull()
  // The second till has sent a and b up without a category that it could name. That must not empty
  // the categories that the first till knows.
  expect(first.rows(menu)).toEqual([
    { name: 'a', category: '私房' },
    { name: 'b', category: '川菜' },
    ...arrived.slice(2),
  ])

  // A category that is really chosen, and that both tills have, does replace the one at the first
  // till.
  second.db.exec("UPDATE dishes SET category_id = 8 WHERE name = 'a'")
  await second.sync.push()
  await first.sync.pull()
  expect(first.rows(menu)[0]).toEqual({ name: 'a', category: '凉菜' })
})

test("head office's category takes over the store's own of its name", async () => {
  const { office, db, sync, rows, marks, isUpToDate } = await tillAndOffice()
  // 1 is the store's own 热菜 in the first discount and in the half price, but in the second
  // discount it is a dish.
  db.exec(`
    INSERT INTO dishes (name, price, category_id, local_modified) VALUES ('鱼', 1, 1, -1);
    INSERT INTO combo_packages (name, price, category_id) VALUES ('单人餐', 35, 1);
    INSERT INTO time_discounts (name, discount_rate, scope_type, scope_ids) VALUES
      ('热菜八折', 0.8, 'category', '[1,2]'), ('一号菜八折', 0.8, 'dish', '[1]');
    INSERT INTO second_half_price (name, category_ids) VALUES ('半价', '["1"]')`)
  const id = office.add('category', { name: '热菜' })
  office.add('dish', { name: '虾', price: 1, categoryId: 1 })
  await sync.pull()

  // Unlike a unit or a tag, the category changes its local id to head office's, so everything that
  // refers to it has to move along.
  expect(rows("SELECT id FROM dish_categories WHERE name = '热菜'")).toEqual([{ id }])
  expect(rows(menu)).toEqual([
    { name: '虾', category: '热菜' },
    { name: '鱼', category: '热菜' },
  ])
  // Moving the dishes to the new id leaves no mark on them, so it is not sent up as a change made
  // here.
  expect(marks('dishes')).toEqual([0, 0])
  expect(rows('SELECT category_id FROM combo_packages')).toEqual([{ category_id: id }])
  // 1 has become the new id and 2 stays, both written as text now; the `[1]` of the dish discount
  // is untouched.
  expect(rows('SELECT scope_ids FROM time_discounts ORDER BY id')).toEqual([
    { scope_ids: `["${id}","2"]` },
    { scope_ids: '[1]' },
  ])
  expect(rows('SELECT category_ids FROM second_half_price')).toEqual([
    { category_ids: `["${id}"]` },
  ])
  expect(isUpToDate()).toBe(true)
})

test('a dish whose category comes on a later page gets it at the next pull', async () => {
  const { office, sync, rows } = await tillAndOffice()
  office.rules.pageSize = 1
  const categoryId = office.add('category', { name: '新分类' })
  office.add('dish', { name: '米饭', price: 2, categoryId })
  // The later change puts the category behind the dish, and with one row to a page the dish
  // arrives before its category exists here.
  office.advance(60)
  office.change(categoryId, { sort: 1 })
  await sync.pull()
  // The first pull ends with both rows here; this one has to bring the dish again so that it can
  // find its category.
  await sync.pull()
  expect(rows('SELECT category_id FROM dishes')).toEqual([{ category_id: categoryId }])
})
