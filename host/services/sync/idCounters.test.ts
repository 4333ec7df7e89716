/*
 * Checks on migrated databases whether a restored backup keeps its device id, and which order id
 * it hands out next.
 */
import { expect, test } from 'vitest'
import { migratedDatabase } from '@/testing/database'
import { prepareForSync, readIdCounters } from './idCounters'

function store(deviceId: string, storeId: string, sales: number) {
  const db = migratedDatabase()
  const set = db.prepare('INSERT INTO sync_config (key, value) VALUES (?, ?)')
  set.run('deviceId', deviceId)
  set.run('storeId', storeId)
  for (let sale = 1; sale <= sales; sale++)
    db.prepare('INSERT INTO orders (order_no) VALUES (?)').run(`N${sale}`)
  return db
}

// The backup holds one sale and the live store five. Only a live store with the same device id
// counts, and only a connected one raises the counter: to 5, so the next id is 6. Otherwise the
// backup goes on with 2.
test.each([
  ["another till's", 'other', '42', undefined, 2],
  ['its own', 'till', '', 'till', 2],
  ['its own, from before it was connected', 'till', '42', 'till', 6],
])('a backup that was never connected: %s', (_, liveDevice, liveStore, deviceId, nextId) => {
  const restored = store('till', '', 1)
  prepareForSync(restored, readIdCounters(store(liveDevice, liveStore, 5)))
  const kept = restored.prepare("SELECT value FROM sync_config WHERE key = 'deviceId'").get()
  expect(kept?.value).toBe(deviceId)
  const { lastInsertRowid } = restored.prepare("INSERT INTO orders (order_no) VALUES ('X')").run()
  expect(lastInsertRowid).toBe(nextId)
})
