/*
 * Drives the real application in a browser with the clumsy input of a busy till: scans at the
 * wrong moment, held keys, double taps, swipes, and taps on things that have just moved. One
 * application serves all the tests, and its database carries over from one to the next, so they
 * reset what they depend on. Most checks read the amount due, which would change if a stray input
 * had taken effect. `settled` comes before a check that nothing happened, as it would otherwise
 * pass too early.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import {
  eventually,
  startApplication,
  type RunningApplication,
} from '@/testing/browser/application'
import { onScreen } from '@/testing/browser/screen'
import { addStaff, fill, openEmptyTill, signInAs } from '@/testing/browser/staff'

let app: RunningApplication
const { click, due, findButton, goTo, press, query, run, says, scan, touchTwice } = onScreen(
  () => app.page,
)

beforeAll(async () => {
  app = await startApplication()
  await app.page.setViewport({ width: 1366, height: 700, hasTouch: true })
  await addStaff(app.page)
  await run(`INSERT INTO dishes (id, name, price) VALUES (901, '牛肉面', 100), (902, '可乐', 6)`)
})
afterAll(() => app?.stop())

/** Whatever the last input set off has been to the host and back. */
async function settled() {
  // One round trip lets what was already sent be answered, and the second leaves time for a
  // request which that answer sets off.
  await query('SELECT 1')
  await query('SELECT 1')
}

/**
 * Pressing a key down again without letting it up sends it as a repeat, as a real held key does.
 * The repeats begin after `meanwhile`, so they reach whatever the first press has opened.
 */
async function holdEnter(meanwhile: () => Promise<unknown>) {
  await app.page.keyboard.down('Enter')
  await meanwhile()
  for (let repeats = 0; repeats < 6; repeats++) {
    await app.page.keyboard.down('Enter')
    await settled()
  }
  await app.page.keyboard.up('Enter')
}

/**
 * The point is measured once, before the first click, so later clicks land on whatever has come to
 * lie there. The rising `clickCount` makes the browser see a double click.
 */
async function tap(text: string, times: number, within?: string) {
  const { x, y } = await (await findButton(text, within)).clickablePoint()
  await app.page.mouse.move(x, y)
  for (let clickCount = 1; clickCount <= times; clickCount++) {
    await app.page.mouse.down({ clickCount })
    await app.page.mouse.up({ clickCount })
    await settled()
  }
}

describe('at the till', () => {
  beforeEach(async () => {
    await openEmptyTill(app.page, '店长')
    await click('.card ::-p-text(牛肉面)')
    await due('100.00')
  })

  // Waits until something inside an overlay has the focus, which is when a stray Enter or scan
  // could answer it.
  const focused = () => app.page.waitForSelector('.el-overlay :is(input, button):focus')
  const accidents: Record<string, (button: string) => Promise<unknown>> = {
    async 'a scan'(button) {
      await press(button)
      await focused()
      await scan('134567890123456789')
    },
    async 'the held Enter that opened it'(button) {
      await (await findButton(button)).focus()
      await holdEnter(focused)
    },
    'the double tap that opened it': (button) => tap(button, 2),
    'a slower one': touchTwice,
  }

  describe.each([
    ['a dialog', '抹零'],
    ['a message box', '免单'],
  ])('%s', (_kind, button) => {
    test.each(Object.keys(accidents))('is not answered by %s', async (accident) => {
      await accidents[accident](button)
      await settled()
      // Cancelling needs the dialog to be still open, so this fails if the accident has closed it;
      // the amount then shows that nothing was applied.
      await press('取消')
      await due('100.00')
    })
  })

  test('a hot key works after a tap on a choice', async () => {
    for (const choose of [() => press('堂食'), () => click('.sort')]) {
      await choose()
      await app.page.keyboard.press('F3')
      await app.page.keyboard.type('kl')
      const search = await app.page.waitForSelector('input[placeholder^="搜索菜品"]:focus')
      expect(await search!.evaluate((each) => each.value)).toBe('kl')
    }
  })

  test('a scan changes no number that was typed', async () => {
    await app.page.keyboard.press('F6')
    await focused()
    await app.page.keyboard.type('9')
    // Sets the typed 9 apart in time from the quick digits of the scan.
    await new Promise((resolve) => setTimeout(resolve, 400))
    await scan('134567890123456789')
    await press('确定')
    // The 9 stands for nine tenths of 100; digits of the scan in the same field would give another
    // amount.
    await due('90.00')
  })

  test('a finger on the text of a line presses none of the buttons below it', async () => {
    for (const text of ['strong', '.price', '.subtotal']) {
      const line = await app.page.waitForSelector(`.line ${text}`)
      const { x, y } = await line!.clickablePoint()
      await app.page.touchscreen.tap(x, y)
      await settled()
      await findButton('交接班')
      await due('100.00')
    }
  })

  test('a swipe does not leave the page', async () => {
    const session = await app.page.createCDPSession()
    // Without an `x` no touch points are sent, which is how the finger is lifted.
    const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', x?: number) =>
      session.send('Input.dispatchTouchEvent', { type, touchPoints: x ? [{ x, y: 400 }] : [] })
    await touch('touchStart', 300)
    for (let x = 320; x <= 1000; x += 20) await touch('touchMove', x)
    await touch('touchEnd')
    // Leaves time for the page to change, had the swipe been taken for a step back.
    await new Promise((resolve) => setTimeout(resolve, 500))
    await due('100.00')
  })

  test('every tap counts on a dish, and one only where it removes a line', async () => {
    // Three more dishes at 6 make 100 + 18 = 118. The first tap on the minus then removes the
    // noodles, and the line of drinks moves up under the finger; a second tap that counted would
    // leave 12, not 18.
    await app.page.locator('.card ::-p-text(可乐)').click({ count: 3 })
    await due('118.00')
    await tap('−', 3)
    await due('18.00')
  })

  test('the on-screen keyboard leaves buttons free, and a cancelled dialog alone', async () => {
    await click('button[title="虚拟键盘"]')
    await app.page.keyboard.press('F6')
    await focused()
    await press('5', '.keyboard')
    await press('取消')
    // The dialog with the 5 in it has gone, so this Enter must not confirm it after all.
    await press('回车', '.keyboard')
    await settled()
    await due('100.00')

    await app.page.keyboard.press('F10')
    const change = await (await app.page.waitForSelector('::-p-text(找零)'))!.boundingBox()
    const button = await (await findButton('取消')).boundingBox()
    const keyboard = await (await app.page.$('.keyboard'))!.boundingBox()
    // From top to bottom come the change, the button and the keyboard, with none covering another.
    expect(change!.y + change!.height).toBeLessThan(button!.y)
    expect(button!.y + button!.height).toBeLessThan(keyboard!.y)
  })
})

describe('a tap hits nothing that a warning has moved under the finger', () => {
  beforeAll(() =>
    run(
      `INSERT INTO orders (id, order_no, status) VALUES (901, 'M1', 'confirmed')`,
      `INSERT INTO order_items (id, order_id, order_no, dish_id, dish_name, price, quantity)
       VALUES (901, 901, 'M1', 901, '牛肉面', 100, 1)`,
      `INSERT INTO unfinished_work (kind, key, begun_at) VALUES ('kitchen_dish', 901, '2026-01-01')`,
    ),
  )

  // The bar shows while the begun dish of order M1 counts as unprinted. The page learns of the
  // change through the notice, and the wait makes sure that the layout has moved before the test
  // goes on.
  async function warn(warns: boolean) {
    await run(`UPDATE order_items SET kitchen_printed = ${warns ? 0 : 1}`)
    await app.page.evaluate(() => window.mensaro.table.notifyChanged())
    await app.page.waitForSelector('.warning-bar', { hidden: !warns })
  }

  test('when it goes, and soon taps count again', async () => {
    await openEmptyTill(app.page, '店长')
    await click('.card ::-p-text(牛肉面)')
    await says('以下 1 单菜品')
    // Measured while the bar is still there, and used after it has gone and the buttons have
    // shifted.
    const { x, y } = await (await findButton('结账')).clickablePoint()
    // Between two of the smaller buttons that come there, a finger hits none.
    const tapThere = () => app.page.mouse.click(x - 20, y + 5)
    await warn(false)
    await tapThere()
    await settled()
    const dialogs = () =>
      app.page.$$eval('.el-overlay', (all) => all.filter((each) => each.checkVisibility()).length)
    expect(await dialogs()).toBe(0)
    // Taps are ignored for just a moment after the move, so the same point has to open a dialog
    // now.
    await new Promise((resolve) => setTimeout(resolve, 1000))
    await tapThere()
    await eventually(dialogs)
  })

  test('when it comes, and the list of dishes scrolls to the last one', async () => {
    const dishes = ['甲', '乙', '丙', '丁', '戊', '己']
    await run(`INSERT INTO dishes (name, price) VALUES ${dishes.map((name) => `('${name}', 1)`)}`)
    await openEmptyTill(app.page, '店长')
    for (const name of dishes) await click(`.card ::-p-text(${name})`)
    await due('6.00')
    // Measured before the bar comes and pushes the lines; the click then goes to the old place,
    // where another line's button may lie. Six dishes at 1 each must stay 6.00.
    const remove = (await app.page.$$('.line .danger')).at(-3)!
    const { x, y } = await remove.clickablePoint()
    await warn(true)
    await remove.evaluate(() => new Promise(requestAnimationFrame))
    await app.page.mouse.click(x, y)
    await settled()
    await due('6.00')
  })

  test('on the map of tables, which keeps its size', async () => {
    // Five tables to a row, 100 apart, with rows 120 apart: T12 stands at 200, 240. Put into the
    // SQL, the array joins itself with commas into a list of rows.
    const tables = Array.from(
      { length: 30 },
      (_, n) => `('T${n}', ${n % 5} * 100, ${(n / 5) | 0} * 120)`,
    )
    await run(`INSERT INTO tables (number, position_x, position_y) VALUES ${tables}`)
    await warn(false)
    await signInAs(app.page, '店长')
    await goTo('/tables')
    await press('布局模式')
    const table = await app.page.waitForSelector('[aria-label="T12 空闲"]')
    const place = await table!.boundingBox()
    await warn(true)
    expect(await table!.boundingBox()).toEqual(place)
  })
})

test('a double tap marks one notice as read, though the next moves up', async () => {
  await run(
    `INSERT INTO notifications (type, title, content, created_at)
     VALUES ('system', '甲', '', '2026-01-01'), ('system', '乙', '', '2026-01-02')`,
  )
  await signInAs(app.page, '店长')
  await goTo('/notifications')
  await says('未读通知 2')
  await click('#tab-unread')
  // The second tap falls on the notice that has moved up, and must not mark it as well.
  await tap('标记已读', 2)
  expect(await query('SELECT SUM(is_read) AS read FROM notifications')).toEqual([{ read: 1 }])
})

test.each([
  ['a held Enter', () => holdEnter(() => app.page.waitForSelector('.el-message'))],
  ['a double tap', () => tap('登 录', 2)],
])('a typo with %s is one failed attempt', async (_accident, send) => {
  const attempts = async () =>
    (await query(`SELECT failed_attempts FROM employees WHERE username = '服务员'`))[0]
      .failed_attempts
  await run('UPDATE employees SET failed_attempts = 0')
  await app.page.reload()
  await fill(app.page, '请输入用户名', '服务员')
  await fill(app.page, '请输入密码', 'a typo')
  await send()
  // Waits while the count is still 0; only after that does `settled` give a second attempt the
  // time to show itself.
  await eventually(attempts)
  await settled()
  expect(await attempts()).toBe(1)
})
