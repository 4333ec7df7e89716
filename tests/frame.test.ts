import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from '../testing/application'
import { addStaff, signInAs } from '../testing/staff'

let app: RunningApplication
beforeAll(async () => {
  app = await startApplication()
  await addStaff(app.page)
  await signInAs(app.page, '收银员')
})
afterAll(() => app?.stop())

test('the on-screen keyboard types at the caret and leaves locked fields alone', async () => {
  const { page } = app
  await page.evaluate(() => {
    const fields = `<input id="text" value="abcd"><input id="amount" type="number">
      <input id="locked" value="热菜" readonly>`
    document.querySelector('main')!.insertAdjacentHTML('afterbegin', fields)
  })
  const press = async (...labels: string[]) => {
    for (const label of labels) {
      const key = await page.waitForSelector(`.keyboard ::-p-text(${label})`)
      await key!.click()
    }
  }
  const value = (id: string) => page.$eval(id, (field) => (field as HTMLInputElement).value)

  await page.focus('#text')
  await page.$eval('#text', (field) => (field as HTMLInputElement).setSelectionRange(2, 2))
  await page.click('button[title="虚拟键盘"]')
  await press('Shift', 'X', 'y', '退格', 'z')
  expect(await value('#text')).toBe('abXzcd')

  // A number stands half-typed for a moment.
  await page.focus('#amount')
  await press('1', '2', '.', '5')
  expect(await value('#amount')).toBe('12.5')

  await page.focus('#locked')
  await press('清空', 'q')
  expect([await value('#locked'), await value('#amount')]).toEqual(['热菜', '12.5'])
})

test('signing out asks first, and leads to the sign-in page', async () => {
  const { page } = app
  await page.click('.keyboard [aria-label="关闭"]')
  const signOut = async (answer: string) => {
    await page.locator('header .user').click()
    await page.locator('::-p-text(退出登录)').click()
    await page.locator(`.el-message-box ::-p-text(${answer})`).click()
    await page.waitForSelector('.el-message-box', { hidden: true })
  }
  await signOut('取消')
  expect(page.url()).toMatch(/#\/dashboard$/)
  await signOut('确定')
  await page.waitForSelector('input[type=password]')
})
