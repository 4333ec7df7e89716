import type { Page } from 'puppeteer-core'
import { hashPassword } from '@/ui/lib/staff/password'
import { ROLE_PERMISSIONS, type Role } from '@/ui/lib/staff/permissions'

export const staffPassword = 'for tests'

/** Adds one account for each role, with the role's usual rights and its name as the user name. */
export async function addStaff(page: Page): Promise<void> {
  const roles = Object.entries(ROLE_PERMISSIONS)
  const password = await hashPassword(staffPassword)
  const rows = roles.map(([role, codes]) => [
    role,
    password,
    role,
    role,
    JSON.stringify([codes].flat()),
  ])
  await page.evaluate(async (accounts) => {
    for (const account of accounts) {
      await window.mensaro.db.run(
        `INSERT INTO employees (username, password, name, role, permissions)
         VALUES (?, ?, ?, ?, ?)`,
        account,
      )
    }
  }, rows)
}

/** Types over what the field with this placeholder holds. */
export async function fill(page: Page, placeholder: string, text: string): Promise<void> {
  const field = await page.waitForSelector(`input[placeholder^="${placeholder}"]`, {
    visible: true,
  })
  await field!.click({ count: 3 })
  await field!.type(text)
}

/** Sends the sign-in form; the page has to show it. */
export async function trySignIn(page: Page, username: string, password: string): Promise<void> {
  await fill(page, '请输入用户名', username)
  await fill(page, '请输入密码', password)
  await page.keyboard.press('Enter')
}

/** Signs in one of the accounts of `addStaff`, up to the first page behind the sign-in. */
export async function signInAs(page: Page, role: Role): Promise<void> {
  await page.reload()
  await trySignIn(page, role, staffPassword)
  await page.waitForSelector('nav')
}

/** Signs in at the cashier, without the cart that an earlier test has left. */
export async function openEmptyTill(page: Page, role: Role): Promise<void> {
  // Behind the reload no cashier is there that could save its cart again.
  await page.reload()
  await page.evaluate(() => localStorage.removeItem('cashier_cache'))
  await trySignIn(page, role, staffPassword)
  await page.waitForSelector('nav')
  await page.evaluate(() => void (location.hash = '/cashier'))
  await page.waitForSelector('.card')
}
