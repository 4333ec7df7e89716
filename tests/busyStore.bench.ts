/*
 * Times what staff do in a store full of data, at the till and in its records. Each measure has an
 * act and, where needed, a before that brings the page to its starting point and an until that
 * tells when the result is on screen. All of them share one page and one database, so their order
 * matters: some go on from the screen or the rows that an earlier one left.
 */
import { describe, expect } from 'vitest'
import { startBusyApplication } from '@/testing/browser/busyApplication'
import { fill } from '@/testing/browser/staff'

const { page, measure, goTo, press, click, run } = await startBusyApplication()

/**
 * Leaving the till first makes the next goTo('/cashier') a real change of page. Without it the
 * cards of the last round could satisfy a wait at once.
 */
async function elsewhere() {
  await goTo('/about')
  await page.waitForSelector('.about')
}

/** With an empty cart and no dialog open. */
async function atTheTill() {
  await elsewhere()
  // Removed while another page is shown, so that the till opened next finds no stored cart to
  // restore.
  await page.evaluate(() => localStorage.removeItem('cashier_cache'))
  await goTo('/cashier')
  // Matches once the last card is at least the thousandth child, which means the whole menu is
  // drawn and not just its first part.
  await page.waitForSelector('.card:last-child:nth-child(n + 1000)')
}

async function atHeldOrders() {
  await atTheTill()
  await page.keyboard.press('F5')
  await page.waitForSelector('.el-dialog .el-table__row')
}

describe('the till of the busy store (goal: no statement holds the host for over 50 ms)', () => {
  measure('to the cashier', { before: elsewhere, act: () => press('收银台'), until: '.card' })

  measure('best sellers first', {
    async before() {
      await atTheTill()
      await click('.sort')
    },
    act: () => press('销量优先'),
    // The names end in the numbers of the menu's own order.
    until: () =>
      [...document.querySelectorAll('.card .name')].some(
        (name, index) => !name.textContent.trim().endsWith(`${index + 1}`),
      ),
  })

  // The search for '1' has to stay last in this list, because the measure after the loop goes on
  // from its result.
  for (const [text, found] of [
    ['王', 'thousands of'],
    ['1', 'all'],
  ]) {
    measure(`a search that finds ${found} members`, {
      async before() {
        await atTheTill()
        await press('选择会员')
        await fill(page, '输入姓名或手机号', text)
      },
      act: () => press('搜索'),
      until: '.el-dialog .el-table__row',
    })
  }

  measure('the last page of that search', {
    async before() {
      // Back to the first page before each round. Otherwise the last page would still be active
      // from the round before, and until would hold before the click.
      await click('.el-pager li:first-child')
      await page.waitForSelector('.el-pager li:first-child.is-active')
    },
    act: () => click('.el-pager li:last-child'),
    until: '.el-pager li:last-child.is-active',
  })

  measure('the shift dialog', {
    before: atTheTill,
    act: () => press('交接班'),
    until: '.el-dialog .expected',
  })

  measure('taking an order back', {
    before: atHeldOrders,
    act: () => press('取单'),
    until: '.line',
  })

  measure('a tap on a dish for that order', {
    async before() {
      await atHeldOrders()
      await press('取单')
      // The closing dialog still lies over the menu, so the tap has to wait until its rows are
      // gone.
      await page.waitForSelector('.el-dialog .el-table__row', { hidden: true })
    },
    act: () => click('.card'),
    until: () => {
      // The first look stores the text and compares it with itself, which gives false. With 28.00
      // stored, a later look at 56.00 gives true.
      const due = document.querySelector<HTMLElement>('[data-test=amount-due]')!
      // The first look is the one before the tap.
      return (due.dataset.before ??= due.textContent) !== due.textContent
    },
  })

  measure('deleting a held order', {
    async before() {
      // A success message left by the round before would satisfy until straight away, so it has to
      // vanish first.
      await page.waitForSelector('.el-message', { hidden: true })
      // An order that is confirmed has no delete button in the list, as cashier.test.ts checks, so
      // these are made pending to give each round one to delete.
      await run(`UPDATE orders SET status = 'pending' WHERE status = 'confirmed'`)
      await atHeldOrders()
      await press('删除')
    },
    act: () => press('确定'),
    until: '.el-message--success',
  })

  measure('a sale in cash', {
    async before() {
      await page.waitForSelector('.el-message', { hidden: true })
      await atTheTill()
      await click('.card')
      await page.keyboard.press('F10')
      await page.waitForSelector('.el-dialog ::-p-text(确认结账)')
    },
    act: () => click('.el-dialog ::-p-text(确认结账)'),
    until: '.el-message--success',
  })

  measure('looking up the last order to reuse it', {
    before: atTheTill,
    act: () => press('复用上一单'),
    until: '.el-message-box',
  })
})

/**
 * A failure can come back as an ordinary reply, so success is checked. Otherwise a quick refusal
 * would be timed as a good result.
 */
const succeeds = async (reply: Promise<unknown>) =>
  expect(await reply).toMatchObject({ success: true })

describe('its records (the same goal)', () => {
  measure('to the operation log', {
    before: elsewhere,
    act: () => goTo('/logs'),
    until: '.el-table__row',
  })

  for (const filter of [
    { offset: 299_000 },
    { status: 'pending' },
    { status: 'success', printerId: 1, offset: 140_000 },
  ]) {
    measure(`the print history with ${JSON.stringify(filter)}`, {
      act: () =>
        succeeds(page.evaluate((filter) => window.mensaro.print.getHistory(filter), filter)),
    })
  }

  measure('its statistics', {
    act: () => succeeds(page.evaluate(() => window.mensaro.print.getHistoryStats())),
  })

  // Placed after the readings of the history, since this and the next measure change the very rows
  // that those read. It has one round because a second would find nothing old left to remove.
  measure('its clean-up of three years', {
    act: () => succeeds(page.evaluate(() => window.mensaro.print.cleanHistory({ daysToKeep: 30 }))),
    rounds: 1,
  })

  measure('making its tables anew', {
    act: () => succeeds(page.evaluate(() => window.mensaro.print.rebuildDatabase())),
    rounds: 1,
  })

  measure('deleting an employee', {
    // The act deletes this employee, so each round needs a new one.
    before: () =>
      run(
        `INSERT INTO employees (username, password, name, role) VALUES ('new', '', '新人', '服务员')`,
      ),
    act: () => run(`DELETE FROM employees WHERE username = 'new'`),
  })
})
