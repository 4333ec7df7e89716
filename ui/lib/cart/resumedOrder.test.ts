import { expect, test } from 'vitest'
import { migratedDatabase, queryRowsOf } from '@/testing/database'
import { noPromotions } from '@/ui/lib/marketing/promotions'
import type { OpenOrder, StoredLine } from '@/ui/lib/orders/openOrder'
import { priceCart } from '@/ui/lib/pricing/priceCart'
import { emptyCart } from './cart'
import { readResumedOrder, toResumedOrder } from './resumedOrder'
import { resumeOrder } from './storedCart'

test('an order comes back with its marks and rates, without what was returned', () => {
  const db = migratedDatabase()
  db.exec(`
    INSERT INTO dishes (id, name, price, is_weight, unit) VALUES (901, '鲈鱼', 48, 1, '斤');
    INSERT INTO orders (id, order_no, status, discount_rate, wipe_zero_amount)
    VALUES (11, 'A1', 'pending', 0.88, 0.5), (12, 'A2', 'pending', NULL, NULL);
    INSERT INTO order_items (order_id, order_no, dish_id, dish_name, price, quantity, discount_rate,
      status, is_returned, serving_status, kitchen_printed)
    VALUES (11, 'A1', 901, '鲈鱼', 48, 1.25, 8.5, 0, 0, 1, 1),
      (11, 'A1', 901, '鲈鱼', 48, 1, 10, 2, 0, 2, 1), (11, 'A1', 901, '鲈鱼', 48, 1, 10, 0, 1, 0, 1),
      (11, 'A1', 0, '加饭', 2, 1, NULL, NULL, 0, 0, 0)`)
  const order = (id: number) => db.prepare('SELECT * FROM orders WHERE id = ?').get<OpenOrder>(id)!
  const lines = db
    .prepare(
      `SELECT i.*, d.is_weight, d.unit FROM order_items i LEFT JOIN dishes d ON d.id = i.dish_id
       ORDER BY i.id`,
    )
    .all<StoredLine>()

  const resumed = toResumedOrder(order(11), lines, null, null)
  expect(resumed).toMatchObject({ discountRate: 8.8, wipeZero: 0.5, guestCount: 1 })
  expect(resumed.storedAmounts).toBeNull()
  expect(resumed.items).toMatchObject([
    { quantity: 1.25, discount_rate: 8.5, serving_status: 1, kitchen_printed: 1, unit: '斤' },
    { name: '加饭', id: 0, discount_rate: 10, serving_status: 0, is_weight: 0, unit: '份' },
  ])
  expect(toResumedOrder(order(12), [], null, null)).toMatchObject({ discountRate: 10, wipeZero: 0 })
})

test('weighed portions cost to the fen what the table was told', async () => {
  const db = migratedDatabase()
  db.exec(`
    INSERT INTO orders (id, order_no, status, original_amount, final_amount)
    VALUES (11, 'A1', 'confirmed', 48.4, 48.4);
    INSERT INTO order_items (order_id, order_no, dish_id, dish_name, price, quantity, subtotal)
    VALUES (11, 'A1', 901, '鲈鱼', 20.17, 1.2, 24.2), (11, 'A1', 901, '鲈鱼', 20.17, 1.2, 24.2)`)
  const cart = emptyCart()
  resumeOrder(cart, (await readResumedOrder(queryRowsOf(db), 11))!)
  const rules = {
    ...noPromotions(),
    pointsDeductionConfig: { enabled: false, ratio: 100 },
    ...{ feeConfigs: [], seatedTables: [] },
  }
  expect(priceCart(cart, rules).finalAmount).toBe(48.4)
})
