/*
 * Follows sales from the menu through the checkout into the books, with two fake printers taking
 * the tickets for the counter and the kitchen. One application and one database serve all the
 * tests, and beforeEach opens an empty till set to takeaway but deletes no orders. So the first
 * test, which reads whole tables, has to stay first, and later ones look up their own sale by its
 * number, table or payment. Most sums rest on 牛肉面 at 28 and 清蒸鲈鱼 at 68.50.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import {
  eventually,
  startApplication,
  type RunningApplication,
} from '@/testing/browser/application'
import { onScreen } from '@/testing/browser/screen'
import { addStaff, fill, openEmptyTill } from '@/testing/browser/staff'
import { nextSecond } from '@/testing/browser/steps'
import { startFakePrinter } from '@/testing/fakes/printer'

type Printer = Awaited<ReturnType<typeof startFakePrinter>>

const screen = { width: 1366, height: 768 }
let app: RunningApplication
let till: Printer
let kitchen: Printer

const { click, due, findButton, key, press, query, run, says, scan } = onScreen(() => app.page)

beforeAll(async () => {
  ;[till, kitchen] = await Promise.all([startFakePrinter(), startFakePrinter()])
  // The printers are started first, since their settings are written into the database just below.
  app = await startApplication()
  await app.page.setViewport(screen)
  await addStaff(app.page)
  // Builds one row for the printers table, with the type serving as its name too.
  const printer = (type: string, { config }: Printer) =>
    `('${type}', '${type}', 1, 'escpos', 'network', '${JSON.stringify(config)}')`
  // 牛肉面 starts with a counted stock of 5 while 清蒸鲈鱼 is not counted, and the settings at the end
  // make a shortage forbid the sale. The tests on stock depend on all three.
  await run(
    `INSERT INTO dishes (id, name, price, stock_enabled, stock) VALUES
       (901, '牛肉面', 28, 1, 5), (902, '清蒸鲈鱼', 68.5, 0, 0)`,
    `INSERT INTO tables (id, number, capacity) VALUES (901, 'A01', 4)`,
    `INSERT INTO members (id, phone, name, balance, balance_principal, balance_gift, points)
     VALUES (901, '13800000001', '王芳', 200, 150, 50, 800)`,
    `INSERT INTO coupons (id, name, type, discount_value, condition_amount)
     VALUES (901, '满五十减十', 'cash', 10, 50)`,
    `INSERT INTO member_coupons (id, member_id, coupon_id) VALUES (901, 901, 901)`,
    `INSERT INTO printers (name, type, status, print_mode, connection_type, escpos_config)
     VALUES ${printer('cashier', till)}, ${printer('kitchen', kitchen)}`,
    `INSERT INTO settings (key, value) VALUES ('wechat_qrcode', 'data:image/gif;base64,R0lGODlhAQABAAAAACw=')`,
    `UPDATE settings SET value = 'true' WHERE key = 'auto_reduce_stock'`,
    `UPDATE settings SET value = 'forbid' WHERE key = 'stock_shortage_action'`,
  )
})
afterAll(async () => {
  await app?.stop()
  // Either printer is undefined if starting them failed, and the rest has to be closed all the
  // same.
  await Promise.all([till?.close(), kitchen?.close()])
})

beforeEach(async () => {
  await openEmptyTill(app.page, '收银员')
  await press('外带')
})

/** No dialog or box lies over the till any more. */
const uncovered = () => findButton('交接班')

async function order(...dishes: string[]) {
  // A dialog that is still closing would catch the taps meant for the menu.
  await uncovered()
  for (const dish of dishes) await click(`.card ::-p-text(${dish})`)
}

async function openCheckout() {
  await key('F10')
  await app.page.waitForSelector('[aria-label="收银结账"]')
}

/** Answers the question for a receipt, after which the sale stands in the books. */
async function paid({ printing = false } = {}) {
  await says('结账成功！是否需要打印小票？')
  await press(printing ? '打印' : '不打印')
  await uncovered()
  // The sale just made has the highest id, so its number is found without reading it off the
  // screen.
  const [{ order_no }] = await query<{ order_no: string }>(
    'SELECT order_no FROM orders ORDER BY id DESC LIMIT 1',
  )
  return order_no
}

test('a counter sale in cash reaches the books, the kitchen and the receipt', async () => {
  await order('牛肉面', '牛肉面', '清蒸鲈鱼')
  await due('124.50')
  await key('F10')
  // At once: what is typed before there is any field belongs to it too.
  await app.page.keyboard.type('200')
  await app.page.waitForSelector('input[aria-label="实收金额"]:focus')
  await key('Enter')
  const orderNo = await paid({ printing: true })

  // 2 × 28 + 68.50 = 124.50, and from 200 that leaves 75.50 in change.
  expect(await query('SELECT * FROM orders')).toMatchObject([
    {
      original_amount: 124.5,
      final_amount: 124.5,
      pay_method: 'cash',
      received_amount: 200,
      change_amount: 75.5,
      status: 'completed',
      customer_no: 'A0001',
    },
  ])
  // stock_deducted notes what was really taken from stock: 2 for the counted dish and 0 for the
  // other.
  expect(await query('SELECT * FROM order_items ORDER BY id')).toMatchObject([
    { dish_name: '牛肉面', quantity: 2, subtotal: 56, stock_deducted: 2 },
    { dish_name: '清蒸鲈鱼', quantity: 1, subtotal: 68.5, stock_deducted: 0 },
  ])
  expect(await query('SELECT * FROM payment_transactions')).toMatchObject([
    { transaction_no: `PAY${orderNo}`, trade_type: 'pay', pay_method: 'cash', amount: 124.5 },
  ])
  expect(await query('SELECT stock FROM dishes WHERE id = 901')).toEqual([{ stock: 3 }])

  expect(await till.printed(orderNo)).toContain('124.50')
  // The dots of a pattern stop at line ends, so [^]* is used to reach across the lines of the
  // ticket.
  expect(await kitchen.printed(orderNo)).toMatch(/牛肉面 x2[^]*清蒸鲈鱼 x1/)
  // The history is updated in its own time after printing, so it is asked again until both entries
  // are there as successes.
  await eventually(
    async () =>
      (await query('SELECT status FROM print_history')).every(({ status }) => status === 'success'),
    'both tickets in the history',
  )
})

test('a table orders, gets a discount and pays', async () => {
  await press('堂食')
  await press('选择桌台')
  await click('.el-dialog ::-p-text(A01)')
  await order('清蒸鲈鱼', '牛肉面')
  await key('F12')
  await says('下单成功')
  expect(await query('SELECT status FROM tables')).toEqual([{ status: 1 }])

  // The order is taken back from the list, so the discount is given on one that is already placed.
  await key('F5')
  await press('取单')
  await due('96.50')
  await key('F6')
  await press('8.8折')
  await press('确定')
  // 96.50 × 0.88 = 84.92, which makes the discount 11.58.
  await due('84.92')
  await openCheckout()
  await press('银行卡')
  await press('确认结账 (84.92元)')
  await paid()

  expect(await query(`SELECT * FROM orders WHERE table_id = 901`)).toMatchObject([
    {
      original_amount: 96.5,
      discount_rate: 0.88,
      discount_amount: 11.58,
      final_amount: 84.92,
      pay_method: 'card',
      received_amount: 84.92,
      status: 'completed',
    },
  ])
  // Payment sets the table free again.
  expect(await query('SELECT status FROM tables')).toEqual([{ status: 0 }])
})

async function chooseMember() {
  await press('选择会员')
  await fill(app.page, '输入姓名或手机号', '王芳')
  await key('Enter')
  await press('选择此会员')
  await uncovered()
}

test('a member pays from the balance, with a coupon and points', async () => {
  await order('清蒸鲈鱼', '牛肉面')
  await chooseMember()
  await click('main ::-p-text(选择优惠券)')
  await click('.el-select-dropdown ::-p-text(满五十减十)')
  await app.page.locator('.el-switch:has([aria-label="积分抵扣"])').click()
  // 96.50 − 10 − 8 for 800 points
  await due('78.50')
  // A warning takes as much of it.
  await app.page.setViewport({ ...screen, height: 600 })
  const amountInSight = await app.page.$eval('[data-test="amount-due"]', (amount) => {
    // elementFromPoint gives whatever lies on top at that spot, or null outside the window. So the
    // check fails both when the total is covered and when it is pushed out of sight.
    const { left, bottom } = amount.getBoundingClientRect()
    return amount === document.elementFromPoint(left + 5, bottom - 1)
  })
  expect(amountInSight).toBe(true)
  await app.page.setViewport(screen)
  await openCheckout()
  await says('会员余额：¥200.00，支付后余额：¥121.50')
  await key('Enter')
  const orderNo = await paid()

  // The gift money goes first: 50 of the 78.50 comes from it and 28.50 from the principal, which
  // leaves 121.50. All 800 points are spent, and the 78 are newly earned by this sale.
  expect(await query('SELECT * FROM members')).toMatchObject([
    { balance: 121.5, balance_gift: 0, balance_principal: 121.5, points: 78, total_consume: 78.5 },
  ])
  expect(await query('SELECT status FROM member_coupons')).toEqual([{ status: 1 }])
  expect(await query(`SELECT * FROM orders WHERE order_no = '${orderNo}'`)).toMatchObject([
    { final_amount: 78.5, pay_method: 'balance', points_used: 800, points_deduction_amount: 8 },
  ])
})

test('a pay code scanned at the checkout changes nothing there', async () => {
  await order('清蒸鲈鱼')
  await chooseMember()
  await openCheckout()
  await says('支付后余额')
  await scan('134567890123456789')
  await says('扫码未收款')
  // The balance is still the chosen way to pay, so the scan did not switch it.
  await says('支付后余额')
  // The keys still go to the checkout.
  await app.page.keyboard.type('100')
  // 100 − 68.50 = 31.50. Digits left behind by the scan would have made it another amount.
  await says('找零\n¥31.50')
})

test('a member who hands over cash is not charged from the balance', async () => {
  await order('清蒸鲈鱼')
  await chooseMember()
  await openCheckout()
  await says('支付后余额')
  await key('Escape')
  // Faster than the dialog and its field are there.
  await key('F10')
  await app.page.keyboard.type('100')
  await says('找零\n¥31.50')
  await key('Enter')
  const orderNo = await paid()
  // Typing an amount has moved the payment from the balance to cash, though the member stays
  // chosen.
  expect(await query(`SELECT pay_method FROM orders WHERE order_no = '${orderNo}'`)).toEqual([
    { pay_method: 'cash' },
  ])
})

test('an amount typed after a tap into its field replaces the one that was offered', async () => {
  await order('清蒸鲈鱼')
  await openCheckout()
  await click('input[aria-label="实收金额"]')
  await app.page.keyboard.type('100')
  // The offered 68.50 was replaced as a whole. Had the digits been added to it, the change would
  // be different.
  await says('找零\n¥31.50')
  await key('Enter')
  await paid()
})

test('a person vouches for a payment by static code, never the Enter of a scanner', async () => {
  await order('清蒸鲈鱼')
  await openCheckout()
  await press('微信')
  await scan('134567890123456789')
  await says('扫码未收款，请先打开「扫码盒子」再扫描付款码')
  await press('个人收款码')
  await says('请使用微信扫描上方二维码完成支付')
  // A scanner ends its code with this key, so it may not confirm that money has arrived. The
  // button has to be pressed.
  await key('Enter')
  await press('确认已收款')
  await says('请确认顾客是否已完成支付')
  // The question that follows must not be answered by Enter either; the press after it still has
  // to find its button.
  await key('Enter')
  await press('已收款')
  const orderNo = await paid()
  // One such order in the books shows that neither the scan nor the two Enters had stored a sale.
  expect(await query(`SELECT * FROM orders WHERE pay_method = 'wechat'`)).toMatchObject([
    { order_no: orderNo, final_amount: 68.5 },
  ])
})

test('a double tap removes one dish, and leaves the question open that it asks', async () => {
  const tapTwice = async (text: string, meanwhile: () => Promise<unknown>) => {
    const button = await app.page.waitForSelector(`main ::-p-text(${text})`)
    // The spot is taken once, before the first tap. The second tap lands there even if the button
    // has moved or something else has come into its place.
    const { x, y } = await button!.clickablePoint()
    await app.page.mouse.click(x, y)
    await meanwhile()
    // Counted here: on a busy machine the browser would take two touches for two single taps.
    await app.page.mouse.down({ clickCount: 2 })
    await app.page.mouse.up({ clickCount: 2 })
  }
  await order('牛肉面', '清蒸鲈鱼')
  // After the first dish is gone, the same spot may belong to the next one, which the second tap
  // must leave alone.
  await tapTwice('删除', () => due('68.50'))
  await tapTwice('挂单', () => says('确定要挂单吗？'))
  // This can be pressed only if the second tap did not close the question.
  await press('确定')
  await says('挂单成功')
})

test('a price typed on a Chinese keyboard keeps its decimals', async () => {
  await press('临时菜品')
  await fill(app.page, '请输入菜品名称', '加工费')
  await key('Tab')
  // The Chinese full stop has no key in this layout, so the characters are sent as text. It has to
  // be read as a decimal point.
  for (const character of '12。5') await app.page.keyboard.sendCharacter(character)
  await press('添加')
  await due('12.50')
})

test('a clock that is set back does not stop the till', async () => {
  await app.page.evaluate(() => {
    const { now } = Date
    // The real function is kept in now and called from the new one, which would otherwise call
    // itself without end. The till is already open, so it sees time jump back by an hour.
    Date.now = () => now() - 3_600_000
  })
  await order('清蒸鲈鱼')
  await due('68.50')
})

test('a dish that ran out meanwhile stops the sale, and says so', async () => {
  await order('牛肉面')
  await openCheckout()
  // Set behind the till's back, after the dish was put in the cart. The test does not set it back,
  // so a later one that sells 牛肉面 has to give it stock first.
  await run('UPDATE dishes SET stock = 0 WHERE id = 901')
  // Earlier tests left their orders behind, so the count is compared with this one and not with
  // zero.
  const before = await query('SELECT COUNT(*) AS count FROM orders')
  await key('Enter')
  await says('结账失败：「牛肉面」库存不足，无法结账')
  expect(await query('SELECT COUNT(*) AS count FROM orders')).toEqual(before)
  await press('取消')
  await press('清空')
  await says('点菜单为空')
})

test('a shift is opened, and handed over with its cash counted', async () => {
  await press('交接班')
  await press('中班')
  await press('开始班次')
  await says('班次已开始')
  await press('关闭')
  await order('清蒸鲈鱼')
  await openCheckout()
  await key('Enter')
  await paid()

  await nextSecond()
  await press('交接班')
  // The sale of 68.50 comes on top of the 500 with which the shift began.
  await says('¥568.50')
  const counted = await app.page.waitForSelector('.el-form-item ::-p-aria([role="spinbutton"])')
  await counted!.click({ count: 3 })
  await counted!.type('560')
  // Leaving the field makes the typed amount count, and the difference appears.
  await key('Tab')
  await says('短缺')
  // Refused for now: a difference needs a reason before the shift can end.
  await press('确认结束班次')
  await says('存在现金差异，请填写差异原因')
  await app.page.locator('textarea[placeholder^="请说明现金差异原因"]').fill('找零出错')
  await press('确认结束班次')
  await says('班次已结束')

  // The sales of the tests before do not belong to this shift, so it has one order. 560 − 568.50
  // gives the difference of −8.50.
  expect(await query('SELECT * FROM shift_records')).toMatchObject([
    {
      shift_type: '中班',
      status: 'closed',
      order_count: 1,
      total_amount: 68.5,
      expected_cash: 568.5,
      actual_cash: 560,
      difference_amount: -8.5,
    },
  ])
  await press('历史班次')
  await press('详情')
  // The reason that was typed is kept with the shift and can be read in its history.
  await says('找零出错')
})
