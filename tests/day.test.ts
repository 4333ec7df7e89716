/*
 * Plays one working day of a restaurant, from the owner's first password to a backup restored on a
 * second computer. The tests share one store and two fake printers, and each relies on what the
 * earlier ones entered, so none can run alone or in another order. Amounts carry over too: a
 * changed price, payment or refund shifts the later sums, up to the turnover and the cash in the
 * drawer. After each test the host's output is searched for warnings and errors of the page.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from '@/testing/browser/application'
import { onScreen } from '@/testing/browser/screen'
import { trySignIn } from '@/testing/browser/staff'
import { nextSecond, stepsOn } from '@/testing/browser/steps'
import { answerDialogs } from '@/testing/dialogs'
import { startFakePrinter } from '@/testing/fakes/printer'

type Printer = Awaited<ReturnType<typeof startFakePrinter>>

// The store lies where it is noon just now, so that its day never ends under the test.
const start = new Date()
const today = start.toISOString().slice(0, 10)
/**
 * The sign in Etc/GMT names is reversed. At 15:30 UTC this is 3, and Etc/GMT+3 lies three hours
 * behind UTC, where it is 12:30. At 04:10 UTC it is -8, and Etc/GMT-8 lies eight hours ahead, at
 * 12:10. The range from -12 to 11 has a zone for each hour, and around noon the local date equals
 * the UTC date in today.
 */
const hoursPastNoon = start.getUTCHours() - 12
const env = { TZ: `Etc/GMT${hoursPastNoon < 0 ? '' : '+'}${hoursPastNoon}` }

const owner = { username: 'admin', password: 'only the owner knows' }
const cashier = { username: 'zhou', password: 'only Zhou knows' }

const folders = mkdtempSync(join(tmpdir(), 'mensaro-day-'))
/**
 * Replaced whenever a computer is switched on. The helpers below therefore take a function that
 * reads app.page at each call, and not the page itself.
 */
let app: RunningApplication
let counter: Printer
let kitchen: Printer

const { atRest, click, due, enter, findButton, key, press, query, says } = onScreen(() => app.page)
const steps = stepsOn(() => app.page)

/**
 * The name of the computer is its data directory. A new name gives an empty store, and the same
 * name again is a restart with the data kept.
 */
async function switchOn(computer: string) {
  app = await startApplication({ env, dataDir: join(folders, computer) })
  await app.page.setViewport({ width: 1366, height: 700 })
}

/** The host copies the page's log into its own, from the first line on. */
const expectQuietLog = () =>
  expect(app.output().match(/^.*\[RENDERER-(WARNING|ERROR)\].*$/gm)).toBeNull()

beforeAll(async () => {
  answerDialogs()
  ;[counter, kitchen] = await Promise.all([startFakePrinter(), startFakePrinter()])
  await switchOn('first')
})
afterAll(async () => {
  await Promise.all([app?.stop(), counter?.close(), kitchen?.close()])
  rmSync(folders, { recursive: true, force: true, maxRetries: 10 })
})

// Each hour builds on the one before.
let hasFailed = false
// The flag is never reset, so after one failure the remaining tests are skipped and do not fail in
// turn on data that was not entered.
beforeEach(({ skip, onTestFailed }) => {
  skip(hasFailed)
  onTestFailed(() => void (hasFailed = true))
})
afterEach(expectQuietLog)

/**
 * Limited to the navigation, because a page can show the same words elsewhere.
 */
const open = (entry: string) => press(entry, 'nav')

/**
 * Works on a store that has just been created, whose start prints a generated password for admin.
 * If the output does not contain one, the match is null and this line throws.
 */
async function setFirstPassword(password: string) {
  const [, shown] = app.output().match(/账号：admin\n密码：(\w+)/)!
  await trySignIn(app.page, 'admin', shown)
  await says('首次登录请修改密码')
  await steps.replaceFirstPassword(password)
  await says('今日营业额')
}

async function signIn({ username, password }: typeof owner) {
  await findButton('登 录')
  await trySignIn(app.page, username, password)
  await says('今日营业额')
}

async function changeTo(account: typeof owner) {
  await atRest()
  await click('header .user')
  await press('退出登录')
  await press('确定')
  await signIn(account)
}

/**
 * The purpose decides what is printed there: receipts come out at the counter, dishes to cook in
 * the kitchen.
 */
async function addPrinter(name: string, purpose: string, { config }: Printer) {
  await press('添加打印机')
  await enter('打印机名称', name)
  await press(purpose)
  await click('.el-dialog .el-select')
  await press('有线网络')
  await enter('IP地址', config.ip)
  await enter('端口', String(config.port))
  await press('保存')
  await findButton('添加打印机')
}

async function ringUp(...dishes: string[]) {
  // The shift button shows that the till page is up before a card is tapped. Each name is one tap,
  // so a dish given twice is sold twice.
  await findButton('交接班')
  for (const dish of dishes) await click(`.card ::-p-text(${dish})`)
}

test('the owner sets a password, names the store and plugs in two printers', async () => {
  await setFirstPassword(owner.password)

  await open('系统设置')
  await press('门店信息')
  await enter('门店名称', '江南小馆')
  await press('保存')
  await says('门店信息保存成功')

  await open('打印管理')
  await says('还没有打印机')
  await addPrinter('前台', '收银打印机', counter)
  await addPrinter('后厨', '厨房打印机', kitchen)
})

test('the owner enters three dishes, ten tables, a cashier and a promotion', async () => {
  await open('菜品管理')
  await says('暂无菜品数据')
  for (const [name, category, price] of [
    ['牛肉面', '主食', '28'],
    ['清蒸鲈鱼', '热菜', '68.5'],
    ['酸梅汤', '酒水', '6'],
  ]) {
    await steps.beginDish(name, category, price)
    await press('确定')
    // Waits for the dish to appear in the list before the next one is begun.
    await app.page.waitForSelector(`[aria-label="选择${name}"]`)
  }

  await open('桌台管理')
  await says('还没有桌台')
  await press('批量新增')
  await press('确定新增 10 个桌台')
  await says('成功新增 10 个桌台')

  await open('员工管理')
  await press('新增员工')
  await enter('姓名', '周敏')
  await enter('用户名', cashier.username)
  await enter('密码', cashier.password)
  await steps.choose('服务员', '收银员')
  await press('保存')
  // Deposits are taken on a page that a cashier does not have by default.
  await press('权限', '.el-table__row:has([aria-label="启用周敏"]) td:last-child')
  await press('预订管理', '.el-dialog')
  await press('保存权限')
  await says('权限配置已保存')

  await open('营销管理')
  await press('满减活动')
  await press('新增满减活动')
  // The form proposes 10 off from 100.
  await enter('活动名称', '开业满百减十')
  // Covers the whole of the store's day, so the promotion holds for both sales that follow.
  await app.page.type('.el-dialog [placeholder="开始时间"]', `${today} 00:00:00`)
  await app.page.type('.el-dialog [placeholder="结束时间"]', `${today} 23:59:59`)
  await click('.el-dialog__title')
  await press('确定')
  await app.page.waitForSelector('[aria-label="启用开业满百减十"]')
})

test('the cashier opens the shift with 500 in the drawer, and sells over the counter', async () => {
  await changeTo(cashier)
  await open('收银台')
  await findButton('交接班')
  await press('交接班')
  await press('早班')
  await enter('备用金', '500')
  await press('开始班次')
  await says('班次已开始')
  await press('关闭')

  await press('外带')
  await ringUp('牛肉面', '牛肉面', '清蒸鲈鱼')
  // 2 × 28 + 68.50 − 10
  await due('114.50')
  await key('F10')
  // The digits below go to whatever has the focus, so typing has to wait until the field for the
  // cash received has it.
  await app.page.waitForSelector('input[aria-label="实收金额"]:focus')
  await app.page.keyboard.type('120')
  await press('确认结账 (114.50元)')
  // 120 − 114.50 = 5.50 in change.
  await says('找零：¥5.50')
  await press('打印')
  await counter.printed(/江南小馆[^]*114\.50/)
  // Two taps on the same dish become one line with x2, and the kitchen receives its own slip.
  await kitchen.printed(/牛肉面 x2[^]*清蒸鲈鱼 x1/)
})

test('Wang Fang becomes a member, recharges 300 and books a table with 50, all in cash', async () => {
  await open('会员管理')
  await says('暂无会员数据')
  await steps.registerMember('13800000001', '王芳')
  await press('充值')
  await enter('充值金额', '300')
  await press('确认充值')
  await says('充值成功')

  await open('桌台管理')
  await steps.pressAtTable('A01', '预订')
  await enter('联系电话', '13800000001')
  // The telephone number alone is enough to find the member and the 300 just recharged.
  await says('余额: ¥300.00')
  await enter('预订时间', `${today} 18:00`)
  await enter('就餐人数', '3')
  await enter('押金金额', '50')
  await press('创建预订')
  await says('预订创建成功')
  // Creating the booking does not yet take the deposit. It is collected in a second step on this
  // page, for which the cashier was given the extra right.
  await open('预订管理')
  await press('收押金')
  await press('现金')
  await press('确认收取')
  await says('押金已收取')
})

test('her party arrives, orders, orders more, and pays from deposit and balance', async () => {
  await open('桌台管理')
  await steps.tapTable('A01 空闲')
  await says('押金：¥50.00（已收）')
  await press('客户到店')
  await says('已到店开台')

  await open('收银台')
  await press('取单')
  // The first press opens the list of open orders, this one takes the order out of its row.
  await press('取单', '.el-table__row')
  await ringUp('清蒸鲈鱼', '清蒸鲈鱼')
  // 2 × 68.50 − 10
  await due('127.00')
  await key('F12')
  await says('下单成功')
  await kitchen.printed(/A01[^]*清蒸鲈鱼 x2/)

  await open('桌台管理')
  await steps.tapTable('A01 使用中')
  await press('增菜')
  await findButton('取消')
  for (let glasses = 0; glasses < 3; glasses++) await click('[aria-label="添加酸梅汤"]')
  await press('确认增菜')
  // The second slip must carry just the added drinks, or the kitchen would cook the fish again.
  expect(await kitchen.printed('酸梅汤 x3')).not.toContain('清蒸鲈鱼')
  // 127 + 3 × 6 − 50 of deposit
  await says('押金抵扣 -¥50.00\n应付 ¥95.00')

  await press('结账')
  // 2 × 68.50 + 3 × 6 = 155. The promotion takes 10 off once, which leaves 145, and the deposit of
  // 50 brings the amount to pay down to 95.
  await says('原价\n¥155.00\n折扣\n10折\n优惠金额\n-¥10.00\n抹零\n-¥0.00\n应收\n¥145.00')
  await says('押金抵扣\n-¥50.00')
  // 95 out of her 300.
  await says('会员余额：¥300.00，支付后余额：¥205.00')
  await press('确认结账 (95.00元)')
  await press('打印')
  await counter.printed(
    /A01[^]*155\.00[^]*优惠: -￥10\.00[^]*押金抵扣: -￥50\.00[^]*实付: ￥95\.00/,
  )
  await app.page.waitForSelector('[aria-label="A01 空闲"]')
})

test('the owner gives the counter’s guest 28 back for a cold bowl of noodles', async () => {
  await changeTo(owner)
  await open('订单管理')
  // The sale at the counter is the older of the two and stands in the last row.
  await press('退款', '.el-table__row:last-child')
  await press('部分退款')
  await enter('退款金额', '28')
  // A cash refund has to be confirmed as handed over before it is carried out. 28 is the price of
  // one of the two bowls.
  await press('我确认已将现金退还给顾客')
  await press('确认退款')
  await says('退款成功，请确保已退还现金 ¥28.00')
})

// Taken: 114.50 at the counter + 145 at the table − 28 given back. A recharge is no turnover.
const turnover = '¥231.50'
// 500 to begin with + 114.50 at the counter + 300 recharged + 50 of deposit − 28 given back
const drawer = '936.50'

test('the cashier counts the drawer, and the shift closes with no difference', async () => {
  await changeTo(cashier)
  await open('收银台')
  await nextSecond()
  await press('交接班')
  await says(`净营业额\n${turnover}`)
  await says(`应有现金\n¥${drawer}`)
  // Entering exactly the expected sum makes the difference 0. The 95 from the member's balance are
  // not in it, as no cash changed hands for them.
  await enter('实际现金', drawer)
  await press('确认结束班次')
  await says('班次已结束')
  await press('关闭')
})

/**
 * Runs once on the first computer and again after the restore on the second, so it must not change
 * any of the figures it reads.
 */
async function expectTheEveningFigures() {
  await open('首页')
  // One guest at the counter, three at the table.
  await says(`今日营业额\n${turnover}\n今日订单\n2\n今日客流\n4\n新增会员\n1`)
  await open('数据报表')
  await says('销售趋势')
  await says(`营业额\n${turnover}`)

  await open('收银台')
  await press('交接班')
  await press('历史班次')
  // Expected and counted cash stand side by side and are equal.
  await says(`¥${drawer} / ¥${drawer}`)
  await press('关闭')
  expect(await query('SELECT status, difference_amount FROM shift_records')).toEqual([
    { status: 'closed', difference_amount: 0 },
  ])
  // 300 recharged − 95 paid at the table = 205.
  expect(await query('SELECT name, balance FROM members')).toEqual([{ name: '王芳', balance: 205 }])
}

async function openDataSettings() {
  await open('系统设置')
  await press('高级设置')
  await press('数据管理', '.strip')
}

test('dashboard and report show the owner the sum of the day', async () => {
  await changeTo(owner)
  await expectTheEveningFigures()
})

test('the backup, restored on a second computer, shows the same', async () => {
  await openDataSettings()
  await press('备份数据库')
  await press('快速备份（DB格式）')
  await says('快速备份成功')
  // The hook after each test sees just the application that is running then, so the output of this
  // one is checked before it is replaced.
  expectQuietLog()
  await app.stop()
  const backups = join(folders, 'first', 'backups')
  // Takes the first name in the folder as the backup to carry over.
  const [backup] = readdirSync(backups)

  await switchOn('second')
  // The second computer starts with a store of its own and thus with another first password, which
  // is asked for again before the restore.
  await setFirstPassword('just for now')
  await openDataSettings()
  // The file dialog opens on the press below, so its answer, the path of the backup, has to be
  // ready before.
  answerDialogs(join(backups, backup))
  await press('恢复数据库')
  expectQuietLog()
  await steps.giveOwnerPassword('just for now')
  await says('请立即重启应用')
  await app.stop()

  await switchOn('second')
  // After the restart the accounts come from the backup: the owner's password of the first
  // computer counts, no longer the temporary one.
  await signIn(owner)
  await expectTheEveningFigures()
})
