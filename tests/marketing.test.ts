/*
 * Creates five promotions and a coupon through their editors, sells at the cashier with the
 * promotions in force and then checks the tools that report on them. The second test lives on the
 * data of the first: its totals and conflicts come from that one sale and those promotions.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { getTodayLocalDate } from '@/common/time'
import { startApplication, type RunningApplication } from '@/testing/browser/application'
import { onScreen } from '@/testing/browser/screen'
import { addStaff, fill, signInAs } from '@/testing/browser/staff'
import { stepsOn } from '@/testing/browser/steps'
import { addDays } from '@/ui/lib/reports/span'

let app: RunningApplication
const { click, due, enter, goTo, key, press, query, run, says } = onScreen(() => app.page)
const { choose } = stepsOn(() => app.page)

beforeAll(async () => {
  app = await startApplication()
  await addStaff(app.page)
  // These ids lie beyond 2^53, where a JavaScript number holds only even ones. Converted, the fish
  // (…995) and the tea (…997) would both become …996, and a promotion for one would hit the other.
  await run(
    `INSERT INTO dish_categories (id, name) VALUES (9007199254740993, '茶饮')`,
    `INSERT INTO dishes (id, name, price, category_id) VALUES
       (9007199254740995, '鲈鱼', 100, NULL), (9007199254740997, '奶茶', 10, 9007199254740993),
       (9007199254740999, '凉菜', 6, NULL)`,
    `INSERT INTO members (phone, name, level_id) VALUES ('13800000001', '王芳', 1)`,
  )
  await signInAs(app.page, '老板')
})
afterAll(() => app?.stop())
beforeEach(() => goTo('/marketing'))

async function begin(tab: string, button: string, name: string) {
  await press(tab)
  await press(button)
  await enter(tab === '优惠券' ? '优惠券名称' : '活动名称', name)
}

/**
 * Clicking the title takes the focus from the field and closes a calendar that lies over the
 * buttons.
 */
const leaveField = () => click('.el-dialog__title')

/** Typed without a click, after which the calendar may lie over the field. */
async function aroundToday(field: '日期' | '时间') {
  const time = field === '时间' ? ' 12:00:00' : ''
  // From yesterday to the day after tomorrow, so that today is inside even if the run passes
  // midnight.
  for (const [end, days] of Object.entries({ 开始: -1, 结束: 2 })) {
    const day = addDays(getTodayLocalDate(), days)
    await app.page.type(`.el-dialog [placeholder="${end}${field}"]`, day + time)
  }
  await leaveField()
}

async function save(name: string) {
  await leaveField()
  await press('确定')
  // The switch with this name appears in the list once the promotion is stored.
  await app.page.waitForSelector(`[aria-label="启用${name}"]`)
}

test('a promotion of each kind changes the price at the cashier as its editor says', async () => {
  const { page } = app
  await begin('满减活动', '新增满减活动', '满百减十')
  // Confirmed without a time on purpose: the dialog must refuse and stay open to be completed.
  await press('确定')
  await says('请选择活动时间')
  await aroundToday('时间')
  await save('满百减十')

  await begin('限时折扣', '新增限时折扣', '鲈鱼八五折')
  await enter('折扣比例', '0.85')
  await says('8.5折 (原价 x 0.85)')
  await aroundToday('日期')
  await press('指定菜品')
  await choose('请选择菜品', '鲈鱼')
  await save('鲈鱼八五折')

  await begin('第二份半价', '新增第二份半价', '第二杯半价')
  await press('按分类选择')
  await press('茶饮 (1个菜品)')
  await aroundToday('日期')
  await save('第二杯半价')

  await begin('会员日', '新增会员日活动', '天天会员日')
  // All seven days, so that the test holds on whichever day it runs.
  for (const day of '一二三四五六日') await press(`周${day}`)
  await press('减免金额')
  await choose('留空表示全部会员等级', '普通会员')
  await save('天天会员日')

  await begin('满赠活动', '新增满赠活动', '满百送凉菜')
  await choose('请选择赠送的菜品', '凉菜 (¥6)')
  await save('满百送凉菜')

  await begin('优惠券', '新增优惠券', '九元券')
  await press('代金券')
  await enter('优惠内容', '9')
  await save('九元券')
  await press('发放')
  await enter('会员手机号', '13800000001')
  await says('已找到会员：王芳，余额：0元')
  await press('确认发放')
  await says('成功发放 1 张优惠券')

  await goTo('/cashier')
  await press('外带')
  await click('.card ::-p-text(奶茶)')
  await due('10.00')
  await click('.card ::-p-text(奶茶)')
  // The second tea costs half: 10 + 5.
  await due('15.00')
  await click('.card ::-p-text(鲈鱼)')
  // 120 − 5 for the second tea − 15 off the fish − 10; the gift is free.
  await due('90.00')
  await press('选择会员')
  await fill(page, '输入姓名或手机号', '王芳')
  await page.keyboard.press('Enter')
  await press('选择此会员')
  // The member day takes off 1 more once a member is known.
  await due('89.00')
  await key('F10')
  await press('银行卡')
  await press('确认结账 (89.00元)')
  await says('结账成功')
  await press('不打印')
  // The gift is booked as an item of the order although it adds nothing to the price.
  expect(await query('SELECT dish_name FROM order_items WHERE is_gift')).toEqual([
    { dish_name: '凉菜' },
  ])
})

test('the tools show those promotions, their conflicts and what they brought', async () => {
  const close = () => key('Escape')
  await press('效果统计')
  // 5 for the tea, 15 for the fish, 10 for the full hundred and 1 for the member day.
  await says('优惠总额\n¥31.00')
  await says('带动销售额\n¥89.00')
  await close()

  await press('冲突检测')
  await press('开始检测')
  // Five promotions, without the coupon, make 5 × 4 / 2 = 10 pairs.
  await says('检测到 10 处潜在冲突')
  await close()

  await press('优惠模拟')
  await choose('不使用优惠券', '九元券（减 9 元，满 100 可用）')
  // The two do not add up, and 10 off beats the coupon's 9.
  await says('满减 × 券：非双方可叠加，取高者——满减生效')
  // One below the 100 that both ask for, so the coupon is deselected and nothing comes off.
  await enter('订单金额', '99')
  await says('不使用优惠券')
  await says('¥99.00（共优惠 ¥0.00）')
  await press('关闭')

  await press('活动日历')
  await click('.month .today')
  await says('满100减10')
})
