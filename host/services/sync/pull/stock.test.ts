import { expect, test } from 'vitest'
import { tillAndOffice } from '@/testing/till'

async function tillWithDishes() {
  const till = await tillAndOffice()
  till.db.exec(`INSERT INTO dishes (id, name, price, stock, server_id)
    VALUES (1, '甲', 1, 5, 11), (2, '乙', 1, 5, 12), (3, '自建', 1, 5, NULL)`)
  return till
}

test("adjustments arrive for known dishes, this till's own only once, and move no stock", async () => {
  const { db, pullRows, rows, isUpToDate } = await tillWithDishes()
  db.exec(`INSERT INTO stock_adjustments (id, dish_id, dish_name, adjust_type, before_stock, adjust_amount, after_stock)
    VALUES (1, 1, '甲', 'sale', 6, -1, 5)`)
  await pullRows({
    stock_adjustment: [
      { id: 70, dishId: 11, deviceNo: 1, localAdjustmentId: 1 },
      { id: 71, dishId: 12, deviceNo: 2, localAdjustmentId: 1, afterStock: 0.125 },
      { id: 72, dishId: null, dishName: '别台自建' },
    ],
  })
  expect(
    rows('SELECT server_id, dish_id, adjust_type, after_stock FROM stock_adjustments ORDER BY id'),
  ).toEqual([
    { server_id: 70, dish_id: 1, adjust_type: 'sale', after_stock: 5 },
    { server_id: 71, dish_id: 2, adjust_type: 'set', after_stock: 0.125 },
  ])
  expect(rows('SELECT DISTINCT stock FROM dishes')).toEqual([{ stock: 5 }])
  expect(isUpToDate()).toBe(true)
})

const counted = (dishId: number | null) => ({ dishId, actualStock: 9 })

test.each([
  ['a whole list', '', [counted(11)], 'completed', { 1: 9 }],
  ['an empty list', '', [], 'completed', {}],
  ['no list', '', undefined, 'completed', { 1: 1, 2: 2, 3: 3 }],
  [
    'a line without a known dish',
    '',
    [counted(11), counted(null)],
    'completed',
    { 1: 9, 2: 2, 3: 3 },
  ],
  ['counting going on here', 'WHERE dish_id = 2', [counted(11)], 'pending', { 1: 1, 2: 4, 3: 3 }],
])('a count comes back with %s', async (_, edit, items, status, lines) => {
  const { db, pullRows, rows, row } = await tillWithDishes()
  db.exec(`
    INSERT INTO stock_checks (id, check_no, server_id, local_modified) VALUES (1, 'PD1', 70, -1);
    INSERT INTO stock_check_items (check_id, dish_id, dish_name, system_stock, actual_stock, local_modified)
      SELECT 1, id, name, 5, id, -1 FROM dishes`)
  if (edit) db.exec(`UPDATE stock_check_items SET actual_stock = 4 ${edit}`)
  await pullRows({ stock_check: [{ id: 70, status: 'completed', items }] })
  expect(row('SELECT status FROM stock_checks')).toEqual({ status })
  const actual = rows('SELECT dish_id, actual_stock FROM stock_check_items').map(Object.values)
  expect(actual).toHaveLength(Object.keys(lines).length)
  expect(Object.fromEntries(actual)).toEqual(lines)
})

test('a new count is written with its lines, unless its number is here already', async () => {
  const { db, pullRows, rows, marks, isUpToDate } = await tillWithDishes()
  db.exec("INSERT INTO stock_checks (check_no) VALUES ('PD1')")
  await pullRows({
    stock_check: [
      { id: 70, checkNo: 'PD1', items: [counted(11)] },
      { id: 71, items: [counted(12), counted(99)] },
    ],
  })
  expect(rows('SELECT check_no, server_id FROM stock_checks ORDER BY id')).toEqual([
    { check_no: 'PD1', server_id: 70 },
    { check_no: 'CLOUD-71', server_id: 71 },
  ])
  expect(rows('SELECT check_id, dish_id FROM stock_check_items')).toEqual([
    { check_id: 2, dish_id: 2 },
  ])
  expect([marks('stock_check_items'), isUpToDate()]).toEqual([[0], true])
})
