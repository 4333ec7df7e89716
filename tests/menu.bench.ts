/*
 * Times the menu and stock pages of a running application after giving the dishes one noisy
 * picture, copied to a file per dish and entered in the database. A measurement has a `before`
 * that brings the page into its starting state, an `act` to time and mostly an `until` that tells
 * when the result is on screen. Several start from the about page, so that the timed step has to
 * build its page anew.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe } from 'vitest'
import { startBusyApplication } from '@/testing/browser/busyApplication'

const { page, dataDir, measure, goTo, press, click, says, run, query, findButton } =
  await startBusyApplication()

/** Noise of about 300 KB, as large as a photograph and as slow to decode. */
const photograph = await page.evaluate(() => {
  const canvas = Object.assign(document.createElement('canvas'), { width: 700, height: 640 })
  const pixels = new ImageData(canvas.width, canvas.height)
  // Four bytes make a pixel: n = 3, 7, 11 and so on are the alpha, set to 255 for an opaque
  // picture, and the rest is random.
  pixels.data.forEach((_, n) => (pixels.data[n] = n % 4 === 3 ? 255 : Math.random() * 256))
  canvas.getContext('2d')!.putImageData(pixels, 0, 0)
  // Drops the `data:` prefix, since the files below are written from bare base64.
  return canvas.toDataURL('image/jpeg', 0.85).split(',')[1]
})
for (const { id } of await query('SELECT id FROM dishes'))
  writeFileSync(join(dataDir, 'images', 'dishes', `${id}.jpg`), photograph, 'base64')
// Dish 7 gets `dishes/7.jpg`, the name under which its file was written above.
await run(`UPDATE dishes SET image = 'dishes/' || id || '.jpg'`)

async function leave() {
  await goTo('/about')
  await says('检查更新')
}

/**
 * Leaves first, so that the awaited row cannot be one still standing from an earlier visit.
 */
async function open(route: string) {
  await leave()
  await goTo(route)
  await page.waitForSelector('.el-table__row')
}

describe('the menu with 1,000 pictures (goal: pages in 0.5 s, no statement over 50 ms)', () => {
  measure('a sale right after the cashier has opened', {
    before: leave,
    rounds: 1,
    act: async () => {
      await goTo('/cashier')
      await press('外带')
      await click('.card:has(img):not(.dimmed)')
      await page.keyboard.press('F10')
      await click('.el-dialog .confirm')
      await says('结账成功')
    },
  })

  measure('to the dishes', { before: leave, act: () => press('菜品管理'), until: '.el-table__row' })

  measure('deleting a dish that no order line names', {
    before: async () => {
      // The deletion uses the dish up, so a new one is inserted before it, with no order line to
      // its name.
      await run(`INSERT INTO dishes (name, price, sort) VALUES ('从未卖出', 1, 99999)`)
      await open('/dishes')
      await press('删除')
    },
    act: () => press('确定'),
    until: () => !document.body.innerText.includes('从未卖出'),
  })

  measure('to the stock', { before: leave, act: () => press('库存管理'), until: '.el-table__row' })

  measure('to the stock, with the days of cover', {
    before: leave,
    act: () => press('库存管理'),
    until: () => document.body.innerText.includes('日均销量'),
  })

  measure("the best seller's trail", {
    before: () => open('/inventory'),
    act: () => press('调整记录'),
    until: '.el-dialog .el-table__row',
  })

  measure('a name that the trail does not hold', {
    before: async () => {
      await open('/inventory')
      await press('调整历史')
      await page.waitForSelector('.el-dialog .el-table__row')
      await click('.el-dialog .search input')
    },
    act: () => page.keyboard.press('x'),
    until: () => document.body.innerText.includes('暂无调整记录'),
  })

  measure('a new stock count', {
    before: async () => {
      await open('/inventory')
      await press('创建盘点任务')
      // The dialog repeats the label of the button that opened it. 取消 shows that the dialog is
      // there, so the timed press can reach its button.
      await findButton('取消')
    },
    act: () => press('创建盘点任务'),
    until: '.el-dialog .el-table__row',
  })
})
