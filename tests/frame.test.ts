/*
 * Checks what surrounds the pages: the on-screen keyboard, the notifications and signing out. One
 * application with one signed-in cashier serves all three tests, and each starts where the last
 * one stopped, with the keyboard still open or the notifications still on screen, so their order
 * matters.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from '@/testing/browser/application'
import { onScreen } from '@/testing/browser/screen'
import { addStaff, signInAs } from '@/testing/browser/staff'

let app: RunningApplication
/**
 * Takes a function because app is assigned only in beforeAll.
 */
const { press, says } = onScreen(() => app.page)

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
  const tapKeys = async (...labels: string[]) => {
    for (const label of labels) {
      const key = await page.waitForSelector(`.keyboard ::-p-text(${label})`)
      await key!.click()
    }
  }
  const value = (id: string) => page.$eval(id, (field) => (field as HTMLInputElement).value)

  await page.focus('#text')
  // Sets the caret between b and c, so that keys which merely append would be noticed.
  await page.$eval('#text', (field) => (field as HTMLInputElement).setSelectionRange(2, 2))
  await page.click('button[title="虚拟键盘"]')
  // From ab|cd: X gives abX, y gives abXy, 退格 takes the y away and z ends in abXzcd. That the next
  // key is labelled with a small y shows that Shift holds for one letter.
  await tapKeys('Shift', 'X', 'y', '退格', 'z')
  expect(await value('#text')).toBe('abXzcd')

  // A number stands half-typed for a moment.
  await page.focus('#amount')
  // Scripts can neither read nor set the caret of a number field, so this covers a case that the
  // text field does not.
  await tapKeys('1', '2', '.', '5')
  expect(await value('#amount')).toBe('12.5')

  await page.focus('#locked')
  await tapKeys('清空', 'q')
  // The amount is compared too: keys meant for the locked field must not reach the one focused
  // before it.
  expect([await value('#locked'), await value('#amount')]).toEqual(['热菜', '12.5'])
})

test('a notice is read once it was opened, and all are at once, also those not shown', async () => {
  const { page } = app
  const unread = () =>
    page.evaluate(async () => {
      const reply = await window.mensaro.db.get(
        'SELECT COUNT(*) AS count FROM notifications WHERE is_read = 0',
      )
      return reply.data!.count
    })
  // Makes 102 notices a minute apart, number 102 being the latest. That is two more than the list
  // counts as unread.
  await page.evaluate(() =>
    window.mensaro.db.run(`
      WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 102)
      INSERT INTO notifications (type, title, content, extra_data, created_at)
      SELECT 'system', '预订' || i, 'A' || i || '桌', '{"table_id":' || i || '}',
        datetime('2026-03-01', i || ' minutes') FROM n`),
  )
  // Still open from the test before.
  await page.click('.keyboard [aria-label="关闭"]')
  await page.locator('[aria-label="通知中心"]').click()
  await says('未读\n100')
  await page.locator('.el-table__row ::-p-text(A102桌)').click()
  // Stored without a space after the colon, so the details are formatted for display.
  await says('"table_id": 102')
  await says('未读通知 99')
  // One of 102 is read; the page, which counts within its 100, says 99.
  expect(await unread()).toBe(101)

  await page.locator('.el-dialog__headerbtn').click()
  await page.waitForSelector('.el-dialog', { hidden: true })
  await page.locator('::-p-text(全部标记为已读)').click()
  await press('确定')
  await page.waitForSelector('.el-message-box', { hidden: true })
  await says('未读通知 0')
  // Zero in the database proves that the two beyond the list were marked as well.
  expect(await unread()).toBe(0)
})

test('signing out asks first, and leads to the sign-in page', async () => {
  const { page } = app
  const signOut = async (answer: string) => {
    await page.locator('header .user').click()
    await page.locator('::-p-text(退出登录)').click()
    await press(answer)
    await page.waitForSelector('.el-message-box', { hidden: true })
  }
  await signOut('取消')
  // Cancelling stays on the page that the test before had opened.
  expect(page.url()).toMatch(/#\/notifications$/)
  await signOut('确定')
  await page.waitForSelector('input[type=password]')
  await page.waitForSelector('button[title="虚拟键盘"]')
})
