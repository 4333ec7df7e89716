import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { initAutoLaunch } from '@/host/autoLaunch'
import { isOpenAtLogin, setOpenAtLogin } from '@/shell/autostart'
import { openTestStore } from '@/testing/database'
import { autoLaunchHandlers } from './autoLaunchHandler'

const { 'auto-launch:get': get, 'auto-launch:set': set } = autoLaunchHandlers

let store: ReturnType<typeof openTestStore>
let config: string

beforeEach(() => {
  config = mkdtempSync(join(tmpdir(), 'mensaro-config-'))
  vi.stubEnv('XDG_CONFIG_HOME', config)
  store = openTestStore()
})
afterEach(() => {
  store.remove()
  vi.unstubAllEnvs()
  rmSync(config, { recursive: true })
})

const setting = "settings WHERE key = 'auto_launch'"

test('a store of its own folder keeps the choice and leaves the system alone', async () => {
  store.db.exec(`DELETE FROM ${setting}`)
  expect(await get()).toEqual({ success: true, enabled: true })
  expect(await set(false)).toEqual({
    success: true,
    devSkipped: true,
    message: '开发环境仅保存偏好，未写注册表',
  })
  expect(store.db.prepare(`SELECT value, type, description FROM ${setting}`).get()).toEqual({
    value: '0',
    type: 'boolean',
    description: '开机自动启动',
  })
  expect(await get()).toEqual({ success: true, enabled: false })
  expect(await isOpenAtLogin()).toBe(false)
})

test.runIf(process.platform === 'linux')(
  'the stored choice wins over what the system says',
  async () => {
    vi.stubEnv('MENSARO_DATA_DIR', '')
    await initAutoLaunch()
    expect(await isOpenAtLogin()).toBe(true)

    await setOpenAtLogin(false)
    expect(await get()).toEqual({ success: true, enabled: true })
    expect(await isOpenAtLogin()).toBe(true)

    expect(await set(false)).toEqual({ success: true, message: '已禁用开机自动启动' })
    expect(await isOpenAtLogin()).toBe(false)

    // The settings page writes words where the host writes digits.
    store.db.exec(`UPDATE settings SET value = 'true' WHERE key = 'auto_launch'`)
    expect(await get()).toEqual({ success: true, enabled: true })
    expect(await isOpenAtLogin()).toBe(true)
  },
)
