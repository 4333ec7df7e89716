/*
 * Drives the till in a browser with keys, taps and scans, and checks both what the screen says and
 * which rows reach the database. One application serves all the tests. Before each of them the
 * orders are deleted, the tables freed and an empty till opened for 店长; nothing else is reset
 * there, which is why tests that change dishes, fees or members undo it with onTestFinished. Most
 * sums rest on two dishes, 牛肉面 at 28 and 可乐 at 6.
 */
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import { startApplication, type RunningApplication } from '@/testing/browser/application'
import { onScreen } from '@/testing/browser/screen'
import { addStaff, fill, openEmptyTill, signInAs } from '@/testing/browser/staff'

let app: RunningApplication
/**
 * The page is passed as a function because app gets its value later, in beforeAll.
 */
const { click, due, findButton, goTo, press, query, run, says, scan } = onScreen(() => app.page)

const order = (dish: string) => click(`.card ::-p-text(${dish})`)

/** No dialog or box lies over the till any more. */
const uncovered = () => findButton('交接班')

beforeAll(async () => {
  app = await startApplication()
  await addStaff(app.page)
  await run(
    `INSERT INTO dishes (id, name, price) VALUES (901, '牛肉面', 28), (902, '可乐', 6)`,
    `INSERT INTO tables (id, number, capacity) VALUES (901, 'A01', 4)`,
  )
})
// app is still undefined when the start itself failed, and the question mark keeps that first
// error from being joined by a second.
afterAll(() => app?.stop())

beforeEach(async () => {
  // The order lines go with their orders: tests below read order_items without a filter and expect
  // none but their own.
  await run('DELETE FROM orders', 'UPDATE tables SET status = 0')
  await openEmptyTill(app.page, '店长')
})

test('what is typed counts, what is scanned orders nothing, and two presses store one order', async () => {
  const { keyboard } = app.page
  await order('牛肉面')
  await due('28.00')
  // The scan comes right after a dish was ordered, when its digits could be taken for a quantity.
  // The total has to stay at 28.00.
  await scan('134567890123456789')
  await due('28.00')

  await app.page.locator('input[aria-label="数量"]').click()
  await keyboard.type('2*3')
  // Sent together, so that the second F12 and the F4 arrive while the first is still being
  // handled. One row with status confirmed shows that neither stored an order of its own. The
  // typed 2*3 counts as 6, and 6 × 28 = 168.
  await Promise.all([keyboard.press('F12'), keyboard.press('F12'), keyboard.press('F4')])
  await says('下单成功')
  await due('0.00')
  expect(
    await query(
      `SELECT o.status, o.final_amount, i.quantity FROM orders o JOIN order_items i USING (order_no)`,
    ),
  ).toEqual([{ status: 'confirmed', final_amount: 168, quantity: 6 }])
})

test('the keyboard alone orders a dish and gives it away, and a scan orders no more of it', async () => {
  const { keyboard } = app.page
  await order('牛肉面')
  await keyboard.press('F3')
  await keyboard.type('kele')
  // Enter acts on the list as it is filtered, so it has to wait until 可乐 is the one card left.
  await app.page.waitForFunction(() => document.querySelectorAll('.card').length === 1)
  await keyboard.press('Enter')
  await keyboard.press('Enter')
  // Two presses of Enter have added a single 可乐: 28 + 6 = 34.
  await due('34.00')
  await scan('134567890123456789')
  await keyboard.press('F8')
  await due('28.00')
  // This second F8 is what would betray an extra dish from the scan. As a gift the line costs
  // nothing whatever its quantity, but charged again, two would give 28 + 12 = 40 in place of 34.
  await keyboard.press('F8')
  await due('34.00')
})

test('no key changes or stores the cart under a question, a dialog or the checkout', async () => {
  const { keyboard } = app.page
  await order('牛肉面')
  await order('可乐')
  await press('免单')
  await says('确定要对本单进行免单操作吗？')
  await keyboard.press('F12')
  await press('取消')
  // The next part may begin only when the box is gone, or its clicks and keys would still meet the
  // old one.
  await uncovered()

  await click('.header .el-dropdown')
  await press('退出登录')
  await says('确认退出登录?')
  await keyboard.press('F12')
  await press('取消')
  await uncovered()

  await keyboard.press('F6')
  await app.page.waitForSelector('[aria-label="设置折扣"]')
  // Each of these does something at the bare till; under the discount dialog none may reach the
  // cart behind it.
  for (const name of ['F12', 'F5', 'F2'] as const) await keyboard.press(name)
  await keyboard.press('Escape')
  await uncovered()

  await keyboard.press('F10')
  await app.page.waitForSelector('[aria-label="收银结账"]')
  await keyboard.press('F4')
  await press('取消')
  await uncovered()
  // These two checks cover all the keys above: the cart still holds 28 + 6, and nothing was
  // stored.
  await due('34.00')
  expect(await query('SELECT id FROM orders')).toEqual([])
})

test('an order taken back outlives a restart, and gives way to a change from another window', async () => {
  const { keyboard } = app.page
  await order('牛肉面')
  await keyboard.press('F4')
  await says('挂单成功')
  await keyboard.press('F5')
  await press('取单')
  await uncovered()
  await order('可乐')
  await due('34.00')
  // One change was made since the order was taken back, so the first undo removes 可乐 and the other
  // two have nothing left to undo. They must not reach back past the order as it was taken, hence
  // 28.00.
  for (let steps = 0; steps < 3; steps++) {
    await keyboard.down('Control')
    await keyboard.press('z')
    await keyboard.up('Control')
  }
  await due('28.00')
  await order('可乐')
  await due('34.00')

  // Signing in anew stands for the restart. The cart, with the change that was not yet stored, has
  // to come back at 34.00.
  await signInAs(app.page, '店长')
  await goTo('/cashier')
  await due('34.00')
  // A different updated_at is how a change from another window shows. The till has to refuse to
  // store over it, and keep the cart.
  await run(`UPDATE orders SET updated_at = '2026-01-01 00:00:00'`)
  await keyboard.press('F12')
  await says('下单失败：该订单已在其他窗口被取用或修改，请刷新后重新取单')
  await due('34.00')

  // Now the order is paid elsewhere. Checkout and clearing both have to leave the books alone,
  // though clearing still empties the cart.
  await run(`UPDATE orders SET status = 'completed'`)
  await keyboard.press('F10')
  await says('结账失败：订单状态已变化（可能已结账或已取消），请重新操作')
  await uncovered()
  await press('清空')
  await press('确定')
  await says('清空失败：订单状态已变化（可能已结账），无法清空')
  await due('0.00')
  // The amount is 28 and not 34, since the added 可乐 never got as far as the books.
  expect(await query('SELECT status, final_amount FROM orders')).toEqual([
    { status: 'completed', final_amount: 28 },
  ])
})

test('the checkout key counts at once after an order is taken back', async () => {
  await order('牛肉面')
  await app.page.keyboard.press('F4')
  await says('挂单成功')
  await press('取单')
  const take = await findButton('取单', '.el-table__row')
  // Done inside the page, because the closing animation is short and a round trip from the test
  // could miss it. The loop looks at each frame until the dialog has begun to fade, and the key is
  // then sent from within that dialog.
  await take.evaluate(async (button) => {
    const dialog = button.closest('.el-dialog')!
    button.click()
    while (!dialog.closest('.dialog-fade-leave-active')) await new Promise(requestAnimationFrame)
    dialog.dispatchEvent(new KeyboardEvent('keydown', { key: 'F10', bubbles: true }))
  })
  await findButton('确认结账 (28.00元)')
})

test('what is tapped in the moment of the checkout key counts, the gift that it earns or the last dish gone', async () => {
  await run(`INSERT INTO full_gift_activities (name, condition_amount, gift_type, gift_value)
             VALUES ('满五十送可乐', 50, 'dish', '{"dish_id":902}')`)
  onTestFinished(() => run('DELETE FROM full_gift_activities'))
  // Key and tap happen in one piece of script, so the page can neither redraw nor run a waiting
  // promise between them.
  const tapWithKey = (place: string) =>
    app.page.$eval(place, (element) => {
      document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'F10', bubbles: true }))
      ;(element as HTMLElement).click()
    })
  await order('牛肉面')
  await due('28.00')
  await tapWithKey('.card ::-p-text(牛肉面)')
  // The tap that came with the key makes it 2 × 28 = 56, which passes the condition of 50 and
  // earns the free 可乐.
  await press('确认结账 (56.00元)')
  await says('结账成功')
  expect(await query('SELECT dish_name FROM order_items WHERE is_gift = 1')).toEqual([
    { dish_name: '可乐' },
  ])

  await openEmptyTill(app.page, '店长')
  await order('牛肉面')
  await due('28.00')
  // Here the tap removes the last dish just after the key asked for the checkout. The cart has to
  // be empty, and the till ready for the next order.
  await tapWithKey('button ::-p-text(删除)')
  await says('点菜单为空')
  await order('可乐')
  await due('6.00')
})

test('an order whose list was closed again is not taken back by a late answer', async () => {
  await order('牛肉面')
  await app.page.keyboard.press('F4')
  await says('挂单成功')
  await press('取单')
  const take = await findButton('取单', '.el-table__row')
  // Both clicks fall in one piece of script, so the list is closed before any answer about the
  // order can arrive.
  await take.evaluate((button) => {
    button.click()
    button.closest('.el-dialog')!.querySelector<HTMLElement>('.el-dialog__headerbtn')!.click()
  })
  await uncovered()
  await order('可乐')
  // Had the late answer been accepted, the 牛肉面 of the held order would be in the total as well.
  await due('6.00')
})

test('a quantity that is none gives way to the one before, and holds up no payment', async () => {
  await press('外带')
  await order('牛肉面')
  await app.page.locator('input[aria-label="数量"]').click()
  await app.page.keyboard.type('0')
  await press('结账')
  // The 0 was dropped for the earlier quantity of 1, so the checkout opens for 28.00.
  await findButton('确认结账 (28.00元)')
})

test('a weight begins with its point, and one that cannot be read is not charged as a whole', async () => {
  await run('UPDATE dishes SET is_weight = 1 WHERE id = 901')
  // beforeEach does not touch the dishes, so without this the later tests would sell by weight.
  onTestFinished(() => run('UPDATE dishes SET is_weight = 0'))
  await openEmptyTill(app.page, '店长')
  await press('外带')
  await order('牛肉面')
  const weigh = async (weight: string) => {
    await app.page.locator('input[aria-label="数量"]').click()
    await app.page.keyboard.type(weight)
  }
  // Four decimals are not accepted as a weight. Neither the key nor the button may then open the
  // checkout with some other quantity.
  await weigh('1.2355')
  await app.page.keyboard.press('F10')
  await press('结账')
  await says('请输入有效数量（称重菜支持小数，如 0.5）')
  // The faulty field is marked and has the focus again, so it can be corrected at once.
  await app.page.waitForSelector('[data-fault] input:focus')
  await weigh('.635')
  await press('结账')
  // The point without a digit before it is read as 0.635, and 0.635 × 28 = 17.78.
  await findButton('确认结账 (17.78元)')
})

test('Enter takes a dish as it was chosen, its last topping included', async () => {
  await run(
    `UPDATE dishes SET spec_mode = 'multi' WHERE id = 902`,
    `INSERT INTO dish_spec_groups (id, dish_id, group_name, allow_multi) VALUES (901, 902, '加料', 1)`,
    `INSERT INTO dish_spec_items (group_id, item_name, price_diff) VALUES (901, '柠檬', 2)`,
  )
  // The group and its topping stay in their tables; with the mode back at single, 可乐 is ordered
  // without them.
  onTestFinished(() => run(`UPDATE dishes SET spec_mode = 'single'`))
  await openEmptyTill(app.page, '店长')
  await order('可乐')
  await press('柠檬 +¥2.00')
  // Pressed directly after the topping, with no wait between, so the choice made last must already
  // count: 6 + 2 = 8.
  await app.page.keyboard.press('Enter')
  await due('8.00')
})

test('an order is paid as it was placed, and says what it is while it lies in the cart', async () => {
  const { keyboard } = app.page
  await run(`INSERT INTO additional_fee_configs (name, fee_type, amount, apply_to)
             VALUES ('服务费', 'percentage', 10, 'all'), ('茶位费', 'per_guest', 2, 'dine_in')`)
  onTestFinished(() => run('DELETE FROM additional_fee_configs'))
  await order('牛肉面')
  await app.page.locator('input[aria-label="数量"]').click()
  await keyboard.type('5')
  await keyboard.press('F12')
  await says('下单成功')
  const [{ order_no, final_amount }] = await query('SELECT * FROM orders')
  // 5 × 28 = 140, and 10 percent more is 154. The fee of 2 per guest is for dine-in and is not
  // part of it.
  expect(final_amount).toBe(154)

  // More guests than seats, as after merging two tables.
  await run(`UPDATE orders SET table_id = 901, guest_count = 8, final_amount = 170`)
  await run('DELETE FROM order_additional_fees')
  await keyboard.press('F5')
  await findButton('取单', '.el-table__row')
  // A placed order that is not on hold offers no deletion in the list.
  expect(await app.page.$$('.el-table__row ::-p-text(删除)')).toEqual([])
  await press('取单')
  await uncovered()
  // 140 for the dishes, 14 for the service and 8 × 2 for the guests make 170. Cut down to the 4
  // seats of the table, it would be 162.
  await due('170.00')

  await press('删除')
  await says('点菜单为空')
  // Without any dish the cart still belongs to the order and names it, so that clearing it below
  // also removes the order from the books.
  await says(`正在修改订单 ${order_no}`)
  await press('清空')
  await press('确定')
  await app.page.waitForSelector('.bound', { hidden: true })
  expect(await query('SELECT id FROM orders')).toEqual([])
})

test('a placed order that is held can be deleted only by whoever may return its dishes', async () => {
  const { keyboard } = app.page
  await order('牛肉面')
  await press('外带')
  await keyboard.press('F12')
  await says('下单成功')
  await keyboard.press('F5')
  await press('取单', '.el-table__row')
  await due('28.00')
  await uncovered()
  // Holding the placed order makes it pending, and with that the list offers to delete it.
  await keyboard.press('F4')
  await says('挂单成功')

  // This list lacks the right to return dishes. It is stored before signing in, so that the
  // session starts with it.
  await run(`UPDATE employees SET permissions = '["menu_cashier","view_all_orders"]'
             WHERE username = '服务员'`)
  await openEmptyTill(app.page, '服务员')
  await keyboard.press('F5')
  await press('删除', '.el-table__row')
  await says('您没有未上菜退菜权限')
  expect(await query('SELECT status FROM orders')).toEqual([{ status: 'pending' }])
})

test('the next guest begins beside the order in the cart, which is asked about once it is changed', async () => {
  const { keyboard } = app.page
  const books = () => query('SELECT table_id, final_amount FROM orders')
  // Takes the first order of the list and waits until the cart names its table and the list is
  // gone.
  const takeBack = async () => {
    await keyboard.press('F5')
    await press('取单', '.el-table__row')
    await says('桌台 A01：正在修改订单')
    await uncovered()
  }
  await press('堂食')
  await press('选择桌台')
  await press('A01\n4人\n空闲')
  await uncovered()
  await order('牛肉面')
  await order('可乐')
  await keyboard.press('F12')
  await says('下单成功')

  await takeBack()
  // The order is unchanged, so switching to takeaway lets it go without a question.
  await press('外带')
  await says('点菜单为空')
  await takeBack()
  // Removing 牛肉面 leaves 6.00 and an unsaved change, which is what makes the next switch ask.
  await press('删除')
  await due('6.00')
  await press('外带')
  await says('桌台 A01 的改动尚未下单')
  await press('返回')
  await due('6.00')
  // In place of the order that is taken back, which is the same one.
  await keyboard.press('F5')
  await press('取单', '.el-table__row')
  await press('不保存')
  // Not saving brings back the stored state, so both dishes are there again: 28 + 6 = 34.
  await due('34.00')
  await uncovered()
  expect(await books()).toEqual([{ table_id: 901, final_amount: 34 }])

  await press('删除')
  await press('外带')
  // This time the change is stored from within the question, which is why the table's order stands
  // at 6 in the books below.
  await press('下单', '.el-dialog')
  await says('点菜单为空')
  // For another takeaway guest after one.
  await order('牛肉面')
  await keyboard.press('F4')
  await says('挂单成功')
  await keyboard.press('F5')
  await press('取单', '.el-table__row')
  await due('28.00')
  // Even from takeaway to takeaway the button begins a new order, and the stored one stays as it
  // is.
  await press('外带')
  await says('点菜单为空')
  expect(await books()).toEqual([
    { table_id: 901, final_amount: 6 },
    { table_id: null, final_amount: 28 },
  ])
  // Deleted in the list, it leaves the cart too.
  await keyboard.press('F5')
  await press('取单', '.el-table__row')
  await due('28.00')
  await uncovered()
  await keyboard.press('F5')
  await press('删除', '.el-table__row')
  await press('确定')
  await says('挂单已删除')
  await says('点菜单为空')
})

test('a table takes extra chairs, and no order is stored beside a marked number of guests', async () => {
  const { keyboard } = app.page
  await order('牛肉面')
  await press('堂食')
  await press('选择桌台')
  await press('A01\n4人\n空闲')
  await uncovered()
  const guests = app.page.locator('.guests input')
  // Three clicks select the whole number, so that typing replaces it and does not add to it.
  await guests.click({ count: 3 })
  await keyboard.type('0')
  // None of the keys that store or pay may get past the marked field. Had one done so, the last
  // check would find a second order.
  for (const name of ['F12', 'F4', 'F10'] as const) await keyboard.press(name)
  await press('下单')
  await app.page.waitForSelector('[data-fault="最少 1"] input:focus')
  await guests.click({ count: 3 })
  await keyboard.type('12')
  await keyboard.press('F12')
  await says('下单成功')
  // 12 guests are kept although the table has 4 seats.
  expect(await query('SELECT guest_count FROM orders')).toEqual([{ guest_count: 12 }])
})

test('a dish whose sizes cannot be read is not sold at its plain price', async () => {
  // With its table renamed, reading the sizes fails, while the dish itself can still be listed and
  // tapped.
  await run(`UPDATE dishes SET spec_mode = 'multi'`, 'ALTER TABLE dish_spec_groups RENAME TO lost')
  onTestFinished(() =>
    run(`UPDATE dishes SET spec_mode = 'single'`, 'ALTER TABLE lost RENAME TO dish_spec_groups'),
  )
  await openEmptyTill(app.page, '店长')
  await order('牛肉面')
  await says('加载规格失败')
  // Empty, and not 28.00: a dish whose price may be incomplete is left out altogether.
  await says('点菜单为空')
})

test('a dish tapped while the cart is being stored goes into the next one', async () => {
  await order('牛肉面')
  await due('28.00')
  await app.page.evaluate(async () => {
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'F4', bubbles: true }))
    // Long enough for all that needs no answer of the host, and too short for any answer.
    for (let turn = 0; turn < 100; turn++) await Promise.resolve()
    // The second card is 可乐. It is tapped after the cart was handed over and before the host has
    // replied, so the reply must not clear it away with the old cart.
    document.querySelectorAll<HTMLElement>('.card')[1].click()
  })
  await says('挂单成功')
  await due('6.00')
  expect(await query('SELECT dish_name FROM order_items')).toEqual([{ dish_name: '牛肉面' }])
})

test('a search that finds many members shows them a page at a time, by name', async () => {
  // Twenty members, entered from 王29 down to 王10, so that an order by name differs from the order
  // of entry.
  await run(`WITH RECURSIVE n(i) AS (SELECT 10 UNION ALL SELECT i + 1 FROM n WHERE i < 29)
    INSERT INTO members (phone, name) SELECT 13900000099 - i, '王' || (39 - i) FROM n`)
  onTestFinished(() => run(`DELETE FROM members WHERE name LIKE '王%'`))
  await press('选择会员')
  await fill(app.page, '输入姓名或手机号', '王')
  await press('搜索')
  // With six to a page the first one runs from 王10 to 王15.
  await says('王15')
  expect(await app.page.$$('.el-dialog .el-table__row')).toHaveLength(6)

  // Typed but not searched for. The pages must still belong to the search for 王, whose fourth page
  // holds 王28 and 王29.
  await fill(app.page, '输入姓名或手机号', '李')
  await click('.el-pager ::-p-text(4)')
  await click('.el-table ::-p-text(王29)')
  await press('选择此会员')
  await uncovered()
  await says('王29')
})

test('a member who registers at the till gets nothing that was typed for the guest before', async () => {
  const register = async (searched: string) => {
    await fill(app.page, '输入姓名或手机号', searched)
    await press('搜索')
    await press('快速注册')
    return (await app.page.waitForSelector('[aria-label="快速注册会员"]'))!
  }
  await app.page.keyboard.press('F9')
  await register('13912345678')
  await fill(app.page, '请输入姓名', '李四')
  await press('取消')
  const form = await register('赵六')
  const typed = await form.$$eval('input', (fields) => fields.map(({ value }) => value))
  // Neither the number searched first nor the name 李四 is left in the form, nor does the new search
  // fill it.
  expect(typed).toEqual(['', ''])
})
