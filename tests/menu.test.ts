/*
 * Takes one application through the life of a new store: entering dishes, a combo, cash sales, a
 * stock count, edits, an import and batch changes. The tests share the application, its database
 * and a temporary home, and run in this order, because later ones use the dishes, stock and
 * sometimes the open page that earlier ones left. What the page logs as errors or warnings gathers
 * in `pageErrors`, which must be empty after a test; one that provokes an error takes it out
 * itself.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import {
  eventually,
  startApplication,
  type RunningApplication,
} from '@/testing/browser/application'
import { onScreen } from '@/testing/browser/screen'
import { addStaff, signInAs } from '@/testing/browser/staff'
import { stepsOn } from '@/testing/browser/steps'
import { answerDialogs } from '@/testing/dialogs'

const home = mkdtempSync(join(tmpdir(), 'mensaro-home-'))
const photo = join(home, 'photo.png')
const notAPicture = join(home, 'text.png')
const downloads = join(home, 'Downloads')

let app: RunningApplication
const pageErrors: string[] = []
/**
 * The page is passed as a function because `app` is not assigned until `beforeAll` has run.
 */
const { click, enter, findButton, goTo, key, press, query, run, says } = onScreen(() => app.page)
const { beginDish } = stepsOn(() => app.page)

beforeAll(async () => {
  // The import test lists this folder while it waits for the download, and `readdirSync` throws on
  // a folder that does not exist.
  mkdirSync(downloads)
  answerDialogs()
  app = await startApplication({ env: { HOME: home, XDG_CONFIG_HOME: home } })
  await app.page.setViewport({ width: 1366, height: 768 })
  await addStaff(app.page)
  // Makes sales draw on the stock; the trail expected after the stock count rests on it.
  await run(`UPDATE settings SET value = 'true' WHERE key = 'auto_reduce_stock'`)
  // The screenshot has the size of the viewport, 1366 by 768, which makes it wider than the 1024
  // pixels that the combo test expects.
  writeFileSync(photo, await app.page.screenshot())
  writeFileSync(notAPicture, 'plain text')
  await signInAs(app.page, '老板')
  // Attached at the end of the setup, so that what the start and the sign-in log is not held
  // against the first test.
  app.page.on('console', (line) => /error|warn/.test(line.type()) && pageErrors.push(line.text()))
})
// `splice(0)` empties the list as it is compared, so that one test's errors do not fail the next
// as well.
afterEach(() => expect(pageErrors.splice(0)).toEqual([]))
afterAll(async () => {
  // `app` is still undefined if the start failed; the home is removed even then.
  await app?.stop()
  rmSync(home, { recursive: true, force: true })
})

/** Types over the field at this place among those in sight that the selector finds. */
async function type(selector: string, text: string, place = -1) {
  // The default place -1 means the last match. While nothing matches, `at` gives undefined and
  // `eventually` tries again.
  const field = await eventually(async () => (await app.page.$$(selector)).at(place))
  // With the old content selected, the typed text replaces it instead of being added to it.
  await field.evaluate((each) => (each as HTMLInputElement).select())
  await field.type(text)
  // Leaving the field fires its change event, which typing alone does not.
  await field.evaluate((each) => (each as HTMLInputElement).blur())
}

async function upload(selector: string, ...files: string[]) {
  const picker = await app.page.waitForSelector(`input[type=file]${selector}`)
  await picker!.uploadFile(...files)
}

const inRowOf = (name: string) => `.el-table__row:has([aria-label="选择${name}"])`
const storedFiles = (folder: string) => readdirSync(join(app.dataDir, 'images', folder))
/**
 * Dialogs may stay in the document hidden, so visibility counts and not presence. With no overlay
 * at all, `every` is true as well.
 */
const closed = () =>
  app.page.waitForFunction(() =>
    [...document.querySelectorAll('.el-overlay')].every((each) => !each.checkVisibility()),
  )

test('a new store enters a category, a dish with sizes and pictures, and a weighed dish', async () => {
  await goTo('/dishes')
  await says('暂无菜品数据')
  await press('分类管理')
  await findButton('添加分类')
  // Typed with blanks around it, while the dishes below choose the category as 茶饮 without them.
  await type('[placeholder="输入分类名称"]', ' 茶饮 ')
  await press('添加分类')
  await says('添加成功')
  await key('Escape')

  await beginDish('奶茶', '茶饮', '0')
  await says('售价必须大于 0')
  await enter('售价', '12.5')
  await upload(':not([multiple])', notAPicture)
  await says('图片解析失败')
  await upload(':not([multiple])', photo)
  await says('图片上传成功')
  // One bad and one good file go up together: the bad one is reported, and the button for removing
  // a picture shows that the good one was still taken.
  await upload('[multiple]', notAPicture, photo)
  await says('图片内容与声明类型不符')
  await app.page.waitForSelector('[aria-label="移除详情图片"]')
  await press('招牌菜')
  await press('多规格组')
  await press('添加选项')
  await type('[placeholder^="选项名"]', '大杯')
  await type('[placeholder="价格差"]', '4')
  // The second group has no name yet, so the first attempt to save is refused. The fields filled
  // after that belong to this group, since `type` takes the last match.
  await press('添加规格组')
  await press('确定')
  await says('请填写规格组名称')
  await type('[placeholder^="组名"]', '配料')
  await type('[placeholder^="选项名"]', '珍珠')
  await type('[placeholder="价格差"]', '1.2')
  await press('确定')
  await says('新增成功')

  await beginDish('散装茶叶', '茶饮', '88')
  await press('称重菜')
  await press('启用库存')
  await enter('库存数量', '5.25')
  await press('确定')
  await closed()
  await app.page.waitForSelector(`${inRowOf('奶茶')} img`)
  // The photo was stored twice, once as the main picture and once as a detail picture; the refused
  // text file has left nothing behind.
  expect(storedFiles('dishes')).toHaveLength(2)
})

test('a combo is put together, with a choice for the dish that has sizes', async () => {
  await goTo('/combo-packages')
  await press('新增套餐')
  await enter('套餐名称', '下午茶')
  await enter('套餐价格', '49.9')
  // Two picks are answered in this order: the text file, which is refused, and then the photo,
  // which is 1366 pixels wide and has to appear 1024 wide.
  answerDialogs(notAPicture, photo)
  await click('[aria-label="选择套餐图片"]')
  await says('文件内容不是有效图片')
  await click('[aria-label="选择套餐图片"]:enabled')
  // The screenshot that was picked is wider.
  await app.page.waitForFunction(
    () =>
      document.querySelector<HTMLImageElement>('[aria-label="选择套餐图片"] img')?.naturalWidth ===
      1024,
  )
  await press('添加菜品')
  // The number in the label follows the selection: 0 at first, then 2 once the page with both
  // dishes is ticked.
  await findButton('确定（已选 0 道）')
  await click('[aria-label="选择本页"]')
  await press('确定（已选 2 道）')
  await press('大杯 +¥4')
  await press('确定')
  await says('大杯、珍珠')
  await press('保存')
  await says('2 道菜品')
})

/**
 * Waits for the amount due and for dialogs to close before F10, so that the checkout opens on the
 * finished price. The confirming button must then bear the same amount.
 */
async function payInCash(amount: string) {
  await app.page.waitForSelector(`[data-test="amount-due"]::-p-text(¥${amount})`)
  await closed()
  await key('F10')
  await press(`确认结账 (${amount}元)`)
  await says('是否需要打印小票')
  await press('不打印')
  await closed()
}

test('the cashier sells each of them at its price', async () => {
  await goTo('/cashier')
  await press('外带')
  await app.page.waitForSelector('.card img')
  await click('.card ::-p-text(奶茶)')
  await click('.el-dialog ::-p-text(大杯)')
  await press('确定')
  await closed()
  await click('.card ::-p-text(散装茶叶)')
  // Two quantity fields mean that the tea has its own line. Before that, the last field, which
  // `type` fills, would be that of the milk tea.
  await app.page.waitForFunction(
    () => document.querySelectorAll('[aria-label="数量"]').length === 2,
  )
  await type('input[aria-label="数量"]', '0.25')
  // 12.5 + 4 for the large cup + 1.2 for the pearls is 17.70, and 0.25 of the tea at 88 is 22.00,
  // together 39.70.
  await payInCash('39.70')

  await press('套餐')
  await click('.card ::-p-text(下午茶)')
  await payInCash('49.90')
  expect(await query('SELECT final_amount FROM orders ORDER BY id')).toEqual([
    { final_amount: 39.7 },
    { final_amount: 49.9 },
  ])
})

test('a count corrects the stock and leaves its trail', async () => {
  await goTo('/inventory')
  await says('日均销量')
  await press('创建盘点任务')
  // The next press is meant for the button of the same label inside the dialog, so the dialog has
  // to be open first.
  await findButton('取消')
  await press('创建盘点任务')
  await findButton('稍后继续')
  // Four decimals are marked as a fault; the count then goes on with 3.75, which is 0.25 less than
  // the stock of 4.
  await type('input[aria-label="散装茶叶的实际库存"]', '3.7555')
  await app.page.waitForSelector('[data-fault="最多三位小数"]')
  await type('input[aria-label="散装茶叶的实际库存"]', '3.75')
  await says('-0.25')
  await press('完成盘点并调整库存')
  await press('确定')
  await says('盘点完成，共调整 1 个菜品的库存')
  await press('调整历史')
  await says('盘点调整 (PD')
  await key('Escape')
  // The tea began at 5.25. The sale by weight took 0.25 and left 5, the combo took 1 and left 4,
  // and the count set 3.75.
  expect(await query('SELECT adjust_type, after_stock FROM stock_adjustments')).toEqual([
    { adjust_type: 'sale', after_stock: 5 },
    { adjust_type: 'sale', after_stock: 4 },
    { adjust_type: 'check', after_stock: 3.75 },
  ])
})

// Begins on the stock page that the count left open. 0 is under the minimum of 0.001 at first, but
// may be set as the new stock, so changing the choice must lift the mark without the number being
// typed again.
test('a marked number is taken as soon as another choice allows it', async () => {
  await press('调整库存', '.el-table__row:has([aria-label="管理散装茶叶的库存"])')
  await enter('数量', '0')
  await app.page.waitForSelector('[data-fault="最少 0.001"]')
  await press('设置')
  await press('确定')
  await says('库存调整成功')
  expect(await query(`SELECT stock FROM dishes WHERE name = '散装茶叶'`)).toEqual([{ stock: 0 }])
})

test('the editor waits for the sizes, and an edit leaves alone what changed meanwhile', async () => {
  await goTo('/dishes')
  // With its table renamed, the query for the sizes fails. The save button has to stay disabled
  // meanwhile, or the dish could be saved without them.
  await run('ALTER TABLE dish_spec_items RENAME TO away')
  await press('编辑', inRowOf('奶茶'))
  await says('加载多规格组失败')
  // Takes the expected error out of the list, which would otherwise fail the check after the test.
  expect(pageErrors.splice(0)).toEqual([expect.stringContaining('no such table')])
  expect(await app.page.$('.el-dialog__footer .el-button--primary:disabled')).not.toBeNull()
  // Changes price and stock behind the open editor, which still holds the old values.
  await run('ALTER TABLE away RENAME TO dish_spec_items', 'UPDATE dishes SET price = 13, stock = 7')
  await press('重新加载规格')
  await enter('菜品描述', '现煮')
  const before = storedFiles('dishes')
  await upload(':not([multiple])', photo)
  await says('图片上传成功')
  // The new picture is stored beside the two old files at once; a replaced one goes after the edit
  // is saved.
  expect(storedFiles('dishes')).toHaveLength(3)
  await press('确定')
  await says('更新成功')
  await eventually(() => !storedFiles('dishes').includes(before[0]), 'the old picture to go')
  // 13 and 7 come from the statement above and must outlive the save, which was to change the
  // description and the picture. The three size items must be neither lost nor doubled.
  expect(
    await query(
      `SELECT price, stock, description, (SELECT COUNT(*) FROM dish_spec_items) AS items
       FROM dishes WHERE name = '奶茶'`,
    ),
  ).toEqual([{ price: 13, stock: 7, description: '现煮', items: 3 }])
})

test('a new dish after an edited one opens without a complaint', async () => {
  await press('新增菜品')
  await enter('售价', '0')
  await says('售价必须大于 0')
  // The price is marked as wrong, but the untouched category must not be: that would be a
  // complaint carried over from the dish edited before.
  expect(await app.page.$('.el-form-item.is-error .el-select')).toBeNull()
  await press('取消')
})

test('a list that could not be read is not taken for an empty menu', async () => {
  // Goes elsewhere first, so that the dishes are read anew when their table is already away.
  await goTo('/dish-tags')
  await says('菜品标签管理')
  await run('ALTER TABLE dishes RENAME TO away')
  await goTo('/dishes')
  await findButton('重试')
  expect(pageErrors.splice(0)).toEqual([expect.stringContaining('no such table')])
  await run('ALTER TABLE away RENAME TO dishes')
  await press('重试')
  await app.page.waitForSelector(inRowOf('奶茶'))
})

test('the downloaded template is imported, and a broken workbook is not', async () => {
  await goTo('/dishes')
  await press('批量导入')
  await press('下载导入模板')
  const template = await eventually(
    () => readdirSync(downloads).find((name) => name.endsWith('.xlsx')),
    'the download',
  )
  await press('下一步')
  // Begins with the signature of a zip archive, which an .xlsx file is, and then breaks off, so
  // the fault lies in the content and not in the name.
  writeFileSync(join(home, 'broken.xlsx'), 'PK\x03\x04 and no more')
  await upload('[accept^=".xlsx"]', join(home, 'broken.xlsx'))
  await says('文件解析失败：')
  expect(pageErrors.splice(0)).toEqual([expect.stringContaining('工作簿已损坏')])
  await upload('[accept^=".xlsx"]', join(downloads, template))
  await says(template)
  await press('下一步')
  await press('确认导入（3条）')
  await says('导入成功 2 条，跳过 1 条')
  await press('知道了')
  await app.page.waitForSelector(inRowOf('宫保鸡丁'))
})

test('a batch keeps its dishes when it is declined, and takes no wrong or cleared price', async () => {
  await goTo('/dishes')
  await findButton('批量导出')
  await click('[aria-label="选择奶茶"]')
  await press('批量沽清')
  // Declining must leave the tick in place, since the price change below works on the same
  // selection and reports one dish.
  await press('取消')
  await press('批量调价')
  await findButton('取消')
  await enter('金额', '12888')
  await press('确定')
  // 12888 is over the limit of 9999. The cursor has to be in the marked field, because the
  // Backspaces below go wherever it stands, one for each of the five digits.
  await app.page.waitForSelector('[data-fault="最多 9999"] input:focus')
  for (let left = '12888'.length; left; left--) await app.page.keyboard.press('Backspace')
  // The cleared field must be asked for again and not be taken as a price of 0.
  await press('确定')
  await says('请输入金额')
  await enter('金额', '15')
  await press('确定')
  await says('成功调整 1 个菜品价格')
})
