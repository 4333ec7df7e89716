/*
 * Runs the inventory and trail queries against a real migrated database, so the SQL is tested
 * together with the arithmetic around it. Each test starts from a fresh database, which lets rows
 * use fixed ids. The cases sit on the edges: window limits, rounding, missing flags and rows that
 * share a second.
 */
import { beforeEach, expect, test } from 'vitest'
import type { Connection } from '@/host/db/connection'
import { migratedDatabase, queryRowsOf } from '@/testing/database'
import { readRecentSales, readStockThreshold, supportDays } from './inventory'
import { loadAdjustmentHistory } from './stockTrail'

let db: Connection
// `void` makes the hook return nothing, since Vitest takes a function returned from here as a
// cleanup.
beforeEach(() => void (db = migratedDatabase()))

// Zero and fractions are valid settings; a negative or empty value falls back to 10.
test.each([
  ['0', 0],
  ['2.5', 2.5],
  ['-1', 10],
  ['', 10],
])('the threshold "%s" is %d', async (value, threshold) => {
  db.prepare("UPDATE settings SET value = ? WHERE key = 'stock_warning_threshold'").run(value)
  expect(await readStockThreshold(queryRowsOf(db))).toBe(threshold)
})

test('sales are those kept and paid for in the last thirty days', async () => {
  // The window opens on 03-01 at 12:00, so 11:00 is out and 12:00 is in. The order of 03-04 lies
  // where two of the three-day slices meet and must count once. The one of 03-31 lies at `now`
  // itself. That leaves 1 + 2 + 4 = 7.
  const orders = [
    ['2026-03-01 11:00:00', 'completed', 100],
    ['2026-03-01 12:00:00', 'completed', 1],
    ['2026-03-04 12:00:00', 'partial_refunded', 2],
    ['2026-03-31 12:00:00', 'completed', 4],
    ['2026-03-20 12:00:00', 'refunded', 100],
    ['2026-03-20 12:00:00', 'confirmed', 100],
  ]
  for (const [id, [time, status, quantity]] of orders.entries()) {
    // The first line has NULL flags and must count; the gift and the returned line would each add
    // 100.
    db.exec(`
      INSERT INTO orders (id, order_no, order_time, status, original_amount, final_amount)
      VALUES (${id}, '${id}', '${time}', '${status}', 1, 1);
      INSERT INTO order_items (order_id, dish_id, dish_name, price, quantity, is_gift, is_returned)
      VALUES (${id}, 7, '鱼', 1, ${quantity}, NULL, NULL), (${id}, 7, '鱼', 1, 100, 1, 0),
        (${id}, 7, '鱼', 1, 100, 0, 1)`)
  }
  const sold = await readRecentSales(queryRowsOf(db), new Date('2026-03-31T12:00:00'))
  expect(sold).toEqual(new Map([['7', 7]]))
})

test.each([
  [23, 23, 30],
  [0.3, 0.1 + 0.2, 30],
  [10, 45, 6],
])('a stock of %d with %d sold lasts %d days', (stock, sold, days) => {
  expect(supportDays(stock, sold)).toBe(days)
})

test('the trail is searched to its beginning, whatever rows share a second', async () => {
  // All rows but the first share one second, so only the id can order them.
  db.exec(`
    INSERT INTO dishes (id, name, price) VALUES (1, '鱼', 1);
    WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 21000)
    INSERT INTO stock_adjustments (id, dish_id, dish_name, adjust_type, before_stock,
      adjust_amount, after_stock, created_at, local_modified)
    SELECT i, 1, IIF(i IN (1, 10999, 11000, 11001), '100%果汁', '100份'), 'sale', 0, 0, 0,
      IIF(i = 1, '2026-02-28 23:59:59', '2026-03-01 00:00:00'), 1 FROM n`)
  const ids = async (span: [string, string] | null, name: string) =>
    (await loadAdjustmentHistory(queryRowsOf(db), span, name)).map(({ id }) => id)
  // The percent sign is matched literally: as a wildcard it would also find the rows named 100份.
  expect(await ids(null, '100%')).toEqual([11001, 11000, 10999, 1])
  expect(await ids(['2026-02-28', '2026-02-28'], '')).toEqual([1])
  expect(await ids(['2026-03-01', '2026-03-01'], '果汁')).toEqual([11001, 11000, 10999])
  // Without a filter the list stops at 200 rows.
  expect(await ids(null, '')).toHaveLength(200)
})
