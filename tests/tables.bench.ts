/*
 * Measures how long the page of tables takes to become usable in a busy store. Each case first
 * brings the page to a known start, then does one act and waits for its sign on screen or in the
 * database. The helpers build on each other, from another page to the list and from there to the
 * map, so that no case depends on where the one before it ended.
 */
import { describe } from 'vitest'
import { eventually } from '@/testing/browser/application'
import { startBusyApplication } from '@/testing/browser/busyApplication'

const { page, measure, goTo, press, click, run, query, says } = await startBusyApplication()

async function leave() {
  await goTo('/about')
  // Without this wait, tables still on screen from the old page could meet the wait that follows.
  await page.waitForSelector('.tables', { hidden: true })
}

async function atTheList() {
  await leave()
  await goTo('/tables')
  await says('A001')
}

async function atTheMap() {
  await atTheList()
  await press('布局模式')
}

/**
 * Begins at FROM, so that the same text completes both the DELETE that resets the sweep and the
 * SELECT that looks for it.
 */
const lastSweep = `FROM settings WHERE key = 'order_cleanup_last_sweep_date'`
const occupied = '[aria-label="A001 使用中"]'

describe('the tables of the busy store (goal: usable in under 300 ms)', () => {
  measure('to the list', { before: leave, act: () => press('桌台管理'), until: 'td .actions' })

  measure('to the map', { before: atTheList, act: () => press('布局模式'), until: occupied })

  measure('to the order of a table', {
    before: atTheMap,
    act: () => click(occupied),
    until: '.order td',
  })

  measure('to the dishes that can be added', {
    before: () => atTheMap().then(() => click(occupied)),
    act: () => press('增菜'),
    until: '[aria-label^="添加"]',
  })

  measure('the turnover of 30 days', {
    async before() {
      await atTheList()
      await press('翻台率')
    },
    act: () => press('近30天'),
    until: () => parseInt(document.querySelector('.figures .value')!.textContent) > 1000,
  })

  measure("the day's first sweep, of 20 orders", {
    async before() {
      await leave()
      await run(
        `DELETE ${lastSweep}`,
        `UPDATE orders SET status = 'confirmed', order_time = '2020-01-01 12:00:00',
           updated_at = '2020-01-01 12:00:00'
         WHERE id > (SELECT MAX(id) - 20 FROM orders)`,
      )
    },
    async act() {
      await goTo('/tables')
      // The sweep is over once the row deleted beforehand exists again: no rows give 0, and the
      // wait goes on.
      await eventually(async () => (await query(`SELECT 1 ${lastSweep}`)).length)
    },
  })
})
