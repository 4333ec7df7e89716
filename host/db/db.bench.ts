import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterAll, bench, describe, vi } from 'vitest'
import type { GuardedStatement } from '@/common/sql'
import { migratedDatabase, runStatements } from '@/testing/database'
import { openConnection } from './connection'
import { runMigrationsOn } from './migrations'

vi.spyOn(console, 'log').mockImplementation(() => {})

const folder = mkdtempSync(join(tmpdir(), 'mensaro-bench-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

let number = 0

/** What the till writes for an order of four dishes with a member. */
function sale(): GuardedStatement[] {
  const orderNo = `B${++number}`
  const dishes = [1, 2, 3, 4]
  // One order, four lines, four stock updates, one balance and two transaction records make 1 + 4
  // + 4 + 1 + 2 = 12 statements.
  return [
    {
      sql: `INSERT INTO orders (order_no, member_id, original_amount, final_amount, pay_method, status,
          order_time, pay_time) VALUES (?, 1, ?, ?, 'cash', 'completed', ?, ?)`,
      params: [orderNo, 128.5, 120, '2026-01-01 12:00:00', '2026-01-01 12:30:00'],
    },
    ...dishes.map((dish) => ({
      sql: `INSERT INTO order_items (order_id, order_no, dish_id, dish_name, price, quantity, subtotal)
          SELECT id, order_no, ?, ?, ?, ?, ? FROM orders WHERE order_no = ?`,
      params: [dish, '宫保鸡丁', 32.5, 2, 65, orderNo],
    })),
    ...dishes.map((dish) => ({
      sql: 'UPDATE dishes SET stock = stock - ? WHERE id = ? AND stock >= ?',
      params: [2, dish, 2],
      minChanges: 1,
      errorMessage: '库存不足',
    })),
    {
      sql: 'UPDATE members SET balance = ROUND(balance - ?, 2), points = points + ? WHERE id = 1',
      params: [1.5, 120],
      minChanges: 1,
    },
    {
      sql: `INSERT INTO member_transactions (member_id, type, amount, balance) VALUES (1, 'consume', ?, ?)`,
      params: [-1.5, 1000],
    },
    {
      sql: `INSERT INTO payment_transactions (transaction_no, order_no, pay_method, trade_type, amount, status)
          VALUES (?, ?, 'cash', 'pay', ?, 'success')`,
      params: [`PAY${orderNo}`, orderNo, 120],
    },
  ]
}

function storeFile(name: string): string {
  const file = join(folder, name)
  const db = migratedDatabase()
  // Each sale takes 2 of every dish, so a stock of 1e9 satisfies `stock >= ?` for 500 million
  // sales and `minChanges` does not stop the bench.
  db.exec(`INSERT INTO members (id, phone, balance) VALUES (1, '13800000000', 1000000);
    INSERT INTO dishes (id, name, price, stock)
      VALUES (1, 'a', 1, 1e9), (2, 'b', 1, 1e9), (3, 'c', 1, 1e9), (4, 'd', 1, 1e9)`)
  writeFileSync(file, db.serialize())
  db.close()
  return file
}

const db = openConnection(storeFile('ours.db'))
const bare = new Database(storeFile('bare.db'))
// The same settings that `openConnection` makes. With a different `synchronous` the bench would
// compare disk flushes instead of code.
for (const pragma of ['journal_mode = WAL', 'foreign_keys = ON', 'synchronous = FULL']) {
  bare.pragma(pragma)
}

describe('a sale of twelve statements (goal: within 1.3 times the bare binding)', () => {
  // Keyed by text: the four order lines share one statement, as do the four stock updates, so
  // twelve statements need six entries. Preparing stays outside the measured time.
  const prepared = new Map(sale().map(({ sql }) => [sql, bare.prepare(sql)]))
  const sell = bare.transaction((statements: GuardedStatement[]) => {
    // Only runs the statements; `minChanges` and `errorMessage` are not looked at on this side.
    for (const { sql, params = [] } of statements) prepared.get(sql)!.run(...params)
  })
  // `immediate` takes the write lock at the start, as the connection's own `transaction` does.
  bench('the bare binding', () => void sell.immediate(sale()))
  bench('db.transaction', () => runStatements(db, sale()))
})

bench('the whole migration chain on a new store (goal: under a second)', () => {
  // A new name for each round, since a file migrated before would leave nothing to measure.
  const file = join(folder, `new${++number}.db`)
  const store = openConnection(file)
  runMigrationsOn(store)
  store.close()
})
