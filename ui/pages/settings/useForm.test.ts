import { beforeEach, expect, test, vi } from 'vitest'
import type { Connection } from '@/host/db/connection'
import { told } from '@/testing/messages'
import { openPageBridge } from '@/testing/pageBridge'
import { storeKeys } from '@/ui/lib/settings/keys'
import { useSettingsForm } from './useForm'

vi.mock('element-plus', () => import('@/testing/messages'))

let db: Connection
const stored = (key: string) =>
  db.prepare('SELECT value FROM settings WHERE key = ?').get(key)?.value

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  db = openPageBridge()
})

test('a save after a failed load writes nothing, and loads again', async () => {
  vi.spyOn(window.mensaro.db, 'query').mockResolvedValueOnce({ success: false, error: '忙' })
  const { form, save } = useSettingsForm(storeKeys)
  await vi.waitFor(() => expect(told).toEqual(['加载设置失败：忙']))

  expect(await save('已保存')).toBe(false)
  expect(stored('store_name')).toBe('我的餐厅')
  await vi.waitFor(() => expect(form.store_name).toBe('我的餐厅'))
  expect(await save('已保存')).toBe(true)
})

test('a refused key is told in place of the success, and the others are written', async () => {
  db.exec(`CREATE TRIGGER refuse BEFORE UPDATE ON settings WHEN new.key = 'store_name'
    BEGIN SELECT RAISE(ABORT, '拒绝'); END`)
  const { form, save } = useSettingsForm(storeKeys)
  await vi.waitFor(() => expect(form.store_name).toBe('我的餐厅'))
  form.store_phone = '010'

  await save('已保存')
  expect(told).toEqual(['保存失败：拒绝'])
  expect(stored('store_phone')).toBe('010')
})
