/*
 * Manages staff accounts as a manager and as the owner, and checks the result by signing in or by
 * reading the store. The three tests share one application whose accounts are added once, so what
 * one test changes stays for the next; each begins by signing in and opening the staff page.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from '@/testing/browser/application'
import { onScreen } from '@/testing/browser/screen'
import { addStaff, fill, signInAs, trySignIn } from '@/testing/browser/staff'

let app: RunningApplication
beforeAll(async () => {
  app = await startApplication()
  await addStaff(app.page)
})
afterAll(() => app?.stop())

const { click, enter, press, query, run, says, goTo } = onScreen(() => app.page)
/**
 * Finds a row by the label of its switch, which contains the person's name. Once a name changes,
 * the old one no longer finds the row.
 */
const rowOf = (name: string) => `.el-table__row:has([aria-label="启用${name}"])`

async function openEmployees() {
  await app.page.waitForSelector('nav')
  await goTo('/employees')
  await app.page.waitForSelector(rowOf('服务员'))
}

test('a manager adds an account, which signs in with exactly the rights it was given', async () => {
  const { page } = app
  await signInAs(page, '店长')
  await openEmployees()
  // A manager must not get the red button in the owner's row.
  expect(await page.$(`${rowOf('老板')} .el-button--danger`)).toBeNull()

  await press('新增员工')
  await fill(page, '请输入员工姓名', '周敏')
  await fill(page, '请输入登录用户名', 'zhou')
  // Five characters, one fewer than the minimum of six, so the form refuses to save.
  await fill(page, '请输入登录密码', 'short')
  await press('保存')
  await says('密码至少6个字符')
  await fill(page, '请输入登录密码', 'long enough')
  await press('保存')
  await says('员工添加成功')

  await page.waitForSelector(rowOf('周敏'))
  await press('权限', `${rowOf('周敏')} td:last-child`)
  // A press flips a right. The till was granted by default and goes, while bookings are added, as
  // the navigation below shows.
  await press('收银台', '.el-dialog')
  await press('预订管理', '.el-dialog')
  await press('保存权限')
  await says('权限配置已保存')

  await page.reload()
  await trySignIn(page, 'zhou', 'long enough')
  await page.waitForSelector('nav')
  expect(await page.$$eval('nav button', (all) => all.map((each) => each.innerText))).toEqual([
    '首页',
    '桌台管理',
    '订单管理',
    '预订管理',
  ])
})

test('an edit shows what another till has changed meanwhile, and does not undo it', async () => {
  await signInAs(app.page, '老板')
  await openEmployees()
  await press('编辑', `${rowOf('收银员')} td:last-child`)
  // Plays another till that renames the account while the form is open with the old name.
  await run(`UPDATE employees SET name = '李明', updated_at = '2030-01-01 09:00:00', local_modified = -1
             WHERE username = '收银员'`)
  await enter('密码', 'another one')
  await press('保存')
  await says('姓名已在其他地方修改')
  // The first save stopped at the notice, so a second one is needed. Just the password was edited,
  // and the new name has to survive.
  await press('保存')
  await says('员工信息更新成功')
  expect(await query("SELECT name FROM employees WHERE username = '收银员'")).toEqual([
    { name: '李明' },
  ])
})

test('an account is switched off only once that is confirmed, and then kept out', async () => {
  const { page } = app
  await signInAs(page, '老板')
  await openEmployees()
  const toggle = `${rowOf('服务员')} .el-switch`
  const isOn = () => page.$eval(toggle, (each) => each.classList.contains('is-checked'))

  await click(toggle)
  await press('取消')
  // The box must be gone before the switch is read, so that its state after the cancelled question
  // is the one checked.
  await page.waitForSelector('.el-message-box', { hidden: true })
  expect(await isOn()).toBe(true)

  await click(toggle)
  await press('确定禁用')
  await says('状态更新成功')
  expect(await isOn()).toBe(false)

  await page.reload()
  await trySignIn(page, '服务员', 'for tests')
  // The password is correct, so it is the switched-off account that keeps the waiter out.
  await says('账号已停用，请联系管理员')
})
