/*
 * Checks the order page on three orders written straight into the database: printing, the period,
 * search and export, refunds and rights. The tests share one application, a fake printer and a
 * temporary home, and run in order: the refund test works on the list that the export test has
 * searched, and the last one counts on the orders as the refunds left them.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { read, utils } from '@e965/xlsx'
import iconv from 'iconv-lite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { getTodayLocalDate } from '@/common/time'
import {
  eventually,
  startApplication,
  type RunningApplication,
} from '@/testing/browser/application'
import { onScreen } from '@/testing/browser/screen'
import { addStaff, fill, signInAs } from '@/testing/browser/staff'
import { startFakePrinter } from '@/testing/fakes/printer'

const home = mkdtempSync(join(tmpdir(), 'mensaro-home-'))
const today = getTodayLocalDate()

let app: RunningApplication
let printer: Awaited<ReturnType<typeof startFakePrinter>>
const { press, click, says, goTo, run, query, findButton } = onScreen(() => app.page)

beforeAll(async () => {
  // Started before the application, since its address goes into the printer's row below.
  printer = await startFakePrinter()
  app = await startApplication({ env: { HOME: home, XDG_CONFIG_HOME: home } })
  await addStaff(app.page)
  // N1 and N3 belong to table A01 and employee 1, N2 to neither, and N3 has no lines. The times
  // are the first seconds of today, so the orders count as today's, with N1 the latest and first
  // in the list.
  await run(
    `INSERT INTO tables (id, number) VALUES (901, 'A01')`,
    `INSERT INTO orders (id, order_no, status, pay_method, table_id, employee_id, final_amount, order_time)
     VALUES (1, 'N1', 'completed', 'cash', 901, 1, 56, '${today} 00:00:03'),
            (2, 'N2', 'completed', 'cash', NULL, NULL, 28, '${today} 00:00:02'),
            (3, 'N3', 'merged', NULL, 901, 1, 30, '${today} 00:00:01')`,
    `INSERT INTO order_items (order_id, order_no, dish_name, price, quantity, subtotal, serving_status)
     VALUES (1, 'N1', '牛肉面', 28, 2, 56, 1), (2, 'N2', '牛肉面', 28, 1, 28, 1)`,
    `INSERT INTO printers (name, type, status, print_mode, connection_type, escpos_config)
     VALUES ('前台', 'cashier', 1, 'escpos', 'network', '${JSON.stringify(printer.config)}')`,
    `INSERT OR REPLACE INTO settings (key, value) VALUES ('print_copies', '2')`,
  )
  await signInAs(app.page, '老板')
  await goTo('/orders')
})
afterAll(async () => {
  await app?.stop()
  await printer?.close()
  rmSync(home, { recursive: true, force: true })
})

/**
 * Takes out all jobs that have come, so that the next call starts from none and a surplus receipt
 * shows up in the comparison. A job is decoded from GBK and cut down to what identifies it, such
 * as `N1,A01`, or `N2` for an order without a table.
 */
const printed = async (count: number) => {
  await eventually(() => printer.jobs.length >= count, `${count} receipts`)
  return printer.jobs.splice(0).map((job) =>
    iconv
      .decode(job, 'gbk')
      .match(/N\d|A01/g)
      ?.join(),
  )
}

test('a reprint has the store’s copies, a batch one each; an order without lines fails alone', async () => {
  await press('打印')
  await says('打印成功')
  // Two receipts, because `print_copies` is 2; the batch below prints one for each order in spite
  // of it.
  expect(await printed(2)).toEqual(['N1,A01', 'N1,A01'])

  // The box in the header ticks all three orders; N3 has nothing to print and must not hold up the
  // others.
  await click('th .el-checkbox')
  await press('批量打印')
  await press('确认打印')
  await says('批量打印完成，成功 2 个，失败 1 个')
  expect(await printed(2)).toEqual(['N1,A01', 'N2'])
})

test('the first click on the period opens its calendar', async () => {
  await click('.period input')
  await app.page.waitForSelector('.el-date-range-picker', { visible: true })
  // Typed into the field that the first click opened, with Tab leading on to the end. No order
  // dates from 2020, so the list becomes empty.
  await app.page.keyboard.type('2020-01-01 00:00')
  await app.page.keyboard.press('Tab')
  await app.page.keyboard.type('2020-01-02 00:00')
  await app.page.keyboard.press('Tab')
  await says('未找到匹配的订单')
  await app.page.waitForSelector('.el-date-range-picker', { hidden: true })
  // The icon that clears the period needs the pointer over the field.
  await app.page.hover('.period')
  await click('.period .el-range__close-icon')
  await says('共 3 条')
})

test('the export holds what the search found', async () => {
  // Lower case on purpose of the search: `a01` has to find table A01 and with it N1 and N3.
  await fill(app.page, '搜索订单号', 'a01')
  await says('共 2 条')
  await press('导出')
  await says('导出成功！文件名：订单数据_')
  const folder = join(home, 'Downloads')
  // The folder may not exist before the first download; the check gives false then, and
  // `eventually` tries again.
  const name = await eventually(() => {
    return existsSync(folder) && readdirSync(folder).find((file) => file.endsWith('.xlsx'))
  }, 'the download')
  const { Sheet1 } = read(readFileSync(join(folder, name))).Sheets
  // `toMatchObject` looks at the named columns alone, but the number of rows must agree, so N2 may
  // not be there. 菜品数 is 1 for two bowls, as it counts lines.
  expect(utils.sheet_to_json(Sheet1)).toMatchObject([
    { 订单号: 'N1', 桌台: 'A01', 菜品数: 1, 实收金额: '¥56.00', 支付方式: '现金' },
    { 订单号: 'N3', 状态: '已并台' },
  ])
})

test('an order that another window refunds meanwhile gives nothing back again', async () => {
  await press('详情')
  await press('退菜')
  await press('牛肉面')
  // Written past the page, which still takes the order for completed. The refund must be refused
  // and the detail reloaded to show the new status.
  await run(`UPDATE orders SET status = 'partial_refunded', refunded_amount = 1 WHERE id = 1`)
  await press('确认退菜')
  await press('确认')
  await says('退菜失败：订单状态已变化')
  await app.page.waitForSelector('[aria-label=退菜操作]', { hidden: true })
  await app.page.waitForSelector('[aria-label=订单详情] ::-p-text(部分退款)')
  await click('[aria-label=订单详情] .el-dialog__headerbtn')

  await findButton('退款')
  // The same for a whole refund: the button is on screen before the status changes, so the press
  // acts on an outdated row.
  await run(`UPDATE orders SET status = 'refunded' WHERE id = 1`)
  await press('退款')
  await says('该订单已退款')
  await app.page.waitForSelector('.el-table__row ::-p-text(已退款)')
})

test('without the rights, one sees the day’s figures but only one’s own orders', async () => {
  await run(
    `UPDATE employees SET permissions = '["menu_orders","refund_unserved"]' WHERE role = '服务员'`,
  )
  // Drops the owner's session, so that the waiter can sign in.
  await app.page.evaluate(() => localStorage.clear())
  await signInAs(app.page, '服务员')
  await goTo('/orders')
  // N1 and N3 belong to employee 1, so N2, which names no employee, is the one left.
  await says('共 1 条')
  await fill(app.page, '搜索订单号', 'N1')
  await says('同事的订单需要“查看所有订单”权限')
  await fill(app.page, '搜索订单号', 'N2')
  await says('共 1 条')
  // 56 + 28 is 84: N1 counts although it has been refunded since, and the merged N3 with its 30
  // does not.
  await says('¥84.00')
  await press('导出')
  await says('您没有"导出数据"权限')
  await press('退款')
  await says('您没有反结账权限')
  await press('详情')
  await press('退菜')
  // The line is marked as served, and this role may take back just what is unserved.
  await app.page.waitForSelector('[aria-label=退菜操作] .el-checkbox.is-disabled')
  // The one entry is from the owner's export above; the refused one has added none.
  expect(await query(`SELECT 1 FROM operation_logs WHERE action = '导出数据'`)).toHaveLength(1)
})
