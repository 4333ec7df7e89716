/*
 * Times the order list of a store with 300,000 orders: opening it, searching, filtering, paging,
 * the detail and the export. `leave` and `open` bring the page to a known state before a
 * measurement, while `listed` and `narrowed` run in the page and tell when fresh results have
 * arrived.
 */
import { tmpdir } from 'node:os'
import { describe } from 'vitest'
import { startBusyApplication } from '@/testing/browser/busyApplication'
import { fill, staffPassword, trySignIn } from '@/testing/browser/staff'

/**
 * Exports are saved under HOME, so it points to the temporary folder.
 */
const { page, measure, goTo, press, click, says, query, findButton } = await startBusyApplication({
  HOME: tmpdir(),
  XDG_CONFIG_HOME: tmpdir(),
})

async function leave() {
  await goTo('/notifications')
  // Old rows would satisfy `listed` at once, and animations still running would fall into the
  // measured time.
  await page.waitForSelector('.orders', { hidden: true })
  await page.waitForFunction(() => !document.getAnimations().length)
}

async function open() {
  await leave()
  await goTo('/orders')
  await findButton('详情')
}

/**
 * Rows alone are not enough: the first figure must hold a digit other than 0, so the figures have
 * been loaded too.
 */
const listed = () =>
  document.querySelector('.orders .el-table__row') &&
  /[1-9]/.test(document.querySelector('.orders .value')?.textContent ?? '')
const narrowed = () =>
  !document.querySelector('.el-pagination__total')?.textContent.includes('300000')

/** Timed from the last key, so with the 300 ms for which the list waits for another. */
const search = (keyword: string) => ({
  async before() {
    await open()
    // Setting the value fires no input event, so the last key starts the search. For the keyword 8
    // the field is left empty and the 8 is typed.
    await page.$eval(
      '.search input',
      (field, text) => {
        field.focus()
        field.value = text
      },
      keyword.slice(0, -1),
    )
  },
  act: () => page.keyboard.type(keyword.slice(-1)),
  until: narrowed,
})

/**
 * The oldest order that has a member, so that both its number and a phone can be searched for.
 */
const [old] = await query<{ order_no: string; phone: string }>(
  'SELECT order_no, phone FROM orders o JOIN members m ON m.id = member_id ORDER BY o.id LIMIT 1',
)

describe('the orders of the busy store (goal: no statement holds the host for more than 50 ms)', () => {
  const toTheList = {
    before: leave,
    act: () => press('订单管理', 'nav'),
    until: listed,
    rounds: 10,
  }
  measure('the list with today’s figures (goal: under 200 ms)', toTheList)

  measure('a search for an old number (goal: under 500 ms)', search(old.order_no))
  measure('a search for a phone', search(old.phone))
  measure('a search that most orders meet', search('8'))

  measure('a status that no order has', {
    before: () => open().then(() => click('.choice')),
    act: () => press('已并台'),
    until: narrowed,
  })

  measure('the last page', {
    before: open,
    act: () => click('.el-pager li:last-child'),
    // 300,000 orders at 20 to a page make 15,000 pages.
    until: () => document.querySelector('.el-pager .is-active')!.textContent.trim() === '15000',
  })

  measure('the detail of an order', {
    before: open,
    act: () => press('详情'),
    until: '[aria-label=订单详情] .el-table__row',
  })

  measure('the export of a search', {
    async before() {
      await open()
      await fill(page, '搜索订单号', old.order_no.slice(0, 6))
      // Without this wait the export could still take in the whole list.
      await page.waitForFunction(narrowed)
    },
    act: () => press('导出').then(() => says('导出成功')),
    rounds: 1,
  })

  measure('the list of a cashier’s own orders', {
    ...toTheList,
    // Replaces the `before` spread in above. Clearing the storage and reloading ends the session,
    // so a cashier can sign in. The list is then opened once and left, so the timed visit is not
    // the first after the reload.
    async before() {
      await page.evaluate(() => localStorage.clear())
      await page.reload()
      await trySignIn(page, 'cashier1', staffPassword)
      await page.waitForSelector('nav')
      await open().then(leave)
    },
  })
})
