/*
 * Sells two dishes whose kitchen tickets fail, one because the printer hangs up and one because
 * the application is killed, then restarts on the same data folder with a working printer. Both
 * tickets must be named after the restart, printed on request and then forgotten.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import {
  eventually,
  startApplication,
  type RunningApplication,
} from '@/testing/browser/application'
import { onScreen } from '@/testing/browser/screen'
import { addStaff, openEmptyTill, signInAs } from '@/testing/browser/staff'
import { startFakePrinter } from '@/testing/fakes/printer'

let app: RunningApplication
/**
 * Asks for the page at each use, since the restart replaces app.
 */
const { click, key, press, query, run, says } = onScreen(() => app.page)

async function sell(dish: string) {
  await openEmptyTill(app.page, '老板')
  await press('外带')
  await click(`.card ::-p-text(${dish})`)
  await key('F10')
  // Enter would go elsewhere before the amount field has the focus.
  await app.page.waitForSelector('input[aria-label="实收金额"]:focus')
  await key('Enter')
}

/**
 * Returns a function, so that eventually can ask again and again.
 */
const isBooked = (dish: string) => async () =>
  (await query(`SELECT 1 FROM order_items WHERE dish_name = '${dish}'`)).length > 0

test('what a dead printer and a power cut keep from the kitchen is named, and printed once', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'mensaro-kitchen-'))
  const [dead, kitchen] = await Promise.all([startFakePrinter('hangs up'), startFakePrinter()])
  app = await startApplication({ dataDir })
  // Reads app when it runs, and so stops the one that was started last.
  onTestFinished(async () => {
    await app.stop()
    await Promise.all([dead.close(), kitchen.close()])
    rmSync(dataDir, { recursive: true, force: true, maxRetries: 10 })
  })
  await addStaff(app.page)
  await run(
    `INSERT INTO dishes (name, price) VALUES ('牛肉面', 28), ('水煮牛肉', 68)`,
    `INSERT INTO printers (name, type, status, print_mode, connection_type, escpos_config)
     VALUES ('厨房', 'kitchen', 1, 'escpos', 'network', '${JSON.stringify(dead.config)}')`,
  )
  await sell('牛肉面')
  await says('：牛肉面 x1')
  await sell('水煮牛肉')
  // The sale must be stored before the kill, or there would be nothing to recover.
  await eventually(isBooked('水煮牛肉'), 'the second sale')
  // SIGKILL cannot be caught, so the application gets no chance to tidy up.
  process.kill(app.pid, 'SIGKILL')
  // The data folder must be released before the next start uses it.
  await app.exited

  app = await startApplication({ dataDir })
  await run(`UPDATE printers SET escpos_config = '${JSON.stringify(kitchen.config)}'`)
  await signInAs(app.page, '收银员')
  await says('：水煮牛肉 x1')
  await says('：牛肉面 x1')
  // Nothing is reprinted unasked, though the printer now works.
  expect(kitchen.jobs).toHaveLength(0)
  // It came under the finger, and heeds none for a moment.
  await app.page.waitForFunction(() => !document.getAnimations().length)
  await press('全部重新打印')
  await app.page.waitForSelector('.warning-bar', { hidden: true })
  // One ticket for each sale, in the order of the sales.
  expect(kitchen.tickets()).toEqual([
    expect.stringContaining('牛肉面 x1'),
    expect.stringContaining('水煮牛肉 x1'),
  ])
  expect(await query('SELECT * FROM unfinished_work')).toEqual([])
})
