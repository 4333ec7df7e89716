import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from '../testing/application'

let app: RunningApplication
beforeAll(async () => void (app = await startApplication()))
afterAll(() => app?.stop())

test('a page reaches the host and its database', async () => {
  expect(await app.page.evaluate(() => window.mensaro.getVersion())).toBe('1.0.0')
  expect(await app.page.evaluate(() => window.mensaro.db.query('SELECT ? AS a', ['菜']))).toEqual({
    success: true,
    data: [{ a: '菜' }],
  })
})
