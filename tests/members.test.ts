/*
 * Follows a member's account through recharge, purchase, points, refund and closing, and compares
 * balance, ledger and till after each movement of money. Further tests cover selection across
 * pages, the quick search and a level stored by name. They share one application and database, and
 * the first must run while its member is the only one, because the books are added up without a
 * filter.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from '@/testing/browser/application'
import { onScreen } from '@/testing/browser/screen'
import { addStaff, fill, signInAs } from '@/testing/browser/staff'
import { stepsOn } from '@/testing/browser/steps'

let app: RunningApplication
const { click, enter, findButton, goTo, key, press, query, run, says, scan } = onScreen(
  () => app.page,
)
const { choose, registerMember } = stepsOn(() => app.page)

beforeAll(async () => {
  app = await startApplication()
  await addStaff(app.page)
  // The coupon's id is 2^53 + 2. The next one up ends in 995 and has no exact JavaScript number,
  // so an id converted on the way would miss its coupon.
  await run(
    `INSERT INTO dishes (name, price) VALUES ('清蒸鲈鱼', 68.55)`,
    `INSERT INTO recharge_gifts (recharge_amount, gift_type, gift_value)
     VALUES (200, 'cash', '{"amount":80.1}')`,
    `INSERT INTO points_exchange_items (name, type, points_required) VALUES ('马克杯', 'gift', 50)`,
    // In a chain store the store's own coupons count on from head office's.
    `INSERT INTO coupons (id, name, type, discount_value) VALUES (9007199254740994, '总部券', 'cash', 1)`,
  )
  await signInAs(app.page, '老板')
})
afterAll(() => app?.stop())

async function rowAction(label: string) {
  await press('更多', '.el-table__row')
  await press(label)
}

/** The account as it stands, as its ledger adds up, and the money that went through the till. */
async function expectBooks(principal: number, gift: number, cash: number) {
  // Rounded to the fen, as a sum of binary fractions can be off by a hair and toEqual compares
  // exactly.
  const balance = Math.round((principal + gift) * 100) / 100
  // TOTAL gives 0 for no rows where SUM gives null. A subquery used as a value yields its first
  // row, so the descending order picks the latest balance.
  expect(
    await query(`SELECT balance, balance_principal, balance_gift,
      (SELECT ROUND(TOTAL(amount), 2) FROM member_transactions) AS ledgerPrincipal,
      (SELECT ROUND(TOTAL(gift_amount), 2) FROM member_transactions) AS ledgerGift,
      (SELECT balance FROM member_transactions ORDER BY id DESC) AS ledgerBalance,
      (SELECT ROUND(TOTAL(amount - refund_amount), 2) FROM payment_transactions
       WHERE pay_method = 'cash') AS cash
      FROM members`),
  ).toEqual([
    {
      balance,
      balance_principal: principal,
      balance_gift: gift,
      ledgerPrincipal: principal,
      ledgerGift: gift,
      ledgerBalance: balance,
      cash,
    },
  ])
}

test('the books agree to the fen from a registration to the closing of the account', async () => {
  const { page } = app
  await goTo('/members')
  await says('暂无会员数据')
  await registerMember('13800000001', '王芳')
  await says('注册成功')

  await press('充值')
  await findButton('确认充值')
  // A stray scan is no amount: the one before it stands again, to be typed over.
  await scan('134567890123456789')
  expect(await page.$eval('input:focus', ({ value }) => Number(value))).toBe(100)
  await page.keyboard.type('200000')
  await press('确认充值')
  await says('充值金额须在1至100000元之间')
  await press('取消')

  // Typed over the amount that the dialog opens with, not behind it.
  await press('充值')
  await findButton('确认充值')
  // Reaches the 200 of the recharge gift exactly. Typed behind the 100 it would read 100200 and be
  // refused.
  await page.keyboard.type('200')
  await says('已匹配充值活动：充值满¥200，赠送 ¥80.1')
  // Straight from the field to a double click.
  await (await page.waitForSelector('.el-input-number input'))!.click({ count: 3 })
  await page.keyboard.type('200.2')
  // Two clicks must book one recharge: the books below expect 200.2, not 400.4.
  await (await findButton('确认充值')).click({ count: 2 })
  await says('充值成功')
  await expectBooks(200.2, 80.1, 200.2)

  await click('.el-table__row .el-checkbox')
  await press('批量发优惠券')
  await enter('优惠券名称', '新客券')
  await enter('满减金额', '50')
  await enter('有效期', '2099-01-01')
  await press('确定发放')
  await says('成功发放 1 张优惠券')

  await goTo('/cashier')
  await press('外带')
  await click('.card')
  await press('选择会员')
  await fill(page, '输入姓名或手机号', '王芳')
  await page.keyboard.press('Enter')
  await press('选择此会员')
  await click('::-p-text(选择优惠券)')
  await click('.el-select-dropdown ::-p-text(新客券)')
  // 68.55 passes the coupon's minimum of 50, and 10 comes off.
  await page.waitForSelector('[data-test="amount-due"]::-p-text(¥58.55)')
  await key('F10')
  // 200.2 + 80.1 − 58.55.
  await says('支付后余额：¥221.75')
  await press('确认结账 (58.55元)')
  await says('结账成功')
  await press('不打印')
  // The purchase is taken from the gift money first, 80.1 − 58.55 = 21.55; the principal and the
  // cash in the till stay as they were.
  await expectBooks(200.2, 21.55, 200.2)

  await goTo('/members')
  await rowAction('积分兑换')
  // 58.55 spent gives 58 points. The mug costs 50, and the 8 left are too few for another.
  await says('当前积分：58')
  await press('兑换')
  await press('确认兑换')
  await says('兑换成功，礼品已入账待核销')
  await says('积分不足')
  await press('关闭')
  // An exchange of points moves no money.
  await expectBooks(200.2, 21.55, 200.2)

  await rowAction('注销')
  // Closing is refused as long as there is a balance or a gift not yet handed over; the steps
  // below clear one after the other.
  await says('· 账户余额 ¥221.75 未清退\n· 未核销赠品 1 份')
  await press('知道了')

  await rowAction('赠品')
  await press('使用')
  await press('确认')
  await says('暂无未使用的赠品')
  await press('关闭')

  await rowAction('退款')
  // One fen above the principal, though well below the whole balance of 221.75: gift money is not
  // paid out.
  await enter('退款金额', '200.21')
  await says('退款金额不能超过本金余额（赠送金不可退）\n退款原因')
  await enter('退款金额', '200.2')
  await choose('请选择退款原因', '会员注销')
  await enter('详细说明', '搬去外地了')
  await press('确认退款')
  await says('退款 ¥200.20 吗，同时剩余赠送金 ¥21.55 将全部作废')
  await press('确认退款')
  await says('退款成功')
  // The refund returns 200.2 from the till and voids the remaining 21.55, so every sum ends at
  // zero.
  await expectBooks(0, 0, 0)

  await rowAction('记录')
  await says('0.00（消耗赠送 -58.55）')
  await key('Escape')

  await rowAction('注销')
  await says('剩余 8 积分将一并作废')
  await press('确认注销')
  await says('暂无会员数据')
  // The row is kept and marked. Its phone number gets a suffix and the name is replaced.
  expect(await query('SELECT phone, name, status FROM members')).toEqual([
    { phone: '13800000001#DEL#1', name: '已注销会员', status: 0 },
  ])
})

test('a selection spans pages, and the quick search leads to the member', async () => {
  const { page } = app
  // Thirty members, 李10 to 李39, whose phone numbers end in the same two digits.
  await run(`WITH RECURSIVE n(i) AS (SELECT 10 UNION ALL SELECT i + 1 FROM n WHERE i < 39)
             INSERT INTO members (phone, name) SELECT '139000000' || i, '李' || i FROM n`)
  // The rows were written straight to the database, so the list is left and opened again to load
  // them.
  await goTo('/about')
  await page.waitForSelector('.el-autocomplete', { hidden: true })
  await goTo('/members')
  await page.setViewport({ width: 1366, height: 768 })
  await says('李39\n13900000039')
  // At this width the table must fit without scrolling sideways.
  await page.waitForFunction(() => {
    const { scrollWidth, clientWidth } = document.querySelector('.el-table .el-scrollbar__wrap')!
    return scrollWidth <= clientWidth
  })
  await click('[aria-label="选择李39"]')
  await click('.btn-next')
  // The newest come first, so 李10 is on the next page; the choice of 李39 must survive the turn.
  await click('[aria-label="选择李10"]')
  await press('批量修改等级')
  await choose('请选择等级', '金卡会员')
  await press('确定')
  await says('成功修改 2 个会员等级为 金卡会员')
  expect(await query("SELECT name FROM members WHERE level = '金卡会员'")).toEqual([
    { name: '李10' },
    { name: '李39' },
  ])

  // Matches the ten from 李30 to 李39; the details opened below are those of the first, 李39.
  await fill(page, '输入手机号或姓名', '李3')
  await page.keyboard.press('Enter')
  await says('查询结果')
  await press('查看详情')
  await says('会员详情')
  await says('手机号\t13900000039')
})

test('a level that is known by its name alone gives its discount once the account is saved', async () => {
  // Gives the level by name and no level_id.
  await run(`INSERT INTO members (phone, name, level) VALUES ('13700000001', '赵敏', '金卡会员')`)
  await goTo('/about')
  await goTo('/members')
  await says('赵敏')
  await rowAction('编辑')
  // Saved without a change; this alone must fill in the level_id that the join below relies on.
  await press('确定')
  await says('更新成功')
  expect(
    await query(`SELECT l.name FROM members m JOIN member_levels l ON l.id = m.level_id
                 WHERE m.name = '赵敏'`),
  ).toEqual([{ name: '金卡会员' }])
})
