/*
 * Times the settings page on the busy store: drawing it, opening its heavier parts, cleaning the
 * operation log and clearing the data. `leave` and `open` bring the page to its starting point
 * outside the measured step. The clearing stands last, since it empties what the others are
 * measured on.
 */
import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe } from 'vitest'
import { startBusyApplication } from '@/testing/browser/busyApplication'
import { fill, staffPassword } from '@/testing/browser/staff'

const { page, dataDir, measure, goTo, press, run, says } = await startBusyApplication()
// Puppeteer gives up after 30 seconds by default, which the slow steps here may exceed.
page.setDefaultTimeout(300_000)

const line = '[LOG 2026-01-05T08:03:07.000Z] [收银打印] 开始打印小票 202601050803070001 打印成功\n'
appendFileSync(join(dataDir, 'app.log'), line.repeat(200_000))

async function leave() {
  await goTo('/about')
  // With the old page gone, a later match can only come from the new one.
  await page.waitForSelector('.settings', { hidden: true })
}

async function open(...buttons: string[]) {
  await leave()
  await goTo('/settings')
  await page.waitForFunction(() => /日志记录数\s+[1-9]/.test(document.body.innerText))
  for (const button of buttons) await press(button)
}

describe('the settings on the busy store', () => {
  measure('the page, up to its last figure (goal: under 500 ms)', {
    before: leave,
    act: () => goTo('/settings'),
    until: () => /日志记录数\s+[1-9]/.test(document.body.innerText),
  })

  measure('the advanced group, up to the count of the rows that wait for head office', {
    before: open,
    act: () => press('高级设置'),
    until: () => document.body.textContent.includes('待上行数据'),
  })

  measure('the tab of 5,000 log lines', {
    before: () => open('高级设置'),
    act: () => press('应用日志'),
    until: '.viewer .line',
  })

  measure('cleaning all but 90 days of the operation log', {
    rounds: 1,
    async before() {
      await open('高级设置', '数据管理')
      // Waits until the button is enabled. The click only raises the question; the cleaning itself
      // falls into `act`.
      await page.locator('button:enabled ::-p-text(清理过期日志)').click()
    },
    async act() {
      await press('确认')
      await says('成功清理')
    },
  })

  measure('backing up and clearing (may hold the host)', {
    rounds: 1,
    async before() {
      // The dialog wants an owner's password, so cashier1 gets that role first.
      await run(`UPDATE employees SET role = '老板' WHERE username = 'cashier1'`)
      await open('高级设置', '数据管理', '清空数据')
      await fill(page, '请输入老板密码', staffPassword)
      await press('确定')
      await says('是否继续')
    },
    async act() {
      await press('确定')
      await says('数据已清空')
    },
  })
})
