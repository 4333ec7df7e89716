import { afterAll, beforeAll, expect, test } from 'vitest'
import { eventually } from '@/testing/application'
import { startOnlineTill } from '@/testing/onlineTill'
import { onScreen } from '@/testing/screen'
import { fill } from '@/testing/staff'

let till: Awaited<ReturnType<typeof startOnlineTill>>
beforeAll(async () => {
  till = await startOnlineTill()
})
afterAll(() => till?.stop())

test('guests follow a sale on the second display, and unplugging it frees the till', async () => {
  const { page, browser } = till.app
  const system = await page.createCDPSession()
  const place = { left: 2000, top: 0, width: 1366, height: 768 }
  const { screenInfo } = await system.send('Emulation.addScreen', place)
  await page.evaluate(() => window.mensaro.customerScreen.open({ idleTimeout: 0 }))
  const display = await eventually(async () =>
    (await browser.pages()).find((each) => each.url().includes('/customer-display/')),
  )
  const guests = onScreen(() => display)
  await guests.says('欢迎光临')

  await till.run(`UPDATE dishes SET name = '清蒸鲈鱼<i>'`)
  await till.checkOut('微信')
  await guests.says('清蒸鲈鱼<i>')
  const { orderNo } = await till.showCode()
  await guests.says('请使用微信扫码支付')
  await display.waitForSelector('#paymentQRImage[src^="data:image"]', { visible: true })

  till.relay.pay(orderNo)
  await guests.says('支付成功，感谢惠顾！')
  await guests.says('欢迎光临')

  await till.press('不打印')
  await till.press('叫号')
  await fill(page, '请输入叫号号码', 'A12')
  await till.press('呼叫')
  await guests.says('A12')

  await system.send('Emulation.removeScreen', { screenId: screenInfo.id })
  await eventually(() => display.isClosed(), 'the window to close')
  expect(await page.evaluate(() => window.mensaro.customerScreen.getConfig())).toMatchObject({
    config: { enabled: true },
  })
})
