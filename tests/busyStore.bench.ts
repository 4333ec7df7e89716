import { describe } from 'vitest'
import { startBusyApplication } from '@/testing/busyApplication'

const { page, measure, goTo, press, click } = await startBusyApplication()

async function leave() {
  await goTo('/about')
  await page.waitForSelector('.cashier', { hidden: true })
}

async function atTheTill() {
  await leave()
  await goTo('/cashier')
  await page.waitForSelector('.card')
}

describe('the busy store (goal: no statement holds the host for more than 50 ms)', () => {
  measure('to the cashier', { before: leave, act: () => press('收银台'), until: '.card' })

  measure('销量优先', {
    before: async () => {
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

  measure('the shift dialog', {
    before: atTheTill,
    act: () => press('交接班'),
    until: () => document.body.innerText.includes('应有现金'),
  })

  measure('the print history of one printer', {
    act: () => page.evaluate(() => window.mensaro.print.getHistory({ printerId: 1 })),
  })
})
