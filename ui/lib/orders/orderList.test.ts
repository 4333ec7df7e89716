/*
 * Checks that a search finds the same orders in the same sequence whether it is read whole or in
 * pages, and whatever the size of its slices. One small store serves all searches, with orders
 * that share a time, lack one, or carry LIKE wildcards in their numbers. A second test checks the
 * columns that are looked up for each row.
 */
import { expect, test } from 'vitest'
import { migratedDatabase, queryRowsOf } from '@/testing/database'
import { salesOf } from '@/testing/sales'
import type { SqlRow } from '@/ui/lib/sql'
import { findOrders, readAllOrders, type OrderRow, type OrderSearch } from './orderList'

/**
 * Above 2^53, so a JavaScript number would round it to 9007199254740996; it stays a string.
 */
const bigId = '9007199254740995'
const numbers = (rows: OrderRow[]) => rows.map((row) => row.order_no).join(' ')

function openStore() {
  const db = migratedDatabase()
  db.exec(`
    INSERT INTO tables (id, number) VALUES (${bigId}, '包_1');
    INSERT INTO members (id, phone, name) VALUES (${bigId}, '13800138000', '王芳');
    INSERT INTO employees (id, username, password, name, role)
    VALUES (${bigId}, 'a', '', '甲', '收银员'), (77, 'b', '', '乙', '收银员')`)
  const { order, line } = salesOf(db)
  order('A', '2026-03-01 09:00:00', 10, { employee_id: bigId, table_id: bigId })
  order('B%', '2026-03-01 12:00:00', 10, { employee_id: 77, member_id: bigId })
  // Without an employee, as is G, so a search for one employee's orders finds both too.
  order('C\\', '2026-03-01 12:00:00', 10, { status: 'refunded' })
  order('D', '2026-03-01 12:00:00', 10, { employee_id: 77 })
  // The seconds matter: a period up to 08:00 includes that whole minute.
  order('E', '2026-03-02 08:00:59', 10, { employee_id: bigId })
  order('F', '2026-02-27 08:00:00', 10, { status: 'refunded', employee_id: 77 })
  order('G', '', 10, { order_time: null })
  return { query: queryRowsOf(db), line }
}

test.each<[OrderSearch, string]>([
  [{}, 'E D C\\ B% A F G'],
  [{ status: 'refunded' }, 'C\\ F'],
  [{ period: ['2026-03-01 09:00', '2026-03-01 12:00'] }, 'D C\\ B% A'],
  [{ period: ['2026-03-01 12:00', '2026-03-02 08:00'] }, 'E D C\\ B%'],
  [{ employeeId: bigId }, 'E C\\ A G'],
  [{ keyword: '%' }, 'B%'],
  [{ keyword: '\\' }, 'C\\'],
  [{ keyword: '_' }, 'A'],
  [{ keyword: '0013' }, 'B%'],
  [{ keyword: '0013', employeeId: bigId }, ''],
])('%j finds "%s", however the orders are sliced and paged', async (search, wanted) => {
  const { query } = openStore()
  expect(numbers(await readAllOrders(query, search, () => {}))).toBe(wanted)
  // At size 0 each cut falls on the newest order left, so every distinct time ends a slice. B%, C\
  // and D share a time and must stay together.
  for (const sliceSize of [0, 1, 2, 100]) {
    const { total, readPage } = await findOrders(query, search, sliceSize)
    const pages = []
    for (let offset = 0; offset < total; offset += 3) pages.push(await readPage(3, offset))
    expect([numbers(pages.flat()), total]).toEqual([wanted, pages.flat().length])
    // A page that spans several slices must still be full; only the last may be short.
    expect(pages.slice(0, -1).every((page) => page.length === 3)).toBe(true)
  }
})

test('a row names its table and member, and counts the lines that were not returned', async () => {
  const { query, line } = openStore()
  // The first two count, the NULL status included; the other two are returned.
  for (const marks of [{}, { status: null }, { status: 2 }, { is_returned: 1 }] as SqlRow[]) {
    line('A', 1, 5, 2, marks)
  }
  // The 1 matches the phone of B%'s member and the number of A's table, and the later order comes
  // first.
  const rows = await readAllOrders(query, { keyword: '1' }, () => {})
  expect(rows).toMatchObject([
    { member_name: '王芳', table_number: null, item_count: 0 },
    { member_name: null, table_number: '包_1', item_count: 2 },
  ])
})
