/*
 * Books one sale of 100 with a refund of 20.50 and follows the resulting 79.50 through dashboard,
 * reports, analyses, workbook and statistics. The tests form one walk through a single
 * application: most start on the page the test before left open, so their order matters. The last
 * one changes an employee's rights and signs in as that employee.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { read, utils } from '@e965/xlsx'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { getTodayLocalDate } from '@/common/time'
import {
  eventually,
  startApplication,
  type RunningApplication,
} from '@/testing/browser/application'
import { onScreen } from '@/testing/browser/screen'
import { addStaff, signInAs } from '@/testing/browser/staff'

/**
 * A home of its own keeps the application's settings and downloads apart from the user's, and
 * gives the workbook test a known folder to look in.
 */
const home = mkdtempSync(join(tmpdir(), 'mensaro-home-'))
const today = getTodayLocalDate()
/**
 * At 18 digits this is beyond 2^53, about 9 × 10^15, so as a number it would lose its last digits.
 */
const orderNo = '202501011200000001'
const complaints: string[] = []

let app: RunningApplication
const { click, goTo, key, press, run, says } = onScreen(() => app.page)

beforeAll(async () => {
  app = await startApplication({ env: { HOME: home, XDG_CONFIG_HOME: home } })
  app.page.on('console', (line) => /error|warn/.test(line.type()) && complaints.push(line.text()))
  await addStaff(app.page)
  // The refund lies in the payment rows alone: net turnover is 100 - 20.50 = 79.50, while the
  // order's own refunded amount is not set. The payment method contains markup to show that charts
  // and lists print it as text.
  await run(
    `INSERT INTO members (id, phone, name, created_at) VALUES (1, '13800000000', '王芳', '${today}')`,
    `INSERT INTO orders
       (id, order_no, status, pay_method, member_id, original_amount, final_amount, order_time)
     VALUES (1, '${orderNo}', 'partial_refunded', '<i>券</i>', 1, 100, 100, '${today} 00:00:01')`,
    `INSERT INTO order_items (order_id, order_no, dish_id, dish_name, price, quantity, subtotal)
     VALUES (1, '${orderNo}', 0, '清蒸鲈鱼', 50, 2, 100)`,
    `INSERT INTO payment_transactions
       (transaction_no, order_no, pay_method, trade_type, amount, pay_time, refund_amount, refund_time)
     VALUES ('P', '${orderNo}', '<i>券</i>', 'pay', 100, '${today} 00:00:01', 0, NULL),
            ('R', '${orderNo}', '<i>券</i>', 'refund', 100, NULL, 20.5, '${today} 00:00:02')`,
  )
  await signInAs(app.page, '老板')
})
afterEach(() => expect(complaints.splice(0)).toEqual([]))
afterAll(async () => {
  await app?.stop()
  rmSync(home, { recursive: true, force: true })
})

const close = async () => {
  await key('Escape')
  await app.page.waitForFunction(() =>
    [...document.querySelectorAll('.el-overlay')].every((each) => !each.checkVisibility()),
  )
}

/**
 * Asks the browser which resources it has fetched. The entries stay for the life of the page, so
 * the check for false has to come before any report is opened.
 */
const chartsLoaded = () =>
  app.page.evaluate(() =>
    performance.getEntriesByType('resource').some(({ name }) => name.includes('echarts')),
  )

test('the dashboard shows the net turnover, and only the reports load the charts', async () => {
  await says('¥79.50')
  expect(await chartsLoaded()).toBe(false)
  await press('数据报表', '.shortcuts')
  await says('营业额(元)')
  expect(await chartsLoaded()).toBe(true)
  await says('¥79.50')
})

test('a day, a slice, a dish and a member open what lies behind them', async () => {
  await click(`.chart svg ::-p-text(${today})`)
  await says(`${today} 订单明细`)
  await press('详情')
  await says('实付 ¥100.00')
  await click('[aria-label=订单详情] .el-dialog__headerbtn')
  await close()

  const ring = await app.page.$('.charts > :last-child .chart svg path')
  const { x, y, height } = (await ring!.boundingBox())!
  // A point 10 pixels from the left edge at half height lies on the ring and not in its hole. The
  // single slice covers all of it.
  await app.page.mouse.move(x + 10, y + height / 2)
  await says('<i>券</i>: ¥79.50 (100%)')
  await app.page.mouse.click(x + 10, y + height / 2)
  await says('<i>券</i> 订单明细')
  await says(`${today} 00:00:01\t王芳\t¥100.00`)
  await close()

  await click('ol ::-p-text(清蒸鲈鱼)')
  await says('2\t¥50.00\t¥100.00')
  await close()
  await click('ol ::-p-text(王芳)')
  await says('1\t¥100.00\t+0')
  await close()
})

test('the comparison and each analysis draw their charts', async () => {
  await press('时段对比')
  await press('今年 vs 去年')
  await says('去年营业额')
  // Nothing was sold last year, and growth from zero is shown as 100%.
  await says('+100.0%')
  await close()

  await press('高级分析')
  await says('客单价(元)')
  await press('菜品贡献度')
  await says('销售额(元)')
  await press('时段分析')
  await says('高峰订单数: 1')
  // The sale at one second past midnight falls into hour 0 and makes up the whole day.
  await says('0:00\t1\t¥79.50\t100.0%')
  await close()
})

test('a workbook keeps order numbers as text, and an empty export is refused', async () => {
  await press('导出报表')
  await says('预计导出 1 条数据')
  await press('导出')
  await says('导出成功')
  // The first eight characters of the date are year and month with their dashes, so adding 01
  // gives the first of the month: 2026-03-15 yields 2026-03-01.
  const file = join(home, 'Downloads', `销售报表_${today.slice(0, 8)}01_${today}.xlsx`)
  // The success notice may come before the file can be seen, so the file is waited for.
  await eventually(() => existsSync(file), 'the download')
  const { SheetNames, Sheets } = read(readFileSync(file))
  expect(SheetNames).toEqual(['统计概览', '订单明细', '菜品销售', '退款明细'])
  // The order number is compared as a string, so a numeric cell would fail.
  expect(utils.sheet_to_json(Sheets['订单明细'])).toMatchObject([
    { 订单号: orderNo, 实付: 100, 已退金额: 0 },
  ])

  // No sale lies in last month, and with the overview sheet switched off as well no section has
  // anything to export.
  await click('.el-form .span-picker input')
  await press('上月')
  await press('统计概览')
  await press('导出')
  await says('导出失败: 没有可导出的数据')
  await press('取消')
})

test('the statistics tell a failed read, and no success after it', async () => {
  await run('ALTER TABLE order_item_additions RENAME TO hidden')
  await goTo('/statistics')
  await says('统计数据加载失败：')
  // The failed read is meant to reach the console. Taking it out of the list here keeps the check
  // after each test from failing on it.
  expect(complaints.splice(0)).toEqual([expect.stringContaining('no such table')])
  // The success notice must be missing now and appear only once the table is back.
  expect(await app.page.evaluate(() => document.body.innerText)).not.toContain('统计数据已更新')

  await run('ALTER TABLE hidden RENAME TO order_item_additions')
  await press('刷新统计')
  await says('统计数据已更新')
  await says('成本回收率')
})

test('the menu alone opens neither page', async () => {
  // Grants the menu entries without the rights to view, so each route must name the missing right
  // and lead away from the page.
  await run(
    `UPDATE employees SET permissions = '["menu_reports","menu_statistics"]' WHERE role = '服务员'`,
  )
  await app.page.evaluate(() => localStorage.clear())
  await signInAs(app.page, '服务员')
  for (const [route, right] of Object.entries({ reports: '查看报表', statistics: '查看统计' })) {
    await goTo(`/${route}`)
    await says(`您没有"${right}"权限`)
    await says('今日营业额')
  }
})
