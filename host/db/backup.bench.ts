/*
 * Measures a small sale by itself and while the same store is being backed up. Both benches write
 * to one store, filled beforehand, and `copying` holds the backup in progress so that at most one
 * runs at a time.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { afterAll, bench, describe, vi } from 'vitest'
import { openTestStore } from '@/testing/database'
import { backup, transaction } from '.'

vi.spyOn(console, 'log').mockImplementation(() => {})

const store = openTestStore()
// `i / 4` divides whole numbers: items 0 to 3 belong to order 1, item 999999 to order 250000.
store.db.exec(`
  INSERT INTO dishes (id, name, price) VALUES (1, '宫保鸡丁', 32.5);
  WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 250000)
  INSERT INTO orders (id, order_no, status, final_amount, local_modified)
    SELECT i, 'N' || i, 'completed', 130, -1 FROM n;
  WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 999999)
  INSERT INTO order_items
      (order_id, order_no, dish_id, dish_name, price, quantity, subtotal, local_modified)
    SELECT i / 4 + 1, 'N' || (i / 4 + 1), 1, '宫保鸡丁', 32.5, 1, 32.5, -1 FROM n`)

let copying: Promise<void> | undefined
afterAll(async () => {
  // A running copy still needs the store's folder, so removal waits for it.
  await copying
  store.remove()
})

async function copyAgain(): Promise<void> {
  await rm(await backup(join(store.dataDir, 'copy.db')))
  copying = undefined
}

let number = 0

async function sell(): Promise<void> {
  // Gives the event loop a turn before each sale, in which the background copy can go on.
  await setImmediate()
  transaction([
    {
      sql: "INSERT INTO orders (order_no, status, final_amount) VALUES (?, 'completed', 20)",
      params: [`S${++number}`],
    },
  ])
}

describe('a sale in a store with a million order lines', () => {
  bench('by itself', sell, { time: 5000 })
  bench(
    'while the store is backed up (goal: at most 50 ms)',
    async () => {
      // Not awaited, so the sale competes with the copy.
      copying ??= copyAgain()
      await sell()
    },
    { time: 5000 },
  )
})
