/*
 * Fills a database, clears it with the statements from `planClearing` and checks what is left.
 * `clearedStore` does the whole run for each test: fill, plan, execute. The plan is handed back as
 * well, so that the order of its statements can be checked against the foreign keys.
 */
import { expect, test } from 'vitest'
import { migratedDatabase, queryRowsOf, runStatements } from '@/testing/database'
import { planClearing } from './clearData'

async function clearedStore(isKnownToHeadOffice: boolean) {
  const db = migratedDatabase()
  // One table is dropped first, so the plan also has to work on a database that lacks it.
  db.exec(`
    DROP TABLE shifts;
    INSERT INTO dishes (id, name, price) VALUES (901, '牛肉面', 28);
    INSERT INTO tables (id, number, status) VALUES (901, 'A1', 1), (902, 'A2', 3);
    INSERT INTO members (id, phone) VALUES (7, '13800000000');
    INSERT INTO member_gifts (member_id, gift_name, gift_type) VALUES (7, '可乐', 'item');
    INSERT INTO table_reservations (table_id, member_id, phone, reservation_time) VALUES (901, 7, '1', '2026-03-01');
    INSERT INTO orders (id, order_no, member_id, table_id) VALUES (40, 'N1', 7, 901);
    INSERT INTO unfinished_work (kind, key, begun_at) VALUES ('held_dish', 1, '2026-03-01');
    INSERT INTO operation_logs (id, action) VALUES (90, '结账')`)
  const { tableCount, statements } = await planClearing(queryRowsOf(db), isKnownToHeadOffice)
  runStatements(db, statements)
  return { db, tableCount, statements }
}

test('clearing empties the books, frees the tables and keeps the menu', async () => {
  const { db, tableCount } = await clearedStore(false)
  expect(tableCount).toBe(22)
  expect(
    db
      .prepare(
        `SELECT (SELECT COUNT(*) FROM orders) + (SELECT COUNT(*) FROM members) AS books,
                (SELECT COUNT(*) FROM unfinished_work) AS notes,
                (SELECT COUNT(*) FROM dishes WHERE id = 901) AS dishes,
                (SELECT group_concat(status) FROM tables WHERE id > 900) AS statuses`,
      )
      .get(),
  ).toEqual({ books: 0, notes: 0, dishes: 1, statuses: '0,0' })
})

test('no table is emptied before one that refers to it', async () => {
  const { db, statements } = await clearedStore(false)
  // Statements that are not a DELETE of this form give no name and drop out.
  const order = statements.flatMap(({ sql }) => /^DELETE FROM "(\w+)"/.exec(sql)?.[1] ?? [])
  const references = db
    .prepare(
      `SELECT t.name AS child, k."table" AS parent FROM sqlite_master t, pragma_foreign_key_list(t.name) k`,
    )
    .all<{ child: string; parent: string }>()
  // A parent is late when a table that refers to it has not been emptied before it, which includes
  // one that is never emptied.
  const late = references.filter(
    ({ child, parent }) =>
      order.includes(parent) && !order.slice(0, order.indexOf(parent)).includes(child),
  )
  expect(late).toEqual([])
})

// The next ids show where numbering goes on: for a store known to head office, members continue
// after 7 and orders after 40, while the log starts again at 1 despite its row 90.
test.each([
  [false, [1, 1, 1]],
  [true, [8, 41, 1]],
])('known to head office: %s; the next member, order and log row get %j', async (isKnown, ids) => {
  const { db } = await clearedStore(isKnown)
  const inserts = [
    `members (phone) VALUES ('1')`,
    `orders (order_no) VALUES ('N2')`,
    `operation_logs (action) VALUES ('x')`,
  ]
  expect(inserts.map((row) => db.prepare(`INSERT INTO ${row}`).run().lastInsertRowid)).toEqual(ids)
})
