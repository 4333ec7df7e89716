import { afterEach, expect, test, vi } from 'vitest'
import { openPageBridge } from '@/testing/pageBridge'
import { useSettingsStore } from './settings'

afterEach(() => vi.unstubAllGlobals())

test('settings are written as text, and one that is refused leaves the others written', async () => {
  const db = openPageBridge()
  db.exec(`CREATE TRIGGER refuse BEFORE INSERT ON settings WHEN new.key = 'bad'
    BEGIN SELECT RAISE(ABORT, '拒绝'); END`)
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const store = useSettingsStore()
  await store.loadSettings()
  expect(store.settings.store_name).toBe('我的餐厅')

  const reply = await store.updateSettings({ enable_stock: true, bad: 'x', print_copies: 2 })
  expect(reply).toEqual({ success: false, error: '拒绝' })
  expect(store.settings).toMatchObject({ enable_stock: 'true', print_copies: '2' })
  expect(store.settings).not.toHaveProperty('bad')

  await useSettingsStore().loadSettings()
  expect(store.settings).toMatchObject({ enable_stock: 'true', print_copies: '2' })
})
