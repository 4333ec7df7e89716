/*
 * Checks against a migrated database which order lines count as sales, and that large dish ids
 * survive as keys.
 */
import { expect, test } from 'vitest'
import { migratedDatabase, queryRowsOf } from '@/testing/database'
import { readSales } from './sales'

test('sales are those of the last thirty days, without returned lines', async () => {
  const db = migratedDatabase()
  // Order A is too old, so its 9 is left out. In B the statuses 0 and NULL count, 2 + 1 = 3, and
  // status 2 does not. The long id exceeds what a number holds exactly.
  db.exec(`
    INSERT INTO dishes (id, name, price) VALUES (1, '米饭', 2), (9007199254740993, '鱼', 50);
    INSERT INTO orders (id, order_no, created_at)
    VALUES (1, 'A', datetime('now', '-31 days')), (2, 'B', datetime('now', '-29 days'));
    INSERT INTO order_items (order_id, dish_id, dish_name, price, quantity, status) VALUES
      (1, 1, '米饭', 2, 9, 0), (2, 1, '米饭', 2, 2, 0), (2, 1, '米饭', 2, 1, NULL),
      (2, 1, '米饭', 2, 5, 2), (2, 9007199254740993, '鱼', 50, 1.5, 0)`)
  expect(Object.fromEntries(await readSales(queryRowsOf(db)))).toEqual({
    '1': 3,
    '9007199254740993': 1.5,
  })
})
