/*
 * Bundles a small page around the export dialog, runs it inside the started application and checks
 * the ticked columns, the written CSV and what a failed export leaves behind. Both tests share one
 * page and run in order: the second expects the format that the first one chose.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import vue from '@vitejs/plugin-vue'
import { build, type Rolldown } from 'vite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import {
  eventually,
  startApplication,
  type RunningApplication,
} from '@/testing/browser/application'

let app: RunningApplication
/**
 * A home folder of its own, so that the export lands in a Downloads folder that starts out empty
 * and is removed at the end.
 */
const home = mkdtempSync(join(tmpdir(), 'mensaro-home-'))

/** The dialog on its own, laid over the sign-in page for its style sheet. */
async function showDialog() {
  // With write off the bundle stays in memory, as one self-running script that evaluate can take
  // as text. Vite leaves process.env.NODE_ENV alone in library builds, hence the define.
  const [{ output }] = (await build({
    configFile: false,
    resolve: { tsconfigPaths: true },
    logLevel: 'error',
    plugins: [vue()],
    define: { 'process.env.NODE_ENV': '"production"' },
    build: {
      write: false,
      lib: { entry: 'tests/exportDialog.page.ts', formats: ['iife'], name: 'page' },
    },
  })) as Rolldown.RolldownOutput[]
  await app.page.evaluate(output[0].code)
}

beforeAll(async () => {
  app = await startApplication({ env: { HOME: home, XDG_CONFIG_HOME: home } })
  await showDialog()
})
afterAll(async () => {
  // If the start failed, app is still undefined.
  await app?.stop()
  rmSync(home, { recursive: true, force: true })
})

const open = (records?: object[]) =>
  app.page.evaluate(
    (list) => (window as unknown as { openExport(list?: object[]): void }).openExport(list),
    records,
  )

const press = (text: string) => app.page.locator(`.el-dialog ::-p-text(${text})`).click()

const ticked = () =>
  app.page.$$eval('.el-dialog .el-checkbox.is-checked', (boxes) =>
    boxes.map((box) => box.textContent!.trim()),
  )

const exportButton = '.el-dialog footer .el-button--primary'

test('the chosen columns are written in their order, and a failure keeps the choice', async () => {
  const { page } = app
  await open()
  expect(await ticked()).toEqual(['菜名 必选', '价格', '库存'])
  // Leaves the required 菜名 ticked, so that 库存 makes two columns and the price is left out.
  await press('取消全选')
  await press('库存')
  await press('CSV')

  await page.evaluate(() => {
    const { createObjectURL } = URL
    // Puts the real function back before it throws: the first export fails, the second goes
    // through.
    URL.createObjectURL = () => {
      URL.createObjectURL = createObjectURL
      throw new Error('磁盘已满')
    }
  })
  await page.click(exportButton)
  await page.waitForSelector('.el-message ::-p-text(磁盘已满)')
  expect(await ticked()).toEqual(['菜名 必选', '库存'])

  await page.click(exportButton)
  await page.waitForSelector('.el-message ::-p-text(导出成功: 菜单_)')
  const downloads = join(home, 'Downloads')
  const [file] = await eventually(() => {
    // Reading throws as long as the folder does not exist, which counts as not there yet.
    try {
      const files = readdirSync(downloads)
      return files.length > 0 && files
    } catch {
      return false
    }
  }, 'the download')
  // A byte order mark, quoted cells and CRLF; a stock of 0 is written as 0 and not as an empty
  // cell.
  expect(readFileSync(join(downloads, file), 'utf8')).toMatch(
    /^\uFEFF"菜名","库存"\r\n"菜0","0"\r\n/,
  )
})

test('it opens with every column and the last format, and exports no empty list', async () => {
  const { page } = app
  // The dialog of the first test must have closed, or the wait for a visible one would be met by
  // it.
  await page.waitForSelector('.el-dialog', { hidden: true })
  await open([])
  await page.waitForSelector('.el-dialog', { visible: true })
  expect(await ticked()).toHaveLength(3)
  expect(await page.$eval('.el-dialog .el-radio.is-checked', (card) => card.textContent)).toMatch(
    'CSV',
  )
  expect(await page.$eval(exportButton, (button) => (button as HTMLButtonElement).disabled)).toBe(
    true,
  )
})
