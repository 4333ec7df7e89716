/*
 * Checks online payment at the till against a fake relay, whose faults, outcomes and orders the
 * tests set to play the guest and the network. The tests share one till, and each begins with a
 * checkout of 68.50 and a relay reset to success. `booked` compares the relay's latest order with
 * the store's database, so a message on screen does not have to be believed. The test of the power
 * cut kills the shared application and therefore has to stay last.
 */
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import { toFen } from '@/common/money'
import { eventually, startApplication } from '@/testing/browser/application'
import { startOnlineTill } from '@/testing/browser/onlineTill'
import { onScreen } from '@/testing/browser/screen'
import { signInAs } from '@/testing/browser/staff'
import type { RelayFault } from '@/testing/fakes/relay'

const payCode = '284567890123456789'

let till: Awaited<ReturnType<typeof startOnlineTill>>

beforeAll(async () => {
  till = await startOnlineTill()
})
afterAll(() => till?.stop())

beforeEach(async () => {
  // The relay outlives a test, so faults and outcomes set by one would reach into the next.
  till.relay.faults.clear()
  till.relay.outcomes.payCode = 'success'
  await till.checkOut('微信')
})

/** The sales that were booked as paid by the relay's latest order. */
async function booked() {
  const { orderNo, outTradeNo } = till.relay.orders.at(-1)!
  // `extra_data` is compared as text, so the keys must stand in the same order as the application
  // writes them.
  const sales = await till.query<{ pay_method: string; amount: number }>(
    `SELECT o.pay_method, p.amount FROM orders o
     JOIN payment_transactions p ON p.transaction_no = 'PAY' || o.order_no
     WHERE o.status = 'completed' AND p.extra_data = ?`,
    [JSON.stringify({ out_trade_no: outTradeNo, platform_order_no: orderNo })],
  )
  // Whole fen compare exactly: 68.5 becomes 6850.
  return sales.map(({ pay_method, amount }) => [pay_method, toFen(amount)])
}

/**
 * Counts since the relay was started, so tests compare it with a number taken before.
 */
const asked = (operation: string) =>
  till.relay.requests.filter((each) => each.operation === operation).length

const closeWarnings = (page: Page) =>
  page.$$eval('[aria-label="关闭提示"]', (all) =>
    all.forEach((each) => (each as HTMLElement).click()),
  )

async function scanPayCode() {
  await till.press('扫码盒子')
  // A scan goes wherever the cursor is, so it has to wait until the box has it.
  await till.app.page.waitForSelector('input[placeholder^=请扫描顾客付款码]:focus')
  await till.scan(payCode)
}

test('a sale by the merchant’s code is booked once the guest has paid, and by no forged push', async () => {
  const { orderNo, amount } = await till.showCode()
  // These pushes claim what the relay's own order does not say. The till must ask the relay and go
  // by its answer, so after both it still waits for the payment and nothing is booked.
  for (const status of ['success', 'closed'] as const) {
    const before = asked('query')
    till.relay.push({ orderNo, status })
    await eventually(() => asked('query') > before, 'the query about the push')
  }
  await till.findButton('手动确认收款')
  expect(await booked()).toEqual([])

  till.relay.pay(orderNo)
  await till.says('结账成功')
  expect([amount, await booked()]).toEqual([68.5, [['wechat', 6850]]])
})

test('a pay code is asked for again when the scan box has lost its cursor', async () => {
  await till.press('扫码盒子')
  const cursor = () => till.app.page.waitForSelector('input[placeholder^=请扫描顾客付款码]:focus')
  // A click near the corner of either element takes the cursor out of the box. The scan is then
  // refused, and the cursor has to return by itself for the next round.
  for (const beside of ['.hint', '.el-overlay-dialog']) {
    await cursor()
    await (await till.app.page.$$(beside)).at(-1)!.click({ offset: { x: 5, y: 5 } })
    await till.scan(payCode)
    await till.says('扫码未收款，请重新扫描付款码')
  }
  await cursor()
  await till.scan(payCode)
  await till.says('结账成功')
})

test('a pay code that was scanned beside the scan box does not count as paid', async () => {
  for (const method of ['微信', '现金']) {
    await till.press(method)
    await till.scan(payCode)
    await till.says('扫码未收款')
    // Enter after such a scan must lead to a question and not to a booked sale; declining it
    // brings back the checkout with its amount.
    await till.key('Enter')
    await till.says('请确认顾客是否已完成支付')
    await till.press('取消')
    await till.findButton('确认结账 (68.50元)')
  }
  await till.press('取消')
  await till.press('赠送')
  // With nothing due there is no payment to ask about, so here Enter finishes the sale although
  // the scan was refused.
  await till.due('0.00')
  await till.key('F10')
  await till.findButton('确认结账 (0.00元)')
  await till.scan(payCode)
  await till.says('扫码未收款')
  await till.key('Enter')
  await till.says('结账成功')
})

test('a sale by a pay code is booked in the code’s channel once the guest has confirmed', async () => {
  // The charge stays open until `pay` plays the guest who confirms it.
  till.relay.outcomes.payCode = 'pending'
  await scanPayCode()
  await till.says('正在处理支付')
  till.relay.pay(till.relay.orders.at(-1)!.orderNo)
  await till.says('结账成功')
  // The checkout was begun with 微信, but the channel that the scanned code belongs to is what
  // counts.
  expect(await booked()).toEqual([['alipay', 6850]])
})

test('a second touch on what cancelled the code does not confirm the sale under it', async () => {
  await till.app.page.setViewport({ width: 1366, height: 700 })
  await till.showCode()
  await till.touchTwice('取消')
  // Had the second touch confirmed the sale, the checkout could not be cancelled here and 68.50
  // would no longer be due.
  await till.press('取消')
  await till.due('68.50')
})

test('a cancelled code is closed; one that was paid at the last moment is booked', async () => {
  const cancelled = await till.showCode()
  await till.press('取消')
  // `showCode` hands out the relay's own order object, so its status changes when the till closes
  // the order.
  await eventually(() => cancelled.status === 'closed', 'the order to be closed')

  // Sets the status without `pay`, so no push tells the till; it has to find out by asking while
  // it cancels.
  Object.assign(await till.showCode(), { status: 'success' })
  await till.press('取消')
  await till.says('结账成功')
  expect(await booked()).toEqual([['wechat', 6850]])
})

test('a cancelled code of which nothing is known is warned of', async () => {
  // The guest has paid, but the queries fail, so the till can call the order neither paid nor
  // closed. It must warn and book nothing.
  till.relay.faults.set('query', { answer: { status: 502, body: '<h1>Bad Gateway</h1>' } })
  till.relay.pay((await till.showCode()).orderNo)
  await till.press('取消')
  await till.says('请人工核对是否收到付款')
  expect(await booked()).toEqual([])
})

test.each<RelayFault['answer']>(['hang up', { status: 504, body: '{"message":"timeout"}' }])(
  'a charge that is answered with %j is left to be checked by hand',
  async (answer) => {
    const before = asked('micropay')
    till.relay.faults.set('micropay', { answer })
    await scanPayCode()
    await till.says('请务必核实该笔支付状态后再手动结账')
    await till.says(`商户订单号：${till.relay.orders.at(-1)!.outTradeNo}，金额：¥68.50`)
    // One charge and no booking: a repeated charge could take the money twice, as the first may
    // have gone through.
    expect([asked('micropay') - before, await booked()]).toEqual([1, []])
    const question = '上一次付款码收款结果不明'
    await till.says(question)
    await till.press('取消')
    await till.press('扫码盒子')
    await till.says(question)
    await till.press('取消')

    // The same dish rung up again may be the same guest's.
    await till.checkOut('微信')
    await till.press('扫码盒子')
    await till.says(question)
    await till.press('未扣款，再次收款')
    await till.app.page.waitForSelector('input[placeholder^=请扫描顾客付款码]:focus')
    // Saying that nothing was charged opens the scan box again but sends no charge until a code is
    // scanned.
    expect(asked('micropay') - before).toBe(1)
    await closeWarnings(till.app.page)
    // Neither the guest's pay code nor the relay's secret may show up in what the application
    // prints.
    for (const secret of [payCode, till.relay.config.apiSecret])
      expect(till.app.output()).not.toContain(secret)
  },
)

test('what guests pay during a power cut is told of until somebody closes that', async () => {
  const { orderNo } = await till.showCode()
  // A second checkout leaves the first code unpaid, so two payments are open when the power fails:
  // this code and the charge below, which gets no answer.
  await till.checkOut('微信')
  const before = asked('micropay')
  till.relay.faults.set('micropay', { answer: 'silence' })
  await scanPayCode()
  await eventually(() => asked('micropay') > before, 'the charge')
  // SIGKILL leaves the application no chance to tidy up, so what the next start knows must already
  // be on disk.
  process.kill(till.app.pid, 'SIGKILL')
  await till.app.exited
  // Paid while no application is running, so the new one has to learn of it from the relay.
  till.relay.pay(orderNo)

  const app = await startApplication({ dataDir: till.app.dataDir })
  // Stops the second application even if an expectation fails, since `afterAll` knows just the
  // first.
  onTestFinished(app.stop)
  const { key, says, query } = onScreen(() => app.page)
  // Gives a row for the unsettled order and one for each unclear charge; none may be left at the
  // end.
  const open = () =>
    query(`SELECT 1 FROM online_payment_orders
    WHERE platform_order_no = '${orderNo}' AND is_settled = 0
    UNION ALL SELECT 1 FROM unfinished_work WHERE kind = 'pay_code'`)
  await signInAs(app.page, '收银员')
  const payCodeWarning = `付款码收款结果不明：¥68.50，商户订单号：${till.relay.orders.at(-1)!.outTradeNo}`
  const warning = `平台单号：${orderNo}。`
  await says(warning)
  await says(payCodeWarning)
  // Escape does not count as closing the warnings, so both must be back after the next sign-in.
  await key('Escape')
  await signInAs(app.page, '收银员')
  await says(warning)
  await says(payCodeWarning)
  // Another test has left one too.
  await closeWarnings(app.page)
  await eventually(async () => (await open()).length === 0, 'the payment to be settled')
})
