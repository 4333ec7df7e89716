/*
 * Times the member list and the marketing tools on a store with 50,000 members. Each measurement
 * prepares the page in before, triggers one action in act and counts as done when until holds. The
 * last two belong together, since the second needs the coupon that the first gave out.
 */
import { describe } from 'vitest'
import { startBusyApplication } from '@/testing/browser/busyApplication'
import { fill } from '@/testing/browser/staff'

const { page, measure, goTo, press, click, run, says } = await startBusyApplication()

async function open(route: '/members' | '/marketing') {
  // Going by way of another page and waiting for its table to vanish makes sure that the row
  // awaited below is freshly loaded.
  await goTo('/about')
  await page.waitForSelector('.el-table', { hidden: true })
  await goTo(route)
  await page.waitForSelector('.el-table__row')
}

async function offerToAll() {
  await open('/marketing')
  // A message from the round before would otherwise meet the until at once.
  await page.waitForSelector('.el-message', { hidden: true })
  await press('发放')
  await press('全部会员')
  await says('将向所有会员发放该优惠券')
}

describe('50,000 members (goal: under 200 ms)', () => {
  measure('the last page', {
    before: () => open('/members'),
    act: () => click('.el-pager li:last-child'),
    // The lowest ids are on the last page, so a first row of 100 or less means that it has
    // arrived.
    until: () => Number(document.querySelector('.el-table__row [title^=ID]')!.textContent) <= 100,
  })

  measure('a search by name, with the 300 ms that it waits for the next key', {
    before: async () => {
      await open('/members')
      // Empties the field and leaves the focus there for the key that is timed.
      await fill(page, '搜索会员姓名或手机号', '')
    },
    act: () => page.keyboard.press('9'),
    // Compared as text: "50000" is not below "4", while a count that begins with 1, 2 or 3 is.
    until: () =>
      document.querySelector('.el-pagination__total')!.textContent.match(/\d+/)![0] < '4',
  })

  measure('查询 for a text that all phone numbers have', {
    before: async () => {
      await open('/members')
      await fill(page, '输入手机号或姓名', '1')
    },
    act: () => press('查询'),
    until: '.el-dialog .el-table__row',
  })
})

describe('marketing on the busy store', () => {
  measure('the effects of a month (goal: under 500 ms)', {
    before: () => open('/marketing'),
    act: () => press('效果统计'),
    until: '.el-dialog .el-table__row',
  })

  measure('the effects of all time (goal: under 3 s)', {
    rounds: 3,
    async before() {
      await open('/marketing')
      await press('效果统计')
      await page.waitForSelector('.el-dialog .el-table__row')
      // The icon that clears the span shows while the pointer is over the picker.
      await page.hover('.span-picker')
    },
    act: () => click('.el-range__close-icon'),
    // Tells the new figures from those of the month, which were on screen before.
    until: () => Number(document.querySelector('.figures .value')!.textContent) > 20_000,
  })

  measure('a coupon to all members (goal: under 3 s, in one transaction)', {
    rounds: 3,
    async before() {
      // Each round needs a new coupon, as members who hold one already get a warning instead.
      await run(`INSERT INTO coupons (name, type, discount_value, valid_days, created_at)
                 VALUES ('全员券', 'cash', 5, 30, '2099-01-01')`)
      await offerToAll()
    },
    act: () => press('确认发放'),
    until: '.el-message--success',
  })

  measure('the same coupon again, which all of them hold', {
    rounds: 1,
    before: offerToAll,
    act: () => press('确认发放'),
    until: '.el-message--warning',
  })
})
