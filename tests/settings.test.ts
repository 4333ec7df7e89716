/*
 * Drives the settings pages in a browser and checks what each tab stores, logs and changes
 * elsewhere, as far as the printed receipt. The tests share one application and one data folder
 * and run in order, so what one leaves behind, such as a counter, a backup file or a fee, is there
 * for the next. Most begin with `openSettings`, which signs the owner in, and compare the screen
 * with the rows that `storedSettings` or `query` reads.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { toBuffer } from 'qrcode'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import {
  eventually,
  startApplication,
  type RunningApplication,
} from '@/testing/browser/application'
import { onScreen } from '@/testing/browser/screen'
import { addStaff, fill, signInAs, staffPassword } from '@/testing/browser/staff'
import { stepsOn } from '@/testing/browser/steps'
import { answerDialogs } from '@/testing/dialogs'
import { startFakeHeadOffice } from '@/testing/fakes/headOffice'
import { startFakePrinter } from '@/testing/fakes/printer'
import { startFakeRelay } from '@/testing/fakes/relay'
import { valuesOf } from '@/ui/lib/settings/fields'
import {
  cashierKeys,
  customerNoCounters,
  customerNoKeys,
  memberKeys,
  storeKeys,
  systemKeys,
} from '@/ui/lib/settings/keys'

const dataDir = mkdtempSync(join(tmpdir(), 'mensaro-'))
let app: RunningApplication
/**
 * The helpers get a function instead of a page, because `start` can put a new application into
 * `app` and they have to follow it.
 */
const { click, due, enter, goTo, key, press, query, run, says } = onScreen(() => app.page)
const { choose, giveOwnerPassword } = stepsOn(() => app.page)

async function start() {
  app = await startApplication({ dataDir })
  await app.page.setViewport({ width: 1366, height: 768 })
}

beforeAll(async () => {
  answerDialogs()
  await start()
  await addStaff(app.page)
  await run(`INSERT INTO dishes (name, price) VALUES ('清蒸鲈鱼', 68.5)`)
})
afterAll(async () => {
  // `app` is still undefined if the start failed. The folder is removed with retries, as files may
  // stay in use for a moment after the stop.
  await app?.stop()
  rmSync(dataDir, { recursive: true, force: true, maxRetries: 10 })
})

async function openSettings() {
  await signInAs(app.page, '老板')
  await goTo('/settings')
  await press('全部设置')
}

/**
 * Looks inside the strip only, as a tab's label may stand elsewhere on the page too.
 */
const openTab = (label: string) => press(label, '.strip')

/**
 * Flips the switch whichever way it stands, so the caller has to know its state beforehand.
 */
const turn = (label: string) => click(`.el-switch:has([aria-label="${label}"])`)

/**
 * Without a matching row this gives an empty array, which is truthy; whoever waits for a row must
 * test the length.
 */
const logged = (action: string) =>
  query('SELECT details FROM operation_logs WHERE action = ?', [action])

/**
 * Values come as the text in the table, so numbers are compared as strings, such as '60'.
 */
async function storedSettings() {
  const rows = await query<{ key: string; value: string }>('SELECT key, value FROM settings')
  return Object.fromEntries(rows.map(({ key, value }) => [key, value]))
}

test('whoever has the menu but not the right is sent home', async () => {
  await run(`UPDATE employees SET permissions = '["menu_settings"]' WHERE username = '服务员'`)
  await signInAs(app.page, '服务员')
  await goTo('/settings')
  await says('您没有"系统设置"权限')
  await app.page.waitForFunction(() => location.hash === '#/dashboard')
})

test('the monitor gives a new store its real size, and asks for a first backup', async () => {
  await openSettings()
  // The figures arrive after the page itself, so the check waits until the count of log entries
  // has left zero.
  await app.page.waitForFunction(() => /日志记录数\s+[1-9]/.test(document.body.innerText))
  await press('运行检查')
  await says('从未进行过数据备份')
  // A figure in KB needs at least three digits, so 0 KB or 96 KB would fail; any figure in MB will
  // do.
  expect(await app.page.evaluate(() => document.body.innerText)).toMatch(
    /数据库大小正常 \((\d{3}[\d.]* KB|[\d.]+ MB)\)/,
  )
  // A timed one counts too, though nobody has noted it.
  await app.page.evaluate(() => window.mensaro.autoBackup.trigger('daily'))
  await openSettings()
  await app.page.waitForFunction(() => /最后备份\s+20/.test(document.body.innerText))
  // The backup test further down takes the first file it finds in this folder, so none may stay
  // behind.
  for (const file of readdirSync(join(dataDir, 'backups'))) rmSync(join(dataDir, 'backups', file))
})

test('tabs that are saved untouched change nothing, and no number is drawn twice', async () => {
  // Both readings go through the same keys, the counters included, so a number put back by a save
  // would show as a difference.
  const meaning = async () =>
    valuesOf(
      {
        ...storeKeys,
        ...systemKeys,
        ...cashierKeys,
        ...memberKeys,
        ...customerNoKeys,
        ...customerNoCounters,
      },
      await storedSettings(),
    )
  await openSettings()
  await openTab('顾客编号设置')
  await says('未生成')
  // The tab has already been drawn when this number is taken behind its back. Saving it must not
  // bring the older counter back, or the number would be given out twice. `before` is read after
  // the draw and so holds the newer state.
  await app.page.evaluate(() => window.mensaro.db.generateCustomerNo())
  const before = await meaning()

  for (const [tab, button, success] of [
    ['门店信息', '保存', '门店信息保存成功'],
    ['系统设置', '保存', '系统设置保存成功'],
    ['收银设置', '保存', '收银设置保存成功'],
    ['会员设置', '保存', '会员设置保存成功'],
    ['顾客编号设置', '保存设置', '顾客编号设置保存成功'],
    ['副屏设置', '保存设置', '副屏设置保存成功'],
    ['叫号语音', '保存设置', '叫号设置已保存'],
    ['数据管理', '保存设置', '日志保留期限设置已保存'],
  ]) {
    await openTab(tab)
    await press(button)
    // All eight messages differ, so one that is still on the screen cannot pass for the next save.
    await says(success)
  }
  expect(await meaning()).toEqual(before)
  expect(await storedSettings()).toMatchObject({ font_size: '16', log_retention_days: '90' })

  await openTab('顾客编号设置')
  await press('重置今日编号')
  await press('确定')
  await says('编号已重置')
  // The later sale expects the number K0001, so the counter has to stand at 0 from here on.
  expect(await storedSettings()).toMatchObject({ customer_no_sequence_walk_in: '0' })
})

test('opening hours are copied between days, and emptied boxes keep their old numbers', async () => {
  /** A tapped field has selected what it holds. */
  async function typeOver(field: string, text: string) {
    await click(field)
    // Typing replaces the selection; an empty text types nothing, so Backspace has to delete it.
    await (text ? app.page.keyboard.type(text) : key('Backspace'))
    // Leaving the field makes the browser fire its change event.
    await key('Tab')
  }
  await openSettings()
  await openTab('门店信息')
  await click('.hours .el-switch')
  // The week begins with Sunday, dayIndex 0, so the second row is Monday.
  const monday = '.hours .el-table__row:nth-child(2)'
  await typeOver(`${monday} [placeholder=结束]`, '200')
  await press('复制到', monday)
  await press('复制到工作日')
  await press('添加时段', monday)
  await press('周末休息')
  await press('保存')
  await says('门店信息保存成功')
  const week = (await storedSettings()).business_hours_weekly
  // A closed day keeps its time ranges; only isOpen turns false.
  expect(week).toContain(
    '[{"dayIndex":0,"dayName":"周日","isWeekend":true,"isOpen":false,"timeRanges":[{"start":"09:00","end":"22:00"}]}',
  )
  // Monday's 02:00 and its copies on the other four working days make five. The slot added to
  // Monday after the copying accounts for the single 14:00; if the days shared one list, it would
  // turn up five times.
  expect([week.match(/"02:00"/g)?.length, week.match(/"14:00"/g)?.length]).toEqual([5, 1])

  await openTab('会员设置')
  await press('启用等级自动升级')
  await typeOver('[aria-label=银卡会员所需累计消费]', '')
  await press('保存')
  await says('会员设置保存成功')
  // The emptied box of level 2 falls back to 1000. Levels without a number are stored without the
  // key, not with null or 0.
  expect(JSON.parse((await storedSettings()).member_upgrade_rules)).toEqual([
    { level_id: 1, level_name: '普通会员' },
    { level_id: 2, level_name: '银卡会员', required_amount: 1000 },
    { level_id: 3, level_name: '金卡会员' },
    { level_id: 4, level_name: '钻石会员' },
  ])

  await openTab('数据管理')
  await turn('自动备份')
  await enter('保留天数', '60')
  // No save is pressed for these fields, so the store is asked until the value has arrived.
  await eventually(async () => (await storedSettings()).auto_backup_retention_days === '60')
  await typeOver('[aria-valuemax="365"]', '')
  await enter('最大数量', '20')
  // Waiting for this later write gives an unwanted one from the emptied box time to arrive before
  // the days are checked.
  await eventually(async () => (await storedSettings()).auto_backup_max_count === '20')
  expect(await storedSettings()).toMatchObject({ auto_backup_retention_days: '60' })
})

test('a name, a fee, a prefix, a QR picture, a hot key and a size show at the next sale', async () => {
  const printer = await startFakePrinter()
  // Closes the printer even when an expectation fails.
  onTestFinished(async () => void (await printer.close()))
  await run(`INSERT INTO printers (name, type, status, print_mode, connection_type, escpos_config)
             VALUES ('前台', 'cashier', 1, 'escpos', 'network', '${JSON.stringify(printer.config)}')`)
  const picture = await toBuffer('wxp://store')
  writeFileSync(join(dataDir, 'code.png'), picture)

  await openSettings()
  // Reaches the field through the search, whose result has to open the tab that holds it.
  await fill(app.page, '搜索设置项', '显示名称')
  await click('.results button')
  await enter('门店名称', '江南小馆')
  await press('保存')
  await says('门店信息保存成功')

  await openTab('收银设置')
  await (await app.page.waitForSelector('input[type=file]'))!.uploadFile(join(dataDir, 'code.png'))
  await says('收款码上传成功')
  await turn('启用F4')
  await press('保存')
  await says('收银设置保存成功')
  // The row may be written after the message is shown, so it is awaited first; the comparison then
  // proves that there is just one.
  await eventually(async () => (await logged('修改收款码')).length)
  expect(await logged('修改收款码')).toEqual([{ details: '上传微信收款码 (操作员: 老板)' }])

  await openTab('系统设置')
  await press('大')
  await press('保存')
  await says('系统设置保存成功')

  await press('高级设置')
  await openTab('顾客编号设置')
  await enter('散客编号前缀', 'K')
  // Seen before the save, so this is a preview with the new prefix; the sale below has to be given
  // the same number.
  await says('K0001')
  await press('保存设置')
  await says('顾客编号设置保存成功')

  await openTab('附加费配置')
  await press('新增附加费')
  await enter('费用名称', '打包费')
  await enter('金额', '1.5')
  await press('确定')
  await says('新增成功')

  await signInAs(app.page, '收银员')
  await goTo('/cashier')
  await press('外带')
  await click('.card ::-p-text(清蒸鲈鱼)')
  // 68.5 for the dish and 1.5 for the new packing fee make 70.00.
  await due('70.00')
  expect(await app.page.evaluate(() => getComputedStyle(document.body).fontSize)).toBe('18px')
  // Reads the root element's own style, where a value that only a stylesheet sets would come back
  // empty.
  const sizes = await app.page.evaluate(() =>
    ['--ui-scale', '--ui-font-size-base', '--ui-component-size'].map((name) =>
      document.documentElement.style.getPropertyValue(name),
    ),
  )
  expect(sizes).toEqual(['1.15', '18px', '50px'])
  await key('F4')
  await key('F10')
  await press('支付宝')
  // Only the WeChat picture was uploaded, so Alipay has to refuse.
  await says('请先配置个人收款码')
  await press('微信')
  await press('个人收款码')
  // The whole base64 text has to match, so a picture that was scaled or encoded anew would fail.
  await app.page.waitForSelector(`img[src="data:image/png;base64,${picture.toString('base64')}"]`)
  await press('确认已收款')
  await press('已收款')
  await says('取餐号：K0001')
  await press('打印')

  await printer.printed('江南小馆')
  // No test before this one sells anything, so the table holds this order alone.
  expect(await query('SELECT status, final_amount FROM orders')).toEqual([
    { status: 'completed', final_amount: 70 },
  ])
})

test('hot keys are reset without a save, and a fee of head office can only be switched', async () => {
  // The negative sort moves this fee to the front, so that the first delete button belongs to it
  // and not to the fee added by the test before.
  await run(
    `INSERT OR REPLACE INTO settings (key, value) VALUES ('hotkey_config', '[]')`,
    `UPDATE additional_fee_configs SET server_id = 7, sort = -1 WHERE name = '茶水费'`,
  )
  await openSettings()
  await openTab('收银设置')
  await press('恢复默认快捷键')
  await press('确定')
  await says('快捷键已恢复为默认配置')
  // The empty list from above must have given way to the fourteen defaults once the question is
  // confirmed.
  expect(JSON.parse((await storedSettings()).hotkey_config)).toHaveLength(14)

  await openTab('附加费配置')
  await press('删除')
  await says('该记录由总部下发')
  await turn('启用茶水费')
  await says('状态更新成功')
  // The fee was switched off before, so a single turn gives 1.
  expect(await query('SELECT enabled FROM additional_fee_configs WHERE server_id = 7')).toEqual([
    { enabled: 1 },
  ])
})

test('a backup brings cleared data back after a restart', async () => {
  const members = () => query('SELECT phone FROM members')
  const savedCart = () => app.page.evaluate(() => localStorage.getItem('cashier_cache'))
  async function asOwner(button: string) {
    // Puts a cart into the browser's storage first, so that finding null afterwards proves the
    // action has removed it.
    await app.page.evaluate(() => localStorage.setItem('cashier_cache', '{}'))
    await press(button)
    await giveOwnerPassword(staffPassword)
  }
  await run(`INSERT INTO members (phone) VALUES ('13800000001')`)
  await openSettings()
  await openTab('数据管理')
  await press('备份数据库')
  await press('快速备份（DB格式）')
  await says('快速备份成功')
  const [file] = readdirSync(join(dataDir, 'backups'))

  await asOwner('清空数据')
  await says('是否继续')
  await press('确定')
  await says('数据已清空')
  expect([await members(), await savedCart()]).toEqual([[], null])
  // The log is emptied as well, and its numbering starts again: the clearing itself is row 1.
  expect(await query('SELECT id, action FROM operation_logs')).toEqual([
    { id: 1, action: '清空数据' },
  ])

  // The restore asks for a file as soon as it goes ahead, so the answer has to be ready before the
  // button is pressed.
  answerDialogs(join(dataDir, 'backups', file))
  // An open guests' display must not keep the application going.
  await app.page.evaluate(() => window.mensaro.customerScreen.open({ displayIndex: 0 }))
  await asOwner('恢复数据库')
  await says('请立即重启应用')
  expect(await savedCart()).toBeNull()
  // The browser can be gone before it has answered for the click.
  press('我知道了').catch(() => {})
  expect(await app.exited).toBe(0)
  // The old process has ended by now; the new one opens the same folder and finds the restored
  // database.
  await start()
  expect(await members()).toEqual([{ phone: '13800000001' }])
})

test('sync and online payment are switched on, and the socket follows a new relay', async () => {
  const [office, relay, newRelay] = await Promise.all([
    startFakeHeadOffice(),
    startFakeRelay(),
    startFakeRelay(),
  ])
  onTestFinished(
    async () => void (await Promise.all([office, relay, newRelay].map((fake) => fake.close()))),
  )
  await openSettings()
  await openTab('云端服务')
  await press('立即同步')
  await says('拉取失败: 同步未启用; 推送失败: 同步未启用')
  // The message can come before the button has stopped spinning, and the fields are filled only
  // after that.
  await app.page.waitForSelector('.el-button.is-loading', { hidden: true })
  await enter('服务端地址', office.account.serverUrl)
  await enter('门店ID', office.account.storeId)
  await enter('同步密钥', office.account.secretKey)
  await press('测试连接并启用')
  await says('终端号\n1')

  await enter('服务器地址', relay.config.serverUrl)
  await enter('商户号', relay.config.merchantNo)
  await enter('API Key', relay.config.apiKey)
  await enter('API Secret', relay.config.apiSecret)
  await press('启用在线支付')
  await press('保存配置')
  await says('WebSocket: 已连接')
  expect(await logged('修改商户号')).toHaveLength(1)

  await enter('服务器地址', newRelay.config.serverUrl)
  await press('保存配置')
  // Both halves count: a new socket opened beside the old one would not do.
  await eventually(() => newRelay.sockets.size === 1 && relay.sockets.size === 0, 'the new socket')
  await press('测试连接')
  await says('已配置')

  // Paid, but the result never came.
  const { orderNo } = newRelay.addPaidOrder('N1', 12.5)
  // The local row holds only the two numbers and the amount, so the paid state has to come from
  // the relay when the list is refreshed.
  await run(
    `INSERT INTO online_payment_orders (order_no, platform_order_no, amount) VALUES ('N1', '${orderNo}', 12.5)`,
  )
  await press('支付记录')
  await press('刷新')
  await says('已支付')

  await press('停止同步')
  await says('开通云端服务后可启用在线支付')
  // Online payment depends on sync, so stopping the one must also end the other's connection.
  await eventually(() => newRelay.sockets.size === 0, 'the socket to close')
  expect(
    await app.page.$eval('[type=password]', (field) => (field as HTMLInputElement).value),
  ).toBe('')
})

test('the customer display opens only where there is one, and shows the test order', async () => {
  await openSettings()
  await openTab('副屏设置')
  await press('启用副屏')
  await says('未找到可用的外部显示器')

  const system = await app.page.createCDPSession()
  // The DevTools protocol gives the browser a second screen, to the right of the first.
  await system.send('Emulation.addScreen', { left: 2000, top: 0, width: 1366, height: 768 })
  // The refused attempt has to be over first; until then the switch is disabled and spinning.
  await app.page.waitForSelector('.el-switch.is-disabled .is-loading', { hidden: true })
  await press('刷新列表')
  await choose('自动检测外部显示器', '显示器 2\n1366x768')
  // Panes of other tabs stay in the document, hidden by their style, so the switch is sought in
  // the one that is not.
  await click('.pane:not([style*=none]) .el-switch')
  await press('测试订单显示')
  // The display is a page of its own that opens some time after the press, so the browser's pages
  // are searched until it is among them.
  const display = await eventually(async () =>
    (await app.browser.pages()).find((each) => each.url().includes('/customer-display/')),
  )
  await onScreen(() => display).says('宫保鸡丁')

  // No such file is made here: only its path travels from the dialog through the tab into the
  // stored JSON.
  answerDialogs('/pictures/门面.png')
  await press('图片')
  await press('选择图片')
  await says('门面.png')
  await press('保存设置')
  await says('副屏设置保存成功')
  // Display 2 on the screen is index 1 in the store, which counts from 0.
  expect(await storedSettings()).toMatchObject({
    customer_screen_enabled: '1',
    customer_screen_display_index: '1',
    customer_screen_idle_content: expect.stringContaining('"imagePath":"/pictures/门面.png"'),
  })
})
