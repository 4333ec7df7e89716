/*
 * Times the printing page of a busy store: the printers, the history with its count and filter,
 * the export and the deletion of a printer. The helpers build on each other, from leaving the page
 * to an opened history. The deletion comes last, as it takes history with it and starts from the
 * page left open before it.
 */
import { describe } from 'vitest'
import { startBusyApplication } from '@/testing/browser/busyApplication'

const { page, measure, goTo, press, click } = await startBusyApplication()

async function leave() {
  await goTo('/about')
  await page.waitForSelector('#tab-printers', { hidden: true })
}

async function atTheBench() {
  await leave()
  await goTo('/print')
  // Stops at another tab, so that opening the history is left to the timed step.
  await press('打印调试')
}

async function atTheHistory() {
  await atTheBench()
  await press('打印历史')
  await page.waitForSelector('#pane-history .el-table__row')
}

describe('printing on the busy store (goal: no statement holds the host for more than 50 ms)', () => {
  measure('to the printers', {
    before: leave,
    act: () => goTo('/print'),
    until: '#pane-printers .el-table__row',
  })

  measure('to the history, until it is counted', {
    before: atTheBench,
    act: () => press('打印历史'),
    // The heading can be there before its number, so a digit other than 0 is awaited.
    until: () =>
      /本月打印\s*[1-9]/.test(document.querySelector('#pane-history')?.textContent ?? ''),
  })

  measure('the failed prints', {
    before: async () => {
      await atTheHistory()
      await click('#pane-history .choice')
    },
    act: () => press('失败'),
    // The filter has worked once no successful print is left in sight.
    until: () => !document.querySelector('#pane-history .el-tag--success'),
  })

  measure('the export', {
    before: atTheHistory,
    act: () => press('导出'),
    until: () => document.body.innerText.includes('导出成功'),
    rounds: 1,
  })

  measure('deleting a printer with its years of history', {
    // Does not open the page itself, and runs once because the printer is gone afterwards.
    before: async () => {
      await press('打印机管理')
      await press('删除')
    },
    act: () => press('确定'),
    until: () => document.body.innerText.includes('删除成功'),
    rounds: 1,
  })
})
