/*
 * Times two moments at the till with a menu of a thousand dishes: opening the page, and the new
 * total after a tap. The timing loops run inside the page and look once per frame, so no round
 * trip to the test is added for each look.
 */
import { afterAll, bench, describe } from 'vitest'
import { startApplication } from '@/testing/browser/application'
import { addStaff, signInAs } from '@/testing/browser/staff'

const { page, stop } = await startApplication()
afterAll(stop)

await addStaff(page)
await page.evaluate(() =>
  window.mensaro.db.run(`
    WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1000)
    INSERT INTO dishes (name, price, image) SELECT '菜品' || i, 10 + i, 'dish-' || i || '.jpg' FROM n`),
)
await signInAs(page, '店长')

/**
 * Route and function are pasted into the script as text, so ready may use what exists in the page
 * but no variable of this module.
 */
const go = (route: string, ready: () => boolean) =>
  page.evaluate(
    `(async () => {
      location.hash = '${route}'
      while (!(${ready})()) await new Promise(requestAnimationFrame)
    })()`,
  )

describe('a menu of a thousand dishes', () => {
  bench(
    'from another page to the cashier, until a dish can be tapped (goal: under 500 ms)',
    async () => {
      // The old cashier has to be gone first, or its cards would count as the new page.
      await go('/about', () => !document.querySelector('.cashier'))
      await go('/cashier', () => !!document.querySelector('.card'))
    },
  )

  bench('from the tap on a dish to the new total on screen (goal: under 50 ms)', () =>
    page.evaluate(async () => {
      const due = document.querySelector('[data-test=amount-due]')!
      const before = due.textContent
      document.querySelector<HTMLElement>('.card')!.click()
      while (due.textContent === before) await new Promise(requestAnimationFrame)
    }),
  )
})
