import type { Page } from 'puppeteer-core'
import { eventually } from './application'
import { onScreen } from './screen'
import { fill } from './staff'

/** The second in which a shift's figures are taken is not yet part of them. */
export async function nextSecond() {
  const second = Math.floor(Date.now() / 1000)
  await eventually(() => Date.now() >= (second + 1) * 1000)
}

/** The errands on Mensaro's pages that several tests run; `page` is asked at every step. */
export function stepsOn(page: () => Page) {
  const { atRest, click, enter, findButton, key, press } = onScreen(page)

  return {
    /** Picks from the list that shows this placeholder or value. */
    async choose(shown: string, option: string) {
      const list = `::-p-xpath(//*[contains(@class, "el-select__wrapper")][.//span="${shown}"])`
      await page().waitForSelector(list, { visible: true })
      await atRest()
      await click(list)
      await press(option, '.el-select-dropdown')
    },

    async replaceFirstPassword(password: string) {
      await fill(page(), '至少 6 位', password)
      await fill(page(), '再次输入新密码', password)
      await key('Enter')
    },

    async pressAtTable(number: string, text: string) {
      await findButton('翻台率')
      const row = await page().waitForSelector(`::-p-xpath(//tr[.//strong="${number}"])`)
      await (await row!.waitForSelector(`button ::-p-text(${text})`))!.asLocator().click()
    },

    /** A card on the map is called by its number and state, such as "A01 空闲". */
    async tapTable(card: string) {
      await press('布局模式')
      await click(`[aria-label="${card}"]`)
    },

    async beginDish(name: string, category: string, price: string) {
      await press('新增菜品')
      await enter('菜品名称', name)
      await click('.el-dialog .el-select')
      await press(category, '.el-select-dropdown')
      await enter('售价', price)
    },

    async registerMember(phone: string, name: string) {
      await fill(page(), '输入手机号或姓名', phone)
      await press('快速注册')
      await enter('姓名', name)
      await press('立即注册')
    },

    async giveOwnerPassword(password: string) {
      await fill(page(), '请输入老板密码', password)
      await key('Enter')
    },
  }
}
