/*
 * Runs a till against a fake head office and a fake relay, and follows what sync brings, refuses,
 * shows in the header and takes up again after a restart. What a test adds, plans or holds at
 * `office` decides the answers the till gets next. The tests build on one another: the first
 * switches sync on and brings the dish 宫保鸡丁, which later ones alter or look for. The last two
 * start applications of their own on the same folder, once the shared one has been killed.
 */
import { existsSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { defaultAutoBackup } from '@/common/autoBackupConfig'
import { openConnection } from '@/host/db/connection'
import {
  eventually,
  startApplication,
  type RunningApplication,
} from '@/testing/browser/application'
import { onScreen } from '@/testing/browser/screen'
import { addStaff, signInAs, staffPassword } from '@/testing/browser/staff'
import { stepsOn } from '@/testing/browser/steps'
import { startFakeHeadOffice, type FakeHeadOffice } from '@/testing/fakes/headOffice'
import { startFakeRelay, type FakeRelay } from '@/testing/fakes/relay'

let app: RunningApplication
let office: FakeHeadOffice
let relay: FakeRelay
const { click, due, goTo, press, query, says } = onScreen(() => app.page)
const { giveOwnerPassword } = stepsOn(() => app.page)

beforeAll(async () => {
  office = await startFakeHeadOffice()
  relay = await startFakeRelay()
  app = await startApplication()
  await addStaff(app.page)
  await signInAs(app.page, '收银员')
})
afterAll(() => Promise.all([app?.stop(), office?.close(), relay?.close()]))

test("switching sync on brings head office's menu with its pictures, and the relay's socket", async () => {
  const id = office.add('dish', { name: '宫保鸡丁', price: 32.5, image: '/uploads/a.png' })
  // Three letters are no picture, but they are enough to prove below that the bytes arrive
  // unchanged.
  office.plan('/uploads/a.png', { body: Buffer.from('GIF') })
  await app.page.evaluate(
    async (account, gateway) => {
      await window.mensaro.paymentGateway.saveConfig(gateway)
      await window.mensaro.sync.enable(account)
    },
    office.account,
    relay.config,
  )

  // The dish can be there before its picture. As long as no image path begins with dishes/, this
  // gives false and is asked again.
  const [dish] = await eventually(async () => {
    const rows = await query<{ image: string }>(
      "SELECT id, image FROM dishes WHERE image LIKE 'dishes/%'",
    )
    return rows.length > 0 && rows
  })
  expect(dish).toMatchObject({ id })
  expect(
    await app.page.evaluate((path) => window.mensaro.image.readAsDataURL(path), dish.image),
  ).toMatchObject({ dataURL: `data:image/png;base64,${btoa('GIF')}` })
  await eventually(() => relay.sockets.size === 1)
  // Sync has been switched on and has run by now, so a key written out on the way would be found
  // here.
  expect(app.output()).not.toContain(office.account.secretKey)
})

test('a failed sync is told, and shows until one succeeds', async () => {
  // The planned failure serves for one pull; the second click gets a regular answer again.
  office.plan('pull', { body: { code: 500, message: '总部维护中' } })
  await click('button.sync')
  await says('同步失败: 总部维护中')
  await app.page.waitForSelector('button.sync.failing ::-p-text(同步失败)')
  await click('button.sync')
  await app.page.waitForSelector('button.sync:not(.failing) ::-p-text(已同步)')
})

test('a row that head office refuses does not pass for synchronised', async () => {
  // `query` reads rows, so RETURNING gives the update something to return.
  await query("UPDATE dishes SET server_id = '77' WHERE name = '宫保鸡丁' RETURNING id")
  await click('button.sync')
  await says('同步完成，但有数据被拒收')
  await app.page.waitForSelector('button.sync.failing ::-p-text(有异常)')
  // A dish from head office has the same id on both sides, so this puts the link right again.
  await query("UPDATE dishes SET server_id = id WHERE name = '宫保鸡丁' RETURNING id")
  await click('button.sync')
  await app.page.waitForSelector('button.sync:not(.failing) ::-p-text(已同步)')
})

test('an open cashier page sells what head office says, and the cart keeps what it holds', async () => {
  const [tea, soup] = [
    office.add('dish', { name: '花茶', price: 10 }),
    office.add('dish', { name: '例汤', price: 8 }),
  ]
  office.add('dish', { name: '奶茶', price: 12, specMode: 'multi' })
  await goTo('/cashier')
  await click('button.sync')
  await click('.card ::-p-text(花茶)')
  await due('10.00')

  // Moves head office's clock on, so that the changes are later than the last pull and the next
  // one brings them.
  office.advance(60)
  office.change(tea, { price: 15 })
  office.remove(soup)
  await click('button.sync')
  await app.page.waitForSelector('.card ::-p-text(¥15.00)')
  expect(await app.page.$('.card ::-p-text(例汤)')).toBeNull()
  // The card now says 15.00, while the cart keeps the 10.00 at which the tea was put in.
  await due('10.00')

  await click('.card ::-p-text(奶茶)')
  await says('「奶茶」的规格尚未在本机录入')
  // The refused dish must not be added: the sum would be 22.00 otherwise.
  await due('10.00')
})

test('a missing picture shows once it has come, whichever page was open meanwhile', async () => {
  const pictures = join(app.dataDir, 'images', 'dishes')
  // Only the files go; the rows keep their paths, so the card has to cope with a picture that is
  // not there.
  rmSync(pictures, { recursive: true })
  await signInAs(app.page, '收银员')
  await goTo('/cashier')
  const card = '//*[contains(@class, "card")][contains(., "宫保鸡丁")]'
  await app.page.waitForSelector(`::-p-xpath(${card}[contains(., "暂无图片")])`)

  await goTo('/members')
  office.plan('/uploads/a.png', { body: Buffer.from('R0lGODlhAQABAAAAACw=', 'base64') })
  await click('button.sync')
  // Goes back only when the file is on the disk, so the picture arrives while the other page is
  // open.
  await eventually(() => existsSync(pictures) && readdirSync(pictures).length === 1)
  await goTo('/cashier')
  await app.page.waitForSelector(`::-p-xpath(${card}//img)`)
})

test('an online order is announced, and accepted into the books', async () => {
  await app.page.evaluate(async () => {
    const { onlineOrder } = window.mensaro
    // The listener is in place before the start, so no announcement can be missed.
    onlineOrder.onNewOrder(({ orderNo }) => void onlineOrder.accept(String(orderNo), '小王'))
    await onlineOrder.start()
  })
  // The order is placed only after the till's socket is open, as it is announced over that.
  await eventually(() => office.awake.size === 1)
  office.place({ orderNo: 'W1', finalAmount: 36.5, items: [] })
  await eventually(() => office.orders.get('W1')!.status === 'ACCEPTED')
  // Earlier tests filled a cart but never paid, so this is the only order in the books.
  expect(await query('SELECT order_no, final_amount, remark FROM orders')).toEqual([
    { order_no: 'W1', final_amount: 36.5, remark: '[在线订单] 接单:小王' },
  ])
})

test("clearing the store's data leaves it the chain's members", async () => {
  office.add('member', { phone: '13800000001', balance: 300 })
  await app.page.evaluate(() => window.mensaro.sync.pull())
  // So long ago that no later pull would bring him again.
  office.advance(3600)
  await app.page.evaluate(() => window.mensaro.sync.pull())

  await signInAs(app.page, '老板')
  await goTo('/settings')
  await press('全部设置')
  await press('数据管理')
  await press('清空数据')
  await giveOwnerPassword(staffPassword)
  await says('是否继续')
  await press('确定')
  await says('数据已清空')
  // A regular pull would ask for later changes only, so he returns only if clearing makes the till
  // start from the beginning. That pull may end after the message, hence the wait.
  await eventually(async () => (await query('SELECT 1 FROM members WHERE balance = 300')).length)
})

test("switching sync off closes the relay's socket", async () => {
  await app.page.evaluate(() => window.mensaro.sync.disable())
  await eventually(() => relay.sockets.size === 0)
})

test('the next start takes up sync, online orders and backups, and ends in the middle of a pull', async () => {
  await app.page.evaluate(
    async (account, backups) => {
      await window.mensaro.autoBackup.updateConfig(backups)
      await window.mensaro.sync.enable(account)
    },
    office.account,
    { ...defaultAutoBackup, enabled: true },
  )
  // Killed, not stopped, so the next start has to rely on what was already on the disk.
  process.kill(app.pid)
  await app.exited
  // The old socket has to be gone, or the one awaited below could still be that of the killed
  // process.
  await eventually(() => office.awake.size === 0)

  const pulls = office.received('pull').length
  // Pulls get no answer until `release` is called, which keeps the first cycle open.
  const release = office.hold('pull')
  const next = await startApplication({ dataDir: app.dataDir, env: { MENSARO_DEBUG: 'true' } })
  try {
    await eventually(() => office.received('pull').length > pulls, 'the first cycle')
    await eventually(() => office.awake.size === 1, "the inbox's socket")
    expect(next.output()).toContain('Auto backup initialized: 自动备份已启动')
  } finally {
    // The stop comes before the release, so the application has to end while its pull is still
    // waiting; the exit code below shows that it ends in good order.
    await next.stop()
    release()
  }
  expect(await next.exited).toBe(0)
})

test('a till that has lost its key asks for it in the header', async () => {
  const db = openConnection(join(app.dataDir, 'database', 'mensaro.db'))
  db.exec("UPDATE sync_config SET value = '' WHERE key = 'secretKey'")
  // Closed before the next application opens the same file.
  db.close()
  const next = await startApplication({ dataDir: app.dataDir })
  try {
    await signInAs(next.page, '收银员')
    await next.page.waitForSelector('button.sync.failing ::-p-text(待输入同步密钥)')
  } finally {
    await next.stop()
  }
})
