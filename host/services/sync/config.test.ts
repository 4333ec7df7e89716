import { afterEach, expect, test, vi } from 'vitest'
import { isOtherTillsCombo } from '@/common/otherTillsCombo'
import * as protect from '@/shell/protect'
import { migratedDatabase } from '@/testing/database'
import { tillAndOffice } from '@/testing/till'
import { until } from '@/testing/timers'
import { SyncConfig } from './config'

afterEach(() => void vi.restoreAllMocks())

const FOREIGN = `protected:v1:${btoa('encrypted on another computer, long ago')}`
const signedIn = {
  serverUrl: 'http://a',
  storeId: '1',
  secretKey: 'secret',
  syncToken: 'token',
  lastSyncTime: '2030-01-01 09:00:00',
  deviceId: 'first-till',
  deviceNo: '3',
}

function storeWith(values: Record<string, string>) {
  const db = migratedDatabase()
  for (const entry of Object.entries(values))
    db.prepare('INSERT INTO sync_config (key, value) VALUES (?, ?)').run(...entry)
  const load = () => {
    const config = new SyncConfig(() => db)
    config.load()
    return config
  }
  const stored = (key: string) =>
    db.prepare('SELECT value FROM sync_config WHERE key = ?').get(key)?.value
  return { db, load, stored }
}

test('plain secrets are protected when they are loaded', () => {
  const { load, stored } = storeWith(signedIn)
  load()
  expect(stored('secretKey')).toMatch(/^protected:/)
  expect(stored('syncToken')).toMatch(/^protected:/)
  expect(load()).toMatchObject({ ...signedIn, deviceNo: 3 })
})

test('a secret that cannot be protected holds in memory and is not stored', () => {
  const { load, stored } = storeWith({})
  const config = load()
  vi.spyOn(protect, 'protectText').mockImplementation(() => {
    throw new Error('no key')
  })
  config.change({ secretKey: 'secret' })
  expect([config.secretKey, stored('secretKey')]).toEqual(['secret', undefined])
})

test('older settings fill what is empty, once', () => {
  const { db, load } = storeWith({ storeId: '7', enabled: 'true', deviceNo: '3a' })
  db.exec(`INSERT OR REPLACE INTO settings (key, value)
    VALUES ('sync_server_url', 'http://old'), ('sync_store_id', '8'), ('sync_secret_key', 'key')`)
  load()
  db.exec("UPDATE settings SET value = 'other'")
  expect(load()).toMatchObject({
    serverUrl: 'http://old',
    storeId: '7',
    secretKey: 'key',
    enabled: true,
    deviceNo: null,
    strategy: 'SERVER_WINS',
  })
})

test.each([
  [{ serverUrl: 'http://b' }, '', ''],
  [{ storeId: '2' }, '', ''],
  [{ secretKey: 'new' }, '', signedIn.lastSyncTime],
  [{ serverUrl: 'http://a/', storeId: '1', secretKey: 'secret' }, 'token', signedIn.lastSyncTime],
  [{ deviceName: '前台' }, 'token', signedIn.lastSyncTime],
])('after %o the token is "%s" and the watermark "%s"', (fields, syncToken, lastSyncTime) => {
  const { load } = storeWith(signedIn)
  load().change(fields)
  expect(load()).toMatchObject({
    ...fields,
    syncToken,
    lastSyncTime,
    deviceId: 'first-till',
    deviceNo: 3,
  })
})

test.each([
  ['a snapshot', { secretKey: FOREIGN, syncToken: FOREIGN }],
  ['a dump, which has no secret', { secretKey: '', syncToken: FOREIGN }],
])(
  "a till made from another one's backup (%s) becomes a new terminal with its secret",
  (_, rows) => {
    const { db, load, stored } = storeWith({ ...signedIn, ...rows })
    db.exec("INSERT INTO combo_packages (name, price, server_id) VALUES ('午餐', 1, 9)")
    const otherTillsCombos = () =>
      db.prepare(`SELECT name FROM combo_packages c WHERE ${isOtherTillsCombo('c')}`).all()
    const config = load()
    config.change({ serverUrl: 'http://b', secretKey: '' })
    expect(config).toMatchObject({ secretKey: '', syncToken: '', deviceId: 'first-till' })
    expect(otherTillsCombos()).toEqual([])
    expect({ secretKey: stored('secretKey'), syncToken: stored('syncToken') }).toEqual(rows)

    config.change({ secretKey: 'secret' })
    const { deviceId } = config
    expect(deviceId).not.toBe('first-till')
    expect(otherTillsCombos()).toEqual([{ name: '午餐' }])
    const restarted = load()
    restarted.change({ secretKey: 'secret' })
    expect(restarted).toMatchObject({
      deviceId,
      deviceNo: null,
      syncToken: '',
      secretKey: 'secret',
    })
  },
)

test.each(['auth', 'pull'])("the old store's late reply to %s is not stored", async (name) => {
  const { office, sync, rows } = await tillAndOffice()
  const changes = { dish: [{ id: 5, data: { name: '别家的菜', price: 1 } }] }
  const data = { syncToken: 'late', deviceNo: 9, serverTime: office.now(), changes }
  const release = office.hold(name, { body: { code: 200, data } })
  const pull = sync.pull()
  await until(() => office.received(name).length)
  sync.saveConfig({ storeId: '43' })
  release()

  expect(await pull).toMatchObject({ success: false })
  expect(sync.config).toMatchObject({ syncToken: '', lastSyncTime: '' })
  expect(rows('SELECT * FROM dishes')).toEqual([])
})
