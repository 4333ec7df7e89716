/*
 * Drives the application through its pages as staff would, and checks what comes of it in the
 * database, on a fake kitchen printer and in the folder of images. One application and one page
 * serve all the tests, so each test starts with the data and the view that the one before it left.
 * Errors and warnings of the page gather in one list, which has to be empty after each test; a
 * test that provokes one takes it out itself.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ElementHandle } from 'puppeteer-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import {
  eventually,
  startApplication,
  type RunningApplication,
} from '@/testing/browser/application'
import { onScreen } from '@/testing/browser/screen'
import { addStaff, signInAs } from '@/testing/browser/staff'
import { stepsOn } from '@/testing/browser/steps'
import { answerDialogs } from '@/testing/dialogs'
import { startFakePrinter } from '@/testing/fakes/printer'
import { formatDate } from '@/ui/lib/format'

let app: RunningApplication
let kitchen: Awaited<ReturnType<typeof startFakePrinter>>
const complaints: string[] = []
/**
 * The page is handed over as a function, because `app` is assigned only in `beforeAll`, long after
 * this line has run.
 */
const { click, press, findButton, enter, says, goTo, query, run } = onScreen(() => app.page)
const { choose, pressAtTable, tapTable } = stepsOn(() => app.page)

beforeAll(async () => {
  answerDialogs()
  ;[kitchen, app] = await Promise.all([startFakePrinter(), startApplication()])
  await app.page.setViewport({ width: 1366, height: 768 })
  await addStaff(app.page)
  // The amounts expected below come from these prices: a 牛肉面 is 28, and a 清蒸鲈鱼 with its default 大份
  // is 68.5 + 10 = 78.5.
  await run(
    `INSERT INTO dishes (id, name, price) VALUES (901, '牛肉面', 28), (902, '清蒸鲈鱼', 68.5)`,
    `INSERT INTO dish_spec_groups (id, dish_id, group_name) VALUES (901, 902, '份量')`,
    `INSERT INTO dish_spec_items (group_id, item_name, price_diff, is_default) VALUES (901, '大份', 10, 1)`,
    `UPDATE additional_fee_configs SET enabled = 1 WHERE id IN (1, 3)`,
    `UPDATE additional_fee_configs SET fee_type = 'per_guest' WHERE id = 1`,
    `INSERT INTO printers (name, type, status, print_mode, connection_type, escpos_config)
     VALUES ('厨房', 'kitchen', 1, 'escpos', 'network', '${JSON.stringify(kitchen.config)}')`,
  )
  await signInAs(app.page, '老板')
  // Listening starts after the sign-in, so what the page reports before that doesn't count against
  // the first test.
  app.page.on('pageerror', (error) => complaints.push(String(error)))
  app.page.on('console', (line) => /error|warn/.test(line.type()) && complaints.push(line.text()))
  await goTo('/tables')
  await press('批量新增')
  await press('确定新增 10 个桌台')
  await says('成功新增 10 个桌台')
})
// `splice(0)` empties the list as it reads it, so one test's complaint doesn't fail the next one
// too.
afterEach(() => expect(complaints.splice(0)).toEqual([]))
// If the setup fails, both may still be undefined, and the cleanup must not fail on top of it.
afterAll(() => Promise.all([app?.stop(), kitchen?.close()]))

/** The dialog's button, and the same word in the question that follows. */
async function confirm(action: string) {
  await press(`确认${action}`)
  await press(`确认${action}`, '.el-message-box')
  await says(`${action}成功`)
}

/**
 * Gives each open order as [table, original, final]. The join also asks for an occupied table, so
 * an order moved to a table that was not marked as such would be absent, and the comparison would
 * fail.
 */
const openAmounts = async () =>
  query(`SELECT number, original_amount, final_amount FROM orders JOIN tables t ON t.id = table_id
         WHERE orders.status IN ('pending', 'confirmed') AND t.status = 1 ORDER BY number`).then(
    (rows) => rows.map(Object.values),
  )

test('guests book with a deposit, arrive, order, return, move, split, merge and pay', async () => {
  await pressAtTable('A01', '预订')
  await enter('联系电话', '13800000001')
  await says('该手机号未注册会员')
  await enter('客户姓名', '王芳')
  await enter('预订时间', formatDate(Date.now() + 86_400_000, 'YYYY-MM-DD 00:00'))
  await says('请选择几点到店')
  await enter('预订时间', formatDate(Date.now() + 3_600_000, 'YYYY-MM-DD HH:mm'))
  await enter('就餐人数', '3')
  await enter('押金金额', '100')
  await press('创建预订')
  await says('预订创建成功，已自动注册为会员')

  await goTo('/reservations')
  await press('收押金')
  await press('微信')
  await press('确认收取')
  await says('押金已收取')

  await goTo('/tables')
  await tapTable('A01 已预订')
  await says('押金：¥100.00（已收）')
  await press('客户到店')
  await tapTable('A01 使用中')
  await press('增菜')
  // Three times 28 and once 78.5 make 162.5. The fees are 3 × 2 = 6 and 16.25, which gives 184.75.
  for (let times = 0; times < 3; times++) await click('[aria-label="添加牛肉面"]')
  await click('[aria-label="添加清蒸鲈鱼"]')
  await press('确定', '[aria-label^="选择规格"]')
  await press('确认增菜')
  // `[^]` matches line breaks too, which a dot does not, so the pattern can reach across the lines
  // of a ticket.
  await kitchen.printed(/牛肉面 x3[^]*清蒸鲈鱼/)
  // With ¥2 for each of three guests, and 10 %.
  expect(await openAmounts()).toEqual([['A01', 162.5, 184.75]])

  await press('标记已上菜')
  await says('已标记为上菜')
  await press('退菜')
  await enter('退菜数量', '1.5')
  await app.page.waitForSelector('[data-fault="请输入整数"]')
  await enter('退菜数量', '1')
  await choose('请选择退菜原因', '上错菜')
  await confirm('退菜')
  await kitchen.printed(/退菜通知[^]*A01[^]*牛肉面 x1/)
  // One 牛肉面 less: 162.5 - 28 = 134.5, and with fees of 6 and 13.45 it comes to 153.95. The deposit
  // of 100 leaves 53.95 to pay.
  expect(await openAmounts()).toEqual([['A01', 134.5, 153.95]])
  await says('押金抵扣 -¥100.00\n应付 ¥53.95')
  await press('关闭')

  await press('列表模式')
  await pressAtTable('A01', '转台')
  await choose('请选择空闲桌台', 'A02 - 散台 (4人)')
  await press('确认转台')
  // The target is taken in the database while the question stands open, so the page still believes
  // it free and only the write can refuse it.
  await run(`UPDATE tables SET status = 1 WHERE number = 'A02'`)
  await press('确认转台', '.el-message-box')
  await says('转台失败：桌台已被占用或状态已变化，请刷新后重试')
  // The refusal is expected on the console as well, and is taken out here so that `afterEach`
  // finds the list empty.
  expect(complaints.splice(0)).toEqual([expect.stringContaining('桌台已被占用')])
  await run(`UPDATE tables SET status = 0 WHERE number = 'A02'`)
  // The dialog has stayed open after the refusal, so the same transfer can be confirmed again
  // without choosing anew.
  await confirm('转台')
  await kitchen.printed(/转台通知[^]*桌台：A02/)
  expect(await openAmounts()).toEqual([['A02', 134.5, 153.95]])

  await pressAtTable('A02', '更多')
  await press('拆分')
  await findButton('取消')
  await click('.moved .el-input-number__increase')
  await choose('请选择目标桌台', 'A03 - 散台 (4人)')
  await confirm('拆台')
  // One 牛肉面 moves. A02 keeps the fee for its guests: 106.5 + 6 + 10.65 = 123.15. A03 has only the
  // 10 %: 28 + 2.8 = 30.8. Merging them afterwards has to give back exactly 153.95.
  expect(await openAmounts()).toEqual([
    ['A02', 106.5, 123.15],
    ['A03', 28, 30.8],
  ])

  await press('并台')
  await findButton('取消')
  for (const number of ['A02', 'A03']) await click(`.el-checkbox ::-p-text(${number})`)
  await confirm('并台')
  expect(await openAmounts()).toEqual([['A02', 134.5, 153.95]])

  // A second party shares the table.
  await run(`INSERT INTO orders (order_no, table_id, status, final_amount, order_time)
             SELECT 'B', table_id, 'pending', 58, order_time FROM orders WHERE id = 1`)
  // Id 0 puts the second order before order 1, yet the page must show order 1 and mention the
  // other. Both count towards the minimum: 300 - (153.95 + 58) = 88.05.
  await run(
    `UPDATE orders SET id = 0 WHERE order_no = 'B'`,
    `UPDATE tables SET type = '包间', min_consumption = 300 WHERE number = 'A02'`,
  )
  await tapTable('A02 使用中')
  await says('未达最低消费 ¥300，还需 ¥88.05')
  await says('本桌另有 1 个未结账订单，共 ¥58.00')
  await says(
    '附加费 茶水费 ¥6.00；服务费 ¥13.45\n抹零 -¥0.00\n应收金额 ¥153.95\n押金抵扣 -¥100.00\n应付 ¥53.95',
  )
  await run(`DELETE FROM orders WHERE order_no = 'B'`)
  await press('结账')
  await says('附加费\n茶水费 ¥6.00；服务费 ¥13.45')
  await press('现金')
  await press('确认结账 (53.95元)')
  await says('是否需要打印小票')
  await press('不打印')
  await app.page.waitForSelector('[aria-label="A02 空闲"]')
  // The deposit came in as 100 and cash as 53.95. `deposit_apply` only sets the 100 against the
  // bill, so it is no further income, and the turnover below shows 153.95.
  expect(await query('SELECT trade_type, amount FROM payment_transactions ORDER BY id')).toEqual([
    { trade_type: 'deposit', amount: 100 },
    { trade_type: 'pay', amount: 53.95 },
    { trade_type: 'deposit_apply', amount: 100 },
  ])
  expect(await query('SELECT amount FROM order_additional_fees WHERE order_id = 1')).toEqual([
    { amount: 6 },
    { amount: 13.45 },
  ])
  await press('翻台率')
  await says('¥153.95')
  await press('关闭')
  // Nothing after the notice of the new table: what was moved about is not cooked again.
  expect(kitchen.jobs).toHaveLength(3)
})

test('a group of tables follows the finger at half the size, and is saved', async () => {
  await press('布局模式')
  await press('编辑布局')
  await findButton('保存布局')
  const { touchscreen, keyboard } = app.page
  async function pull(element: ElementHandle, right: number, down: number) {
    const { x, y } = await element.clickablePoint()
    await touchscreen.touchStart(x, y)
    // The second move ends at the full distance. A page that added up both offsets from the start
    // would land at 1.8 times the way.
    for (const part of [0.8, 1]) await touchscreen.touchMove(x + part * right, y + part * down)
    await touchscreen.touchEnd()
  }
  for (let times = 0; times < 5; times++) await click('.editor [aria-label="缩小"]')
  const [first, second] = await app.page.$$('.box')
  await first.click()
  await keyboard.down('Control')
  await second.click()
  await keyboard.up('Control')
  // At half size, 100 and 200 on the screen are 200 and 400 in the layout, for both selected
  // tables. The handle's 25 become 50, so the second width is 120 + 50 = 170. The third table was
  // not selected and stays.
  await pull(first, 100, 200)
  await pull((await second.$('.handle'))!, 25, 0)
  await press('左对齐')
  await says('已左对齐 2 个桌台')
  await press('保存布局')
  await says('布局保存成功')
  expect(
    await query('SELECT position_x x, position_y y, width FROM tables ORDER BY id LIMIT 3'),
  ).toEqual([
    { x: 300, y: 500, width: 120 },
    { x: 300, y: 500, width: 170 },
    { x: 380, y: 100, width: 120 },
  ])
})

test('an icon leaves the store when it is cancelled, and a saved one only with the next save', async () => {
  const picture = join(app.dataDir, 'icon.gif')
  writeFileSync(picture, Buffer.from('R0lGODlhAQABAAAAACwAAAAAAQABAAACAkQBADs=', 'base64'))
  const icons = () => readdirSync(join(app.dataDir, 'images', 'table'))
  const counts = (wanted: number) => eventually(() => icons().length === wanted, `${wanted} icons`)
  // `stored` is the number of icons before the upload. The file is there as soon as it is chosen,
  // before the dialog is confirmed, which is why cancelling has something to remove.
  async function upload(stored: number) {
    await pressAtTable('A05', '编辑')
    await findButton('确定')
    answerDialogs(picture)
    await click('[aria-label="上传图标"]')
    await counts(stored + 1)
    await findButton('删除图标')
  }
  await press('列表模式')
  await upload(0)
  await press('确定')
  const [saved] = icons()

  await upload(1)
  await press('取消')
  await counts(1)
  expect(icons()).toEqual([saved])

  await pressAtTable('A05', '编辑')
  await press('删除图标')
  await press('确定')
  await counts(0)
})

test('the on-screen keyboard leaves the field in sight that it is opened for', async () => {
  await press('列表模式')
  await pressAtTable('A04', '预订')
  await findButton('取消')
  const field = (await app.page.$('[placeholder^="请输入备注"]'))!
  await field.focus()
  await click('button[title="虚拟键盘"]')
  // `elementFromPoint` gives the topmost element at the middle of the field: the keyboard if it
  // covers the field, and null if the field lies outside the window.
  await app.page.waitForFunction(
    (field) => {
      const { x, y, width, height } = field.getBoundingClientRect()
      return document.elementFromPoint(x + width / 2, y + height / 2) === field
    },
    {},
    field,
  )
  await click('.keyboard [aria-label="关闭"]')
  await press('取消')
})

test('a checkout that comes late opens neither over the next table nor over the next dialog', async () => {
  await run(
    ...[4, 5].flatMap((id) => [
      `INSERT INTO orders (order_no, table_id, status, final_amount, order_time)
       VALUES ('N${id}', ${id}, 'confirmed', 28, datetime('now', 'localtime'))`,
      `INSERT INTO order_items (order_id, order_no, dish_id, dish_name, price, quantity)
       SELECT id, order_no, 901, '牛肉面', 28, 1 FROM orders WHERE order_no = 'N${id}'`,
      `UPDATE tables SET status = 1 WHERE id = ${id}`,
    ]),
  )
  // The orders were written past the application, so the page has to be told to load the tables
  // again.
  await app.page.evaluate(() => window.mensaro.table.notifyChanged())
  await tapTable('A04 使用中')
  await findButton('结账')
  // Stops the application's process, so that its answers are held back while the page can still be
  // clicked. It has to run on even after a failed click, or everything that follows would hang.
  const whileHeldUp = async (work: () => Promise<void>) => {
    process.kill(app.pid, 'SIGSTOP')
    await work().finally(() => process.kill(app.pid, 'SIGCONT'))
  }
  // The checkout is asked for at A04, but by the time the answer comes A05 is open.
  await whileHeldUp(async () => {
    await press('结账')
    await press('关闭')
    await click('[aria-label="A05 使用中"]')
  })
  await says('桌台 A05 - 订单详情')
  await findButton('增菜')
  await whileHeldUp(async () => {
    await press('结账')
    await press('增菜')
  })
  await says('已选菜品（0）')
  await press('取消')
  // Not held up this time, the checkout does open, and for A05, so the late ones were dropped and
  // not merely broken.
  await press('结账')
  await says('桌台\nA05')
  await press('取消')
  await run(`DELETE FROM orders WHERE order_no LIKE 'N%'`, 'UPDATE tables SET status = 0')
  await app.page.evaluate(() => window.mensaro.table.notifyChanged())
})
