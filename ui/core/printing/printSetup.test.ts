/*
 * Tests which printer a role gets and how print settings behave when they are odd, emptied or
 * unreadable. The first test walks one set of printers through the fallbacks by changing settings
 * and deleting rows, so its steps depend on their order. The others start from a new database for
 * each case.
 */
import { expect, test, vi } from 'vitest'
import { openPageBridge } from '@/testing/pageBridge'
import { getKitchenPrinter } from './kitchenTickets'
import { getActivePrinter, getPrintCopies, getStoreName } from './printSetup'

test('each role finds its printer, also without one of its own', async () => {
  vi.spyOn(console, 'debug').mockImplementation(() => {})
  const db = openPageBridge()
  db.exec(`
    INSERT INTO printers (id, name, type, status, created_at) VALUES
      (901, '旧收银', 'thermal', 1, '2026-01-01'), (902, '停用', 'kitchen', 0, '2026-01-02'),
      (903, '标签', 'label', 1, '2026-01-03'), (904, '厨房', 'kitchen', 1, '2026-01-04')`)
  const set = (key: string, value: string) =>
    db.prepare('INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)').run(key, value)
  const printerOf = async (role: 'cashier' | 'kitchen' | 'label') =>
    (await getActivePrinter(role))?.name
  // No printer has the type 'cashier', so the thermal one serves receipts; the label printer is
  // found by its type.
  expect([await printerOf('cashier'), await printerOf('label')]).toEqual(['旧收银', '标签'])

  set('default_receipt_printer', '903')
  set('default_kitchen_printer', '902')
  // A printer named in the settings is used whatever its type, but only while it is switched on:
  // 902 is not, so the kitchen falls back to 904.
  expect([await printerOf('cashier'), (await getKitchenPrinter())?.name]).toEqual(['标签', '厨房'])

  set('default_receipt_printer', '')
  db.exec(`DELETE FROM printers WHERE id = 901`)
  // With 901 gone only the label and kitchen printers remain. Receipts skip the label printer and
  // go to the kitchen.
  expect([await printerOf('cashier'), await printerOf('label')]).toEqual(['厨房', '标签'])
  db.exec(`DELETE FROM printers WHERE id <> 904`)
  expect([await printerOf('cashier'), await printerOf('label')]).toEqual(['厨房', '厨房'])
})

// Copies stay within 1 and 5, and text that is no number counts as one copy.
test.each([
  ['7', 5],
  ['0', 1],
  ['abc', 1],
  ['2', 2],
])('%s copies are %i', async (value, copies) => {
  const db = openPageBridge()
  db.prepare(`INSERT INTO settings (key, value) VALUES ('print_copies', ?)`).run(value)
  expect(await getPrintCopies()).toBe(copies)
})

// Only a missing or unreadable name is replaced; an emptied one is kept.
test.each([
  ["UPDATE settings SET value = '' WHERE key = 'store_name'", ''],
  ["DELETE FROM settings WHERE key = 'store_name'", '我的餐厅'],
  ['ALTER TABLE settings RENAME TO away', '我的餐厅'],
])('after %s a slip says "%s"', async (accident, name) => {
  openPageBridge().exec(accident)
  expect(await getStoreName()).toBe(name)
})
