/*
 * Drives the running application's print page in a browser and checks what reaches a fake network
 * printer, a fake cloud service and, where one can be set up, a virtual system printer. All tests
 * share one application and one database: before each, the printers table is emptied and the page
 * opened anew, while dishes, templates, settings and history carry over. Tests often change rows
 * behind the page, so they reopen it when it has to read them. The last test swaps the signed-in
 * employee, so tests that need the first one must come before it.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { hasTestPrinter } from '@/scripts/testPrinter'
import { startApplication, type RunningApplication } from '@/testing/browser/application'
import { onScreen } from '@/testing/browser/screen'
import { addStaff, fill, signInAs } from '@/testing/browser/staff'
import { cloudAccounts, startFakeCloud } from '@/testing/fakes/cloudPrinters'
import { startFakePrinter } from '@/testing/fakes/printer'
import { startVirtualPrinter } from '@/testing/fakes/systemPrinter'

let app: RunningApplication
let device: Awaited<ReturnType<typeof startFakePrinter>>
let cloud: Awaited<ReturnType<typeof startFakeCloud>>
let system: Awaited<ReturnType<typeof startVirtualPrinter>> | undefined
/**
 * The page is handed over as a getter because app is assigned only in beforeAll, after this line
 * has run.
 */
const { click, enter, goTo, key, press, query, run, says } = onScreen(() => app.page)

// The printers start first because the application receives their addresses through its
// environment at launch.
beforeAll(async () => {
  ;[device, cloud] = await Promise.all([startFakePrinter(), startFakeCloud()])
  if (hasTestPrinter()) system = await startVirtualPrinter('Front')
  app = await startApplication({
    env: { MENSARO_CLOUD_PRINT_URL: cloud.url, CUPS_SERVER: system?.socket ?? '' },
  })
  await app.page.setViewport({ width: 1366, height: 768 })
  await addStaff(app.page)
  await signInAs(app.page, '老板')
})
// The application stops before the devices it talks to. The optional calls let the cleanup run
// even when beforeAll failed halfway and left some of these unset.
afterAll(async () => {
  await app?.stop()
  system?.close()
  await Promise.all([device?.close(), cloud?.close()])
})

/**
 * Going by way of /about makes the print page mount again and read the database afresh. Waiting
 * for its tab to vanish keeps the old page from satisfying the final check too early.
 */
async function openPage() {
  await goTo('/about')
  await app.page.waitForSelector('#tab-printers', { hidden: true })
  await goTo('/print')
  await says('添加打印机')
}

beforeEach(async () => {
  await run('DELETE FROM printers')
  await openPage()
})

/** The system's printer keeps no text, but no letter holds a black square of 3.5 mm. */
async function printedBlackBlock() {
  const { width, height, isDark } = await system!.picture()
  // Offsets 0 to 34, so a square of 35 by 35 dots. At 10 dots to the millimetre, the scale the
  // width check below also uses, that is 3.5 mm.
  const side = [...Array(35).keys()]
  // Corners are tried at every third dot to save time. A solid block of 37 dots a side always
  // holds a full square at one of them, since the next corner is at most 2 dots away.
  for (let y = 0; y < height; y += 3)
    for (let x = 0; x < width; x += 3)
      if (side.every((down) => side.every((across) => isDark(x + across, y + down)))) return true
  return false
}

/** Sells the first dish, up to the question for a receipt. */
async function sell() {
  // Needs a first dish priced 28, because the wait below is for exactly ¥28.00. It leaves the
  // receipt question open, and the caller answers it with 打印 or 不打印.
  await goTo('/cashier')
  await press('外带')
  await click('.card')
  await app.page.waitForSelector('[data-test="amount-due"]::-p-text(¥28.00)')
  await key('F10')
  // Enter goes to whatever has the focus, so it must wait until the amount field has it.
  await app.page.waitForSelector('input[aria-label="实收金额"]:focus')
  await app.page.keyboard.press('Enter')
}

/**
 * Closed overlays may stay in the document, so visibility is tested rather than presence. With no
 * overlay at all, every() is true and the wait ends at once.
 */
const closed = () =>
  app.page.waitForFunction(() =>
    [...document.querySelectorAll('.el-overlay')].every((each) => !each.checkVisibility()),
  )

async function save() {
  await press('保存')
  await closed()
}

test('a printer on the network is added, tested and deleted, and a switch that fails goes back', async () => {
  await press('添加打印机')
  await enter('打印机名称', '后厨')
  await press('厨房打印机')
  await click('.el-dialog .el-select')
  await press('有线网络')
  // Saving without an address first shows that the form refuses it and stays open for the fields
  // that follow.
  await press('保存')
  await says('请输入IP地址')
  await enter('IP地址', device.config.ip)
  await enter('端口', String(device.config.port))
  await press('测试连接')
  await says('连接成功！延迟')
  await save()
  await press('测试打印')
  await device.printed('打印机测试')

  // The trigger makes each update of a printer fail with a known message, which the page must show
  // while the switch returns to checked.
  await run(
    `CREATE TEMP TRIGGER stuck BEFORE UPDATE ON printers BEGIN SELECT RAISE(ABORT, '写不进'); END`,
  )
  await click('.el-table .el-switch')
  await says('状态更新失败：写不进')
  await app.page.waitForSelector('.el-table .el-switch.is-checked')
  // The trigger has to go before the deletion. The history row is there to show what deleting its
  // printer does to it.
  await run(
    'DROP TRIGGER stuck',
    'INSERT INTO print_history (printer_id, print_type) SELECT id, type FROM printers',
  )

  await press('删除')
  await press('确定')
  await says('还没有打印机')
  // Deleting with RETURNING checks and clears in one step: the row outlives its printer with a
  // null printer_id, and the history is empty for later tests.
  expect(await query('DELETE FROM print_history RETURNING printer_id')).toEqual([
    { printer_id: null },
  ])
})

test('a cloud printer prints, also after an edit, and its secret can be read nowhere', async () => {
  const { feie_user, feie_ukey, feie_sn } = cloudAccounts.feie
  await press('添加打印机')
  await enter('打印机名称', '外卖')
  await press('收银打印机')
  await press('云打印')
  await enter('USER（用户编号）', feie_user)
  await enter('UKEY（用户密钥）', feie_ukey)
  await enter('SN（打印机编号）', feie_sn)
  await save()

  // The key field is filled with one letter and emptied again, so the edit is saved with a blank
  // key. The test print that follows must still go out.
  await press('编辑')
  await enter('UKEY（用户密钥）', 'x')
  expect(
    await app.page.$eval('[type=password]', (field) => (field as HTMLInputElement).value),
  ).toBe('x')
  await app.page.focus('[type=password]')
  await app.page.keyboard.press('Backspace')
  await save()
  await press('测试打印')
  await says('云打印测试已下发')
  expect(cloud.requests[0].fields.content).toContain('打印机名称：外卖')

  // Makes one backup of each kind, so that the search below covers them as well as the live
  // database.
  await app.page.evaluate(async () => {
    await window.mensaro.backup.create()
    await window.mensaro.backup.createSql()
  })
  const contents = ['database', 'backups'].flatMap((folder) =>
    readdirSync(join(app.dataDir, folder)).map((file) =>
      readFileSync(join(app.dataDir, folder, file)),
    ),
  )
  // Proves that the search works: the printer number must turn up in at least three files, the
  // database and both backups. Without this, not finding the key would mean little.
  expect(contents.filter((bytes) => bytes.includes(feie_sn)).length).toBeGreaterThanOrEqual(3)
  expect([...contents, app.output()].some((content) => content.includes(feie_ukey))).toBe(false)
})

test.runIf(hasTestPrinter())(
  'a discovered printer prints the next sale in the changed template',
  async () => {
    await press('自动发现设备')
    await says('设备发现结果')
    await press('测试')
    await press('应用此配置并添加打印机')
    await says('已识别为【收银打印机】')
    await save()
    // Changed directly in the table, so the page is reopened to pick it up before the test print.
    await run(`UPDATE printers SET paper_size = '58mm'`)
    await openPage()
    await press('测试打印')
    await says('HTML测试打印已发送')
    // The counterpart to the last picture check: before the template is changed there is no black
    // block, so a later one must come from the new welcome line.
    expect(await printedBlackBlock()).toBe(false)
    // With 0 digits the difference must stay below 0.5, so a width between 575 and 585 dots passes
    // as 58 mm.
    expect((await system!.picture()).width / 10).toBeCloseTo(58, 0)

    await press('收银小票模板')
    await press('编辑')
    await enter('欢迎语内容', '████')
    await save()

    await run(`INSERT INTO dishes (name, price) VALUES ('牛肉面', 28)`)
    await sell()
    await press('打印')
    await says('打印成功')
    expect(await printedBlackBlock()).toBe(true)

    const [{ order_no }] = await query<{ order_no: string }>('SELECT order_no FROM orders')
    await openPage()
    await press('打印调试')
    await press('打印历史')
    await says(order_no)
    await says('成功 1 | 失败 0')
  },
)

test.runIf(hasTestPrinter())('a label keeps its last line below a long name', async () => {
  // The name is 28 characters long at size 16 on a label of 50 by 30, and the price below it
  // starts with solid blocks. Finding a black square therefore shows that the price line was
  // printed.
  const content = { showDishName: true, dishNameSize: 16, showPrice: true, priceSize: 28 }
  const layout = { labelWidth: 50, labelHeight: 30, content: { ...content, pricePrefix: '███' } }
  // The device name must match the one the virtual printer was started with. Dishes are deleted
  // first so that the first card in sell() is the long-named one.
  await run(
    `UPDATE print_templates SET template_data = '${JSON.stringify(layout)}' WHERE type = 'label' AND is_default = 1`,
    `INSERT INTO printers (name, type, status, device_name) VALUES ('杯贴', 'label', 1, 'Front')`,
    `REPLACE INTO settings (key, value) VALUES ('auto_print_label', 'true')`,
    'DELETE FROM dishes',
    `INSERT INTO dishes (name, price) VALUES ('${'珍珠奶茶'.repeat(7)}', 28)`,
  )
  await sell()
  // Refusing the receipt leaves the label as the only print of this sale. It is sent on its own,
  // so its history row is polled for before the picture is read.
  await press('不打印')
  await expect
    .poll(() => query(`SELECT status FROM print_history WHERE print_type = 'label'`))
    .toEqual([{ status: 'success' }])
  expect(await printedBlackBlock()).toBe(true)
})

test('a template is saved as it was opened, and its markup stays text in its preview', async () => {
  // If this were ever parsed as markup it would hide the page, add a style sheet or set
  // window.ran, and pageLook watches for all three.
  const attack = `</style><style>body{display:none}</style><img src=x onerror="window.ran=1">`
  const layout = {
    content: { showPrice: true, pricePrefix: attack, priceSize: 99 },
    lineSpacing: 1.5,
    padding: '1}*{display:none',
    fontFamily: `a}*{display:none}${attack}`,
    old: 1,
  }
  // The text goes into SQL between single quotes, so the layout must not contain one.
  const text = JSON.stringify(layout)
  await run(
    `UPDATE print_templates SET template_data = '${text}' WHERE type = 'label' AND is_default = 1`,
  )
  const stored = async () =>
    (
      await query<{ text: string }>(
        `SELECT template_data AS text FROM print_templates WHERE type = 'label' AND is_default = 1`,
      )
    )[0].text
  // Sums up the page as the place of the menu, the number of style sheets and whether the script
  // ran. Two equal strings mean that nothing leaked out of the preview.
  const pageLook = () =>
    app.page.$eval('nav', (menu) =>
      JSON.stringify([menu.getBoundingClientRect(), document.styleSheets.length, 'ran' in window]),
    )
  await openPage()
  await press('标签模板')
  const before = await pageLook()

  await press('预览')
  // The >>> combinator looks through shadow roots, where the preview lives.
  const paper = await app.page.waitForSelector('.paper >>> .print-preview', { visible: true })
  expect(await paper!.evaluate((box) => box.textContent)).toContain(`${attack}19.00`)
  expect(await pageLook()).toBe(before)
  await press('关闭')

  await press('编辑')
  await says(`${attack}38.00`)
  await save()
  // Compared as text, not as parsed JSON: key order, the unknown key old and the odd values must
  // all survive an unchanged save.
  expect(await stored()).toBe(text)

  await press('编辑')
  await enter('标签宽度', '500')
  await app.page.waitForSelector('[data-fault="最多 100"]')
  await enter('标签宽度', '100')
  await save()
  expect(JSON.parse(await stored())).toMatchObject({ ...layout, labelWidth: 100 })

  await press('编辑')
  await press('JSON')
  // An empty array is valid JSON but no template, so it has to be refused by shape rather than by
  // a parse error.
  await enter('模板配置', '[]')
  await press('保存')
  await says('模板配置格式错误')
  await press('取消')
  expect(await pageLook()).toBe(before)
})

test('settings that could not be read are not saved over, and a failed save says so', async () => {
  // Renaming the table makes the page's read fail while the stored 3 stays intact under the other
  // name.
  await run(
    `REPLACE INTO settings (key, value) VALUES ('print_copies', '3')`,
    'ALTER TABLE settings RENAME TO away',
  )
  await openPage()
  await press('打印设置')
  await says('重新加载')
  await run('ALTER TABLE away RENAME TO settings')
  await press('重新加载')
  await app.page.waitForSelector('.el-form textarea:enabled')
  await enter('小票页脚', '明天见')
  await press('保存设置')
  await says('打印设置保存成功')
  // Sorted by key, print_copies comes first. Its 3 shows that the save after the reload used the
  // stored value and not a default.
  expect(
    await query(
      `SELECT value FROM settings WHERE key IN ('print_copies', 'receipt_footer') ORDER BY key`,
    ),
  ).toEqual([{ value: '3' }, { value: '明天见' }])

  await run(
    `CREATE TEMP TRIGGER stuck BEFORE INSERT ON settings BEGIN SELECT RAISE(ABORT, '写不进'); END`,
  )
  await press('保存设置')
  await says('保存失败：写不进')
  await run('DROP TRIGGER stuck')
})

test('the bench finds a printer on the network and prints its sample', async () => {
  await press('打印调试')
  await enter('端口', String(device.config.port))
  await enter('超时(ms)', '2000')
  await press('扫描网络打印机')
  await says('发现 1 个网络打印机')
  await press('测试网络打印')
  await device.printed('酸辣土豆丝')

  await press('命令编辑器')
  // The hex bytes are the ASCII codes of RAW!, and the job must equal exactly that, with no
  // command added before or after.
  await app.page.type('#pane-editor textarea', '52 41 57 21')
  await click('#pane-editor .el-select')
  await press('网络打印机')
  await fill(app.page, '例如：192', device.config.ip)
  await app.page.locator('#pane-editor [aria-label="端口"]').fill(String(device.config.port))
  await press('发送到打印机')
  await device.printed('RAW!')
  expect(device.jobs.at(-1)!.toString()).toBe('RAW!')
})

test('who may see the menu but not manage printing is sent away before anything is scanned', async () => {
  await run(`UPDATE employees SET permissions = '["menu_print"]' WHERE username = '服务员'`)
  await app.page.evaluate(() => localStorage.clear())
  await signInAs(app.page, '服务员')
  // Splitting gives one piece more than there are matches, which does not matter because only two
  // counts are compared. The output holds the scans of earlier tests too, so zero could not be
  // expected.
  const scans = () => app.output().split('开始扫描所有打印设备').length
  const before = scans()
  await goTo('/print')
  await says('您没有"打印管理"权限')
  await app.page.waitForFunction(() => location.hash === '#/dashboard')
  expect(scans()).toBe(before)
})
