/*
 * Sells the same cart by cash, balance, deposit, relay and QR picture, refunds it in parts and in
 * whole, and checks that payment rows, pages, drawer and member agree after each step. One till
 * and one database serve all tests, and takings are totals over everything booked, so each test
 * that checks them must bring them back to zero for the next. Helpers go from filling the cart
 * through paying to refunding, then compare the books. The last test kills the application and
 * must stay last.
 */
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test } from 'vitest'
import { formatAmount, toFen } from '@/common/money'
import { getTodayLocalDate } from '@/common/time'
import { eventually, startApplication } from '@/testing/browser/application'
import { startOnlineTill } from '@/testing/browser/onlineTill'
import { onScreen } from '@/testing/browser/screen'
import { fill, signInAs } from '@/testing/browser/staff'
import { nextSecond } from '@/testing/browser/steps'

let till: Awaited<ReturnType<typeof startOnlineTill>>
/**
 * Collects console errors and warnings. The splice after each test empties the list as it checks
 * it, so one test's complaints do not fail the next.
 */
const complaints: string[] = []

beforeAll(async () => {
  till = await startOnlineTill()
  // The shift opens at midnight so that it covers all of today's sales. Its reserve of 500 is the
  // base of each drawer figure below.
  const morning = `${getTodayLocalDate()} 00:00:00`
  await till.run(
    `INSERT INTO dishes (id, name, price, stock_enabled, stock) VALUES (901, '牛肉面', 28, 1, 9)`,
    `INSERT INTO members (id, phone, name, balance, balance_principal, balance_gift, points)
     VALUES (901, '13800000001', '王芳', 200, 150, 50, 800)`,
    `INSERT INTO coupons (id, name, type, discount_value) VALUES (901, '十元券', 'cash', 10)`,
    `INSERT INTO member_coupons (id, member_id, coupon_id) VALUES (901, 901, 901)`,
    `INSERT INTO settings (key, value) VALUES ('wechat_qrcode', 'data:image/gif;base64,R0lGODlhAQABAAAAACw=')`,
    `UPDATE settings SET value = 'true' WHERE key = 'auto_reduce_stock'`,
    `INSERT INTO shift_records (employee_id, shift_type, reserve_amount, status, created_at)
     VALUES (1, '早班', 500, 'open', '${morning}')`,
  )
  // Signing in comes before the listener is attached, so only messages after it count as
  // complaints.
  await signInAs(till.app.page, '店长')
  till.app.page.on(
    'console',
    (line) => /error|warn/.test(line.type()) && complaints.push(line.text()),
  )
})
afterEach(() => expect(complaints.splice(0)).toEqual([]))
afterAll(() => till?.stop())

const shows = (selector: string, text: string) =>
  till.app.page.waitForSelector(`${selector} ::-p-text("${text}")`, { visible: true })

/** Two noodles and a fish, for 124.50. */
async function fillCart() {
  // 28 + 28 + 68.50 = 124.50. Waiting for that total makes sure all three clicks have reached the
  // cart before anyone pays.
  await till.goTo('/cashier')
  await till.press('外带')
  for (const dish of ['牛肉面', '牛肉面', '清蒸鲈鱼']) await till.click(`.card ::-p-text(${dish})`)
  await shows('main', '124.50')
}

/**
 * Opens the checkout and presses the given buttons in order. The labels carry the expected amount,
 * so a wrong sum fails here because its button is not found.
 */
async function pay(...steps: string[]) {
  await till.key('F10')
  await till.app.page.waitForSelector('[aria-label=收银结账]')
  for (const step of steps) await till.press(step)
}

async function openOrders() {
  await till.goTo('/orders')
  await till.findButton('详情')
}

/**
 * Gives back one of the two noodles and closes the order again. The amount shown before confirming
 * is checked, since discounts can make it less than the price of 28.
 */
async function returnOneNoodle(paidBack: string) {
  await openOrders()
  await till.press('详情')
  await till.press('退菜')
  await till.press('牛肉面')
  // An emptied field counts as one.
  await till.app.page.click('[aria-label=退菜操作] .el-input-number input', { count: 3 })
  await till.key('Backspace')
  await shows('.key-amount', paidBack)
  await till.press('确认退菜')
  await till.press('确认')
  // The dialog may close only after the return is shown as done, otherwise the caller could read
  // the books too early.
  await shows('[aria-label=订单详情]', '已退')
  await till.click('[aria-label=订单详情] .el-dialog__headerbtn')
}

/**
 * Fills in the refund dialog without sending it. A null amount keeps the full refund, while the
 * string '0' is truthy and is entered as a partial refund of nothing.
 */
async function fillRefund(amount: string | null, confirmation?: string) {
  await openOrders()
  await till.press('退款')
  if (amount) {
    await till.press('部分退款')
    await till.enter('退款金额', amount)
  }
  if (confirmation) await till.press(confirmation)
}

async function confirmRefund(message: string) {
  await till.press('确认退款')
  await till.says(message)
}

const inCash = '我确认已将现金退还给顾客'

/** The day's takings on the orders page, and as the payment rows have them. */
async function expectTakings(net: number) {
  // TOTAL gives 0 where SUM would give null when there are no rows. A deposit taken in advance is
  // left out and counts once it is applied to an order.
  const [{ moved }] = await till.query<{ moved: number }>(
    `SELECT TOTAL(IIF(trade_type = 'refund', -refund_amount, amount)) AS moved
     FROM payment_transactions WHERE trade_type IN ('pay', 'deposit_apply', 'refund')`,
  )
  // Compared in whole fen, because sums such as 106.5 - 23.95 are not exact in floating point.
  expect(toFen(moved)).toBe(toFen(net))
  await shows('.orders .figures', `¥${formatAmount(net)}`)
}

/** Those, and what every other page makes of them. */
async function expectBooks(net: number, drawer: number) {
  // Takes the net turnover and the cash that should be in the drawer. They differ by the reserve
  // of 500 and by whatever was not paid in cash.
  await expectTakings(net)
  const takings = `¥${formatAmount(net)}`
  await till.goTo('/dashboard')
  await shows('.dashboard .figures', takings)
  await till.goTo('/reports')
  await till.says('销售趋势')
  await shows('.figures > :nth-child(2)', takings)

  await till.goTo('/cashier')
  await nextSecond()
  await till.press('交接班')
  await till.says(`净营业额\n${takings}`)
  await till.says(`应有现金\n¥${formatAmount(drawer)}`)
  // Closes the handover without completing it, so the shift stays open for the tests that follow.
  await till.press('关闭')
}

const member = async () => (await till.query('SELECT * FROM members'))[0]

test('a cash sale goes back by dish, in part and in whole; a lost race says why', async () => {
  await fillCart()
  await pay('确认结账 (124.50元)', '不打印')
  await returnOneNoodle('28.00')
  await expectTakings(96.5)

  await fillRefund('0', inCash)
  await shows('[aria-label="反结账/退款"] .key-amount', '¥0.00')
  await till.enter('退款金额', '6.5')
  // Changes the order behind the open dialog, as a second till would. The refund of 6.50 now rests
  // on an outdated amount and must be turned down.
  await till.run('UPDATE orders SET refunded_amount = 1')
  await confirmRefund('退款落库失败：订单状态或已退金额已变化')
  await till.press('全额退款')
  // 96.50 - 1 = 95.50, so the dialog has taken in the changed order. The returned noodle lowered
  // the order's amount and is not part of refunded_amount.
  await shows('[aria-label="反结账/退款"] .key-amount', '¥95.50')
  await till.press('取消')
  await till.run('UPDATE orders SET refunded_amount = 0')
  await fillRefund('6.5', inCash)
  await confirmRefund('退款成功，请确保已退还现金 ¥6.50')
  // 96.50 - 6.50 = 90 is left, and the drawer holds the reserve of 500 plus that 90.
  await expectBooks(90, 590)

  await fillRefund(null, inCash)
  await confirmRefund('退款成功，请确保已退还现金 ¥90.00')
  await expectTakings(0)
  // Two of nine noodles were sold: one came back by dish, the other with the full refund.
  expect(await till.query('SELECT stock FROM dishes WHERE id = 901')).toEqual([{ stock: 9 }])
})

test('a sale from the balance, with a coupon and points, leaves the member as before', async () => {
  await fillCart()
  await till.press('选择会员')
  await fill(till.app.page, '输入姓名或手机号', '王芳')
  await till.key('Enter')
  await till.press('选择此会员')
  await till.click('main ::-p-text(选择优惠券)')
  await till.click('.el-select-dropdown ::-p-text(十元券)')
  await till.click('.el-switch:has([aria-label="积分抵扣"])')
  // 124.50 less 10 for the coupon and 8 for 800 points is 106.50.
  await shows('main', '106.50')
  await pay('确认结账 (106.50元)', '不打印')

  // The dish takes its share of the 18.00 that coupon and points took off.
  await returnOneNoodle('23.95')
  await expectTakings(82.55)
  // The sale used up the 50 of gift money and 56.50 of the principal. The return fills the gift
  // first, so 93.50 + 23.95 = 117.45 with a gift part of 23.95. The 800 points are spent, and the
  // 83 come from the sale.
  expect(await member()).toMatchObject({ balance: 117.45, balance_gift: 23.95, points: 83 })

  await fillRefund('30')
  await confirmRefund('退款成功，¥30.00 已退回会员账户')
  // The balance paid, so the drawer stays at its reserve of 500.
  await expectBooks(52.55, 500)
  // Of the 30, 26.05 fills the gift up to its original 50 and the other 3.95 goes to the
  // principal.
  expect(await member()).toMatchObject({ balance: 147.45, balance_gift: 50, total_consume: 52.55 })

  await fillRefund(null)
  await confirmRefund('退款成功，¥52.55 已退回会员账户')
  await expectTakings(0)
  expect(await member()).toMatchObject({ balance: 200, points: 800, total_consume: 0 })
  expect(await till.query('SELECT status FROM member_coupons')).toEqual([{ status: 0 }])
})

test('a deposit leaves the drawer once', async () => {
  await fillCart()
  await till.press('挂单')
  await till.press('确定')
  await till.says('挂单成功')
  // The parked sale is tied to a reservation whose deposit of 50 was already paid in cash, so
  // 124.50 - 50 = 74.50 is left to pay.
  await till.run(
    `INSERT INTO tables (id, number) VALUES (901, 'A01')`,
    `INSERT INTO table_reservations
       (id, table_id, phone, reservation_time, deposit, deposit_paid, deposit_pay_method)
     VALUES (901, 901, '1', '2026-03-01', 50, 1, 'cash')`,
    `INSERT INTO payment_transactions (transaction_no, order_no, pay_method, trade_type, amount, pay_time)
     VALUES ('DEP901', 'RESV901', 'cash', 'deposit', 50, datetime('now', 'localtime'))`,
    `UPDATE orders SET reservation_id = 901 WHERE status = 'pending'`,
  )
  await till.press('取单')
  await till.press('取单', '.el-table__row')
  await shows('main', '124.50')
  await pay('确认结账 (74.50元)', '不打印')

  await returnOneNoodle('28.00')
  // 74.50 paid now plus the 50 applied, less 28 for the noodle, is 96.50.
  await expectTakings(96.5)
  await fillRefund('6.5', inCash)
  await confirmRefund('退款成功，请确保已退还现金 ¥6.50')
  await expectTakings(90)
  await fillRefund(null, inCash)
  // The last 90 is split into 40 from this payment and 50 from the deposit.
  await till.says('其余 ¥40.00')
  await confirmRefund('请确保已退还现金 ¥40.00，押金 ¥50.00')
  // A drawer of exactly 500 shows the deposit counted once on its way in and once on its way out.
  await expectBooks(0, 500)
})

test('a sale through the relay goes back through it, and not by dish', async () => {
  await fillCart()
  await pay('微信')
  till.relay.pay((await till.showCode()).orderNo)
  await till.press('不打印')

  await openOrders()
  await till.press('详情')
  await till.says('请使用「整单退款」')
  await till.click('[aria-label=订单详情] .el-dialog__headerbtn')

  // The relay drops the connection on the refund request, yet the refund has to end as a success.
  till.relay.faults.set('refund', { answer: 'hang up' })
  await fillRefund('24.5')
  await confirmRefund('退款成功，¥24.50 将原路返回')
  await expectBooks(100, 500)
  till.relay.faults.clear()
  await fillRefund(null)
  await confirmRefund('退款成功，¥100.00 将原路返回')
  await expectTakings(0)
  // The array must match in length as well, so the dropped connection has not left a second refund
  // of 24.50 at the relay.
  expect(till.relay.refunds).toMatchObject([{ refundAmount: 24.5 }, { refundAmount: 100 }])
})

test('a sale against the store’s own QR picture is booked back once a person vouches', async () => {
  // With the gateway off, the payment falls back to the QR picture stored in beforeAll. It stays
  // off until the last test saves the config again.
  await till.app.page.evaluate(
    (config) => window.mensaro.paymentGateway.saveConfig({ ...config, enabled: false }),
    till.relay.config,
  )
  await fillCart()
  await pay('微信', '个人收款码', '确认已收款', '已收款', '不打印')

  // 124.50 - 4.50 leaves 120, and the second round, without an amount, refunds all of it.
  for (const [amount, paidBack, net] of [
    ['4.5', '4.50', 120],
    [null, '120.00', 0],
  ] as const) {
    await fillRefund(amount)
    // The first attempt is turned down because no gateway can pay the money back. Only after that
    // is there something to vouch for.
    await confirmRefund('支付网关不可用')
    await till.press('我确认已在支付平台完成退款操作')
    await confirmRefund(`退款成功，请确保已在支付平台完成 ¥${paidBack} 的退款操作`)
    await expectTakings(net)
  }
})

test('what no money paid goes back too: a deposit is named in full, and points return', async () => {
  // The last digit of the second is added per order. N2 gets 52 and the other two 51, all late in
  // the day, and the steps below take N2 first.
  const lastSecond = `${getTodayLocalDate()} 23:59:5`
  // N1 was paid with 8800 points, N2 by a deposit of 88. N3 cost 124.50, of which 74.50 is already
  // refunded, so only its deposit of 50 is left.
  await till.run(
    `INSERT INTO tables (id, number) VALUES (902, 'A02')`,
    `INSERT INTO table_reservations (id, table_id, phone, reservation_time, deposit, deposit_paid)
     VALUES (902, 902, '1', '2026-03-01', 88, 2), (903, 902, '1', '2026-03-01', 50, 2)`,
    `INSERT INTO orders (id, order_no, status, pay_method, original_amount, final_amount, order_time,
                         pay_time, reservation_id, member_id, points_used)
     SELECT 900 + n, 'N' || n, 'completed', 'cash', 88, IIF(n = 2, 88, 0), '${lastSecond}' || n,
            '${lastSecond}' || n, IIF(n = 2, 902, NULL), 901, IIF(n = 2, 0, 8800)
     FROM (SELECT 1 AS n UNION SELECT 2)`,
    `INSERT INTO orders (id, order_no, status, pay_method, original_amount, final_amount,
                         refunded_amount, order_time, pay_time, reservation_id)
     VALUES (903, 'N3', 'partial_refunded', 'wechat', 124.5, 124.5, 74.5, '${lastSecond}1',
             '${lastSecond}1', 903)`,
    `INSERT INTO payment_transactions (transaction_no, order_no, pay_method, trade_type, amount)
     VALUES ('DEPAPPLY902', 'N2', 'cash', 'deposit_apply', 88),
            ('DEPAPPLY903', 'N3', 'cash', 'deposit_apply', 50)`,
    `INSERT INTO order_items (order_id, order_no, dish_name, price, quantity, subtotal, serving_status)
     VALUES (902, 'N2', '牛肉面', 88, 1, 88, 1)`,
  )
  const { points } = await member()
  await openOrders()
  // The test before this one ended on the orders page, so going there again need not reload it,
  // and the new rows need a refresh.
  await till.press('刷新')
  await till.press('详情')
  await till.says('账单已由押金全额支付，不能单独退菜')
  await till.click('[aria-label=订单详情] .el-dialog__headerbtn')
  await fillRefund(null, inCash)
  await till.says('请确认已将现金 ¥88.00 退还给顾客')
  await confirmRefund('退款成功，请确保已退还现金 ¥88.00')

  // The relay has paid its part back: nothing is left to ask it for.
  await fillRefund(null, inCash)
  await till.says('押金 ¥50.00 请按原收取方式（现金）另行退还')
  expect(await till.app.page.$('[aria-label="反结账/退款"] ::-p-text(系统将自动)')).toBe(null)
  await confirmRefund('退款成功，请确保已退还现金 ¥50.00')

  await till.press('退款')
  await till.says('已用的积分和优惠券将退回会员')
  await till.press('确认退款')
  // No money moves here, so the closing dialog is the sign that the refund is done.
  await till.app.page.waitForSelector('[aria-label="反结账/退款"]', { hidden: true })
  expect(await member()).toMatchObject({ points: Number(points) + 8800 })
})

test('a refund that a power cut kept from the books is told of until it is booked', async () => {
  const { app, relay } = till
  // Turns the gateway on again after the QR picture test switched it off.
  await app.page.evaluate(
    (config) => window.mensaro.paymentGateway.saveConfig(config),
    relay.config,
  )
  await fillCart()
  await pay('微信')
  relay.pay((await till.showCode()).orderNo)
  await till.press('不打印')
  const before = relay.refunds.length
  // The relay takes the refund but never answers, so the application cannot know that it went
  // through. That is the moment to cut the power.
  relay.faults.set('refund', { answer: 'silence' })
  await fillRefund('20')
  await till.press('确认退款')
  // The kill must wait until the relay has the refund, or there would be nothing for the next
  // start to tell of.
  await eventually(() => relay.refunds.length > before, 'the refund')
  // The page may live long enough to miss its host.
  app.page.removeAllListeners('console')
  // SIGKILL leaves the process no chance to tidy up. Its exit is awaited before a second
  // application opens the same data folder.
  process.kill(app.pid, 'SIGKILL')
  await app.exited
  relay.faults.clear()

  const next = await startApplication({ dataDir: app.dataDir })
  onTestFinished(next.stop)
  // The till's own helpers are bound to the dead page, so the new one needs its own set.
  const { goTo, press, says, query } = onScreen(() => next.page)
  await signInAs(next.page, '店长')
  await says('¥20.00 可能已退给顾客')
  await goTo('/orders')
  await press('退款')
  await press('确认退款')
  await says('退款成功，¥20.00 将原路返回')
  await next.page.waitForSelector('::-p-text(可能已退给顾客)', { hidden: true })
  // One more than before, though the refund was confirmed twice: finishing it did not pay the
  // guest a second time.
  expect(relay.refunds.length).toBe(before + 1)
  expect(await query(`SELECT 1 FROM unfinished_work WHERE kind = 'refund'`)).toEqual([])
})
