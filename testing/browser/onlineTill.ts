import { startFakeHeadOffice } from '@/testing/fakes/headOffice'
import { startFakeRelay } from '@/testing/fakes/relay'
import { eventually, startApplication } from './application'
import { onScreen } from './screen'
import { addStaff, openEmptyTill } from './staff'

/** A till that takes online payments, with the result socket open. */
export async function startOnlineTill() {
  const [relay, office] = await Promise.all([startFakeRelay(), startFakeHeadOffice()])
  const app = await startApplication()
  const { page } = app
  const screen = onScreen(() => page)
  await addStaff(page)
  await screen.run(`INSERT INTO dishes (name, price) VALUES ('清蒸鲈鱼', 68.5)`)
  await page.evaluate(
    async (config, account) => {
      await window.mensaro.paymentGateway.saveConfig(config)
      await window.mensaro.sync.enable(account)
    },
    relay.config,
    office.account,
  )
  await eventually(() => relay.sockets.size > 0, 'the result socket')

  return {
    ...screen,
    app,
    relay,

    /** From signing in up to the checkout of one dish, to be paid in this channel. */
    async checkOut(channel: '微信' | '支付宝') {
      await openEmptyTill(page, '收银员')
      await screen.press('外带')
      await screen.click('.card ::-p-text(清蒸鲈鱼)')
      await screen.due('68.50')
      await screen.key('F10')
      await screen.press(channel)
    },

    /** Shows the merchant's code; gives the relay's order behind it. */
    async showCode() {
      await screen.press('商户收款码')
      await page.waitForSelector('img[alt=收款二维码]')
      return relay.orders.at(-1)!
    },

    async stop() {
      await app.stop()
      await Promise.all([relay.close(), office.close()])
    },
  }
}
