/*
 * Measures how long the dashboard, reports, statistics and export take on a store with many
 * orders. Each measurement has an untimed preparation, one action and a condition that ends it.
 * The condition must not hold yet when the action starts, so the preparations leave the page or
 * switch to a smaller period first.
 */
import { tmpdir } from 'node:os'
import { describe } from 'vitest'
import { startBusyApplication } from '@/testing/browser/busyApplication'
import { sinceDaysAgo } from '@/ui/lib/reports/periods'

const { page, measure, goTo, press, click, says } = await startBusyApplication({
  HOME: tmpdir(),
  XDG_CONFIG_HOME: tmpdir(),
})

async function open(route: string) {
  // The detour makes the page mount anew, and waiting for the old figures to go keeps them from
  // ending a later wait.
  await goTo('/about')
  await page.waitForSelector('.figures', { hidden: true })
  await goTo(route)
}

/**
 * Both ends count, so 31 days start 30 days ago and end today. The second parameter picks the
 * right fields when a dialog has a date picker too.
 */
async function pickDays(days: number, within = 'main') {
  const [first] = sinceDaysAgo(days - 1)
  const [, today] = sinceDaysAgo(0)
  await page.waitForSelector(`${within} .span-picker`, { visible: true })
  const fields = await page.$$(`${within} .span-picker input`)
  for (const [index, day] of [first, today].entries()) {
    await click(`${within} .span-picker input:nth-of-type(${index + 1})`)
    // Selecting the old date lets the typed one replace it.
    await fields[index].evaluate((field) => field.select())
    await fields[index].type(day)
  }
  await page.keyboard.press('Enter')
  await page.keyboard.press('Tab')
}

/**
 * Runs inside the page, so it can use nothing from this module. It tells a long period from today
 * alone.
 */
const manyOrders = () => Number.parseInt(document.querySelector('.value')!.textContent) > 5000

async function report(days: number) {
  await open('/reports')
  await press('自定义')
  await pickDays(days)
  await page.waitForFunction(manyOrders)
}

/** The picked days are kept, so one press brings them back. */
const reportOf = (days: number) => ({
  async before() {
    await report(days)
    await press('今日')
    // The function's source is pasted into an expression and negated, to wait until today's small
    // number has replaced the large one.
    await page.waitForFunction(`!(${manyOrders})()`)
  },
  act: () => press('自定义'),
  until: manyOrders,
})

describe('the reports of the busy store (goal: no statement holds the host for more than 50 ms)', () => {
  measure('the dashboard (goal: under 200 ms)', {
    before: () => open('/about'),
    act: () => press('首页', 'nav'),
    until: () => /[1-9]/.test(document.querySelector('.dashboard .value')?.textContent ?? ''),
  })

  measure('to the reports, with their charts', {
    before: () => open('/about'),
    act: () => press('数据报表', 'nav'),
    until: '.chart svg text',
  })

  measure('a month (goal: under 500 ms)', reportOf(31))
  measure('a year (goal: under 2 s)', reportOf(365))

  for (const [index, kind] of ['dish', 'member'].entries()) {
    measure(`the best ${kind} of a year, drilled down`, {
      before: () => report(365),
      act: () => click(`.columns > :nth-child(${index + 1}) ol button`),
      until: '.el-dialog .pager',
      rounds: 3,
    })
  }

  measure('this year against the last', {
    async before() {
      await open('/reports')
      await press('时段对比')
    },
    act: () => press('今年 vs 去年'),
    until: () => document.querySelector('th:nth-child(3)')?.textContent?.includes('去年'),
    rounds: 3,
  })

  measure('the grades of a thousand dishes', {
    async before() {
      await open('/reports')
      await press('高级分析')
    },
    act: () => press('菜品贡献度'),
    until: 'td .place',
    rounds: 3,
  })

  measure('the statistics of a year', {
    async before() {
      await open('/statistics')
      await pickDays(365)
      await page.waitForFunction(() =>
        /^\s*\d{3}/.test(document.querySelector('.value')!.textContent),
      )
      // The measurement ends on a message, so the one left from loading must be gone first.
      await page.waitForSelector('.el-message', { hidden: true })
    },
    act: () => press('刷新统计'),
    until: '.el-message',
    rounds: 3,
  })

  measure('the workbook of a year', {
    async before() {
      await open('/reports')
      await press('导出报表')
      for (const section of ['会员消费', '支付统计', '时段分析']) await press(section)
      await pickDays(365, '.el-form')
      // The expected row count has to be there before the export starts, so that counting is not
      // part of the time.
      await says('条数据')
    },
    act: () => press('导出'),
    // The body's text is searched for the success notice.
    until: () => document.body.innerText.includes('导出成功'),
    rounds: 1,
  })
})
