import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { CustomerType } from '@/common/customerNo'
import { openTestStore } from '@/testing/database'
import { databaseHandlers as channels } from './database'

for (const method of ['log', 'error'] as const) {
  vi.spyOn(console, method).mockImplementation(() => {})
}

let store: ReturnType<typeof openTestStore>
beforeAll(() => void (store = openTestStore()))
afterAll(() => {
  vi.useRealTimers()
  store.remove()
})

test('pickup numbers count by kind of customer and start again each local day', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 2, 1, 23, 59) })
  const draw = async (...types: (string | undefined)[]) => {
    const replies = types.map((type) => channels['db:generateCustomerNo'](type as CustomerType))
    return (await Promise.all(replies)).map(({ data }) => data?.customerNo)
  }
  expect(await draw(undefined, 'takeaway', 'member', 'walk_in')).toEqual([
    'A0001',
    'A0002',
    'M0001',
    'A0003',
  ])
  store.db.exec("UPDATE settings SET value = '9999' WHERE key = 'customer_no_sequence_walk_in'")
  expect(await draw('walk_in')).toEqual(['A10000'])
  vi.setSystemTime(new Date(2026, 2, 2, 0, 1))
  store.db.exec("UPDATE settings SET value = '' WHERE key = 'customer_no_prefix_member'")
  expect(await draw('member', 'reservation')).toEqual(['M0001', 'D0001'])
})

test('failures are answered, not thrown', async () => {
  expect(await channels['db:query']({ sql: 'SELECT * FROM unknown_table' })).toEqual({
    success: false,
    error: 'no such table: unknown_table',
  })
  expect(await channels['db:get']({ sql: 'SELECT 1 FROM dishes' })).toEqual({ success: true })
  const guarded = { sql: 'DELETE FROM dishes', minChanges: 1, errorMessage: '菜品已变化' }
  expect(await channels['db:transaction']([guarded])).toEqual({
    success: false,
    error: '菜品已变化',
  })
})

test('copies of the database go into the backup folder and nowhere else', async () => {
  const inside = join(store.dataDir, 'backups', 'copy.db')
  expect(await channels['db:backup'](inside)).toEqual({ success: true })
  expect(existsSync(inside)).toBe(true)
  for (const outside of [
    join(store.dataDir, 'backups2', 'copy.db'),
    `${store.dataDir}/backups/../copy.db`,
  ]) {
    expect(await channels['db:backup'](outside)).toMatchObject({ error: '无效的备份文件路径' })
    expect(existsSync(outside)).toBe(false)
  }
})

test('the database tells its size and what it holds', async () => {
  const { data } = await channels['db:getInfo']()
  expect(data).toMatchObject({ totalRecords: 7, path: store.db.name })
  expect(data!.size).toBeGreaterThan(100_000)
})
