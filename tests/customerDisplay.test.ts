/*
 * Follows the window that guests see on a second display. The first two tests share one till, and
 * the second of them closes its main page, so their order matters; the third starts an application
 * of its own with a specially wrapped browser. In the shared till a display is added through the
 * browser's emulation, opened through the page's own interface, and then found among the browser's
 * pages by its address.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { DisplayConfig } from '@/common/displayConfig'
import { findBrowser } from '@/shell/browserPath.js'
import { eventually, startApplication, startHost } from '@/testing/browser/application'
import { startOnlineTill } from '@/testing/browser/onlineTill'
import { onScreen } from '@/testing/browser/screen'
import { fill } from '@/testing/browser/staff'

let till: Awaited<ReturnType<typeof startOnlineTill>>
beforeAll(async () => {
  till = await startOnlineTill()
})
// The question mark covers a beforeAll that failed before there was a till.
afterAll(() => till?.stop())

/**
 * The default is evaluated at each call, when till has been set. The last test passes its own
 * application instead.
 */
const pageAt = (folder: string, { browser } = till.app) =>
  eventually(async () => (await browser.pages()).find((each) => each.url().includes(folder)))

async function openSecondDisplay(config: Partial<DisplayConfig>) {
  const { page } = till.app
  const system = await page.createCDPSession()
  const place = { left: 2000, top: 0, width: 1366, height: 768 }
  const { screenInfo } = await system.send('Emulation.addScreen', place)
  // The function runs inside the page and cannot see variables of the test, so config is handed
  // over as an argument.
  await page.evaluate((config) => window.mensaro.customerScreen.open(config), config)
  return {
    display: await pageAt('/customer-display/'),
    unplug: () => system.send('Emulation.removeScreen', { screenId: screenInfo.id }),
    // Puts a screen back in the same place but does not keep the id it gets, so unplug still
    // refers to the first screen.
    plugIn: () => system.send('Emulation.addScreen', place),
  }
}

test('guests follow a sale on the second display, and unplugging it frees the till', async () => {
  const { page } = till.app
  const { display, unplug, plugIn } = await openSecondDisplay({ idleTimeout: 0 })
  const guests = onScreen(() => display)
  await guests.says('欢迎光临')
  await page.evaluate(() =>
    window.mensaro.customerScreen.showOrder({ items: [{ name: '春卷', quantity: 3, price: 6 }] }),
  )
  await guests.says('¥18.00')

  // The tag in the dish's name must reach the guests as plain characters, which shows that names
  // are not inserted as markup.
  await till.run(
    `UPDATE dishes SET name = '清蒸鲈鱼<i>'`,
    `INSERT INTO settings (key, value)
     VALUES ('wechat_qrcode', 'data:image/gif;base64,R0lGODlhAQABAAAAACw=')`,
    `INSERT INTO full_gift_activities (name, condition_amount, gift_type, gift_value, limit_per_order)
     SELECT '满赠', 30, 'dish', json_object('dish_id', id), 9 FROM dishes`,
  )
  await till.checkOut('微信')
  await guests.says('清蒸鲈鱼<i>')
  await till.press('个人收款码')
  await guests.says('请使用微信扫码支付')
  await till.key('Escape')
  await guests.says('欢迎光临')
  const { orderNo } = await till.showCode()
  await guests.says('请使用微信扫码支付')
  await display.waitForSelector('#paymentQRImage[src^="data:image"]', { visible: true })

  // The payment arrives through the relay and not by a key at the till, and the display has to
  // follow by itself.
  till.relay.pay(orderNo)
  await guests.says('支付成功，感谢惠顾！')
  await till.press('不打印')
  await guests.says('欢迎光临')

  await till.press('叫号')
  await fill(page, '请输入叫号号码', 'A12')
  await till.press('呼叫')
  await guests.says('A12')

  await unplug()
  await eventually(() => display.isClosed(), 'the window to close')
  // With the display gone the till must still sell: one tap on the dish makes 68.50 due.
  await till.click('.card')
  await till.due('68.50')
  // Unplugging does not switch the setting off, so the window can return below without being
  // opened again.
  expect(await page.evaluate(() => window.mensaro.customerScreen.getConfig())).toMatchObject({
    config: { enabled: true },
  })
  await plugIn()
  // The old page is closed for good, so the new one has to be looked up.
  const returned = await pageAt('/customer-display/')
  await onScreen(() => returned).says('欢迎光临')
  await till.press('清空')
  await till.click('.card')
  await onScreen(() => returned).says('¥68.50')
  // The gift is given once for every full 30: 68.50 holds two of them, and after the second tap
  // 137.00 holds four, within the limit of 9.
  await onScreen(() => returned).says('x 2')
  await till.click('.card')
  await onScreen(() => returned).says('x 4')
})

test('a light display is readable, also after a reload, and outlives the main window', async () => {
  const idleContent = { type: 'text', text: '今日特价' } as const
  const { display } = await openSecondDisplay({ backgroundColor: '#fff8e1', idleContent })
  const guests = onScreen(() => display)
  await guests.says('今日特价')
  await display.reload()
  await guests.says('今日特价')
  // On the light background the text must be black, which is what a lightness of 0 means in oklch.
  const ink = await display.$eval('#idleText', (text) => getComputedStyle(text).color)
  expect(ink).toBe('oklch(0 0 0)')

  await till.app.page.close()
  // A second start on the same data directory ends with 0 and brings the main page back in the
  // running application, while the guests' window stays the same one.
  expect(await startHost({ dataDir: till.app.dataDir }).exited).toBe(0)
  await pageAt('/ui/')
  await guests.says('今日特价')
})

test('a window of real size, which begins out of sight, comes to cover the second display', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'mensaro-browser-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const screens = '--screen-info={0,0 1920x1080}{1920,0 1280x800}'
  // Standing first in PATH under the name chromium, this script is found before the real browser
  // and adds two screens to whatever arguments it receives. exec keeps the process id, so signals
  // reach the browser itself.
  const program = `#!/bin/sh\nexec ${findBrowser()} "$@" --ozone-platform=headless "${screens}"\n`
  writeFileSync(join(folder, 'chromium'), program, { mode: 0o755 })
  // With a display named, the shell asks for windows; the browser draws them without one.
  const env = { DISPLAY: ':none', PATH: `${folder}${delimiter}${process.env.PATH}` }
  const app = await startApplication({ env })
  onTestFinished(app.stop)

  await app.page.evaluate(() => window.mensaro.customerScreen.open())
  const display = await pageAt('/customer-display/', app)
  const place = () => display.evaluate(() => [screenX, outerWidth, outerHeight])
  // The second screen begins at x = 1920 and measures 1280 by 800. The window gets there some time
  // after opening, hence the polling.
  await expect.poll(place).toEqual([1920, 1280, 800])
})
