/*
 * Measures reading ten thousand order lines twice, once straight from SQLite in this process and
 * once through db.query in a page, so that the difference shows what the way between them costs.
 */
import { join } from 'node:path'
import { afterAll, bench, describe } from 'vitest'
import { openConnection } from '../host/db/connection'
import { startApplication } from '../testing/application'

const { page, dataDir, stop } = await startApplication()
/**
 * Opened after the application has started, since its start is what creates the database and its
 * tables.
 */
const db = openConnection(join(dataDir, 'database', 'mensaro.db'))
afterAll(async () => {
  db.close()
  await stop()
})

db.exec(`
  INSERT INTO orders (id, order_no) VALUES (1, 'N1');
  WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 10000)
  INSERT INTO order_items (order_id, order_no, dish_id, dish_name, price, quantity, subtotal)
    SELECT 1, 'N1', i % 90, '宫保鸡丁', 32.5, 2, 65 FROM n`)

const lines = `SELECT id, order_no, dish_id, dish_name, price, quantity, subtotal, remark, created_at
  FROM order_items`

describe('ten thousand order lines', () => {
  bench('inside the host', () => void db.prepare(lines).all())
  bench('db.query from a page', async () => {
    // Returns just the number of rows, so that sending them on to the test is not measured as
    // well.
    const count = await page.evaluate(
      async (sql) => (await window.mensaro.db.query(sql)).data?.length,
      lines,
    )
    if (count !== 10_000) throw new Error(`${count} lines instead of 10000`)
  })
})
