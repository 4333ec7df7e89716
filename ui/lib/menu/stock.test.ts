/*
 * Runs each kind of adjustment against a real database and compares the trail row, the dish row
 * and the result that `stockAfter` computes without SQL. All three must agree, as the page and the
 * database each do the sum.
 */
import { expect, test } from 'vitest'
import { migratedDatabase, runStatements } from '@/testing/database'
import { stockAfter, stockChangeStatements } from './stock'

const id = '9007199254740993'
const by = { operator_id: null, operator_name: '周敏', created_at: '2026-03-01 10:00:00' }

// The trail holds what really changed: taking 10 from 3 books -3. A null stock counts as 0, and
// 0.1 + 0.2 is rounded to 0.3.
test.each([
  ['add', 0.1, 0.2, [0.1, 0.2, 0.3]],
  ['add', null, 5, [0, 5, 5]],
  ['reduce', 3, 10, [3, -3, 0]],
  ['reduce', 0, 10, [0, 0, 0]],
  ['reduce', 1.5, 0.35, [1.5, -0.35, 1.15]],
  ['set', 7, 12, [7, 5, 12]],
] as const)('%s on a stock of %s by %s leaves the trail %j', (kind, stock, quantity, trail) => {
  const db = migratedDatabase()
  const insert = db.prepare("INSERT INTO dishes (id, name, price, stock) VALUES (?, '鱼', 1, ?)")
  // A neighbour whose id differs by one must keep its 99; ids rounded to numbers would mix the two
  // up.
  insert.run('9007199254740992', 99)
  insert.run(id, stock)
  runStatements(db, stockChangeStatements(id, { kind, quantity, reason: '' }, by))

  const [before_stock, adjust_amount, after_stock] = trail
  expect(db.prepare('SELECT * FROM stock_adjustments').all()).toMatchObject([
    { dish_id: id, dish_name: '鱼', before_stock, adjust_amount, after_stock, ...by },
  ])
  expect(db.prepare('SELECT stock FROM dishes ORDER BY id').all()).toEqual([
    { stock: 99 },
    { stock: after_stock },
  ])
  expect(stockAfter(stock ?? 0, kind, quantity)).toBe(after_stock)
})
