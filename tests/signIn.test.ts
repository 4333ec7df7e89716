/*
 * Signs in with the different roles and checks which pages open, which are refused, and what holds
 * a sign-in back: a locked account or an initial password. The page is reloaded before each test,
 * while the store lives on. So the order counts: the waiter's account is locked only after the
 * test that signs in with it.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import {
  eventually,
  startApplication,
  type RunningApplication,
} from '@/testing/browser/application'
import { onScreen } from '@/testing/browser/screen'
import { addStaff, signInAs, staffPassword, trySignIn } from '@/testing/browser/staff'
import { stepsOn } from '@/testing/browser/steps'
import type { Role } from '@/ui/lib/staff/permissions'

let app: RunningApplication
const { goTo, says } = onScreen(() => app.page)
const { replaceFirstPassword } = stepsOn(() => app.page)
beforeAll(async () => {
  // Fixes the first password of admin, which the last test has to know.
  app = await startApplication({ env: { MENSARO_ADMIN_PASSWORD: 'initial one' } })
  await addStaff(app.page)
})
afterAll(() => app?.stop())

// Every reload begins at the sign-in page.
beforeEach(async () => void (await app.page.reload()))

/**
 * The address changes only some time after an action, so it is awaited, not compared once.
 */
const at = (path: string) => eventually(() => app.page.url().endsWith(`#${path}`), path)

test.each<[Role, number, string, string?]>([
  ['老板', 17, '/settings'],
  ['店长', 17, '/employees'],
  ['收银员', 5, '/members', '/print'],
  ['服务员', 4, '/tables', '/members'],
])('%s sees %i menu entries and opens %s', async (role, count, open, refused) => {
  await signInAs(app.page, role)
  await at('/dashboard')
  expect(await app.page.$$eval('nav button', (buttons) => buttons.length)).toBe(count)

  await goTo(open)
  await at(open)
  // The first two roles have no refused page in the table and end here.
  if (!refused) return
  await goTo(refused)
  await says('您没有访问该页面的权限，请联系管理员')
  // A refusal leaves the page that was open before in place.
  await at(open)
})

test('signed out, every address leads to the sign-in page', async () => {
  for (const path of ['/cashier', '/no-such-page']) {
    await goTo(path)
    await at('/login')
  }
  expect(await app.page.title()).toBe('登录 - Lumeno餐饮管理系统')
})

test('a locked account is told so, even with the right password', async () => {
  // Four failures count down from 4 to 1; the fifth, below the loop, locks the account.
  for (const left of [4, 3, 2, 1]) {
    await trySignIn(app.page, '服务员', 'wrong one')
    await says(`还可尝试 ${left} 次`)
  }
  await trySignIn(app.page, '服务员', 'wrong one')
  await says('连续失败 5 次，账号已锁定 10 分钟')
  await trySignIn(app.page, '服务员', staffPassword)
  await says('账号已锁定，请 10 分钟后再试')
  await at('/login')
})

test('an initial password has to be replaced before anything else', async () => {
  await trySignIn(app.page, 'admin', 'initial one')
  await says('首次登录请修改密码')
  // Neither the browser's way back nor another address may lead past the change of password.
  await app.page.goBack()
  await at('/login')
  await goTo('/settings')
  await at('/login')
  await says('首次登录请修改密码')

  await replaceFirstPassword('initial one')
  await says('请勿继续使用初始密码')
  await replaceFirstPassword('a new one')
  await at('/dashboard')
})
