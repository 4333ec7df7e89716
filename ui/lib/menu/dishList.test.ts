/*
 * Checks the filters, the stock figures and the price changes of the dish list. The first two
 * share one set of dishes whose stocks lie around the threshold of 10, with one stock left empty
 * and two dishes without stock keeping.
 */
import { expect, test } from 'vitest'
import type { DishRow } from './dishes'
import { changedPrice, filterDishes, noFilter, stockFigures } from './dishList'

const dishes = [
  { name: '十份', price: 10, stock: 10 },
  { name: '九份', price: 20, stock: 9.5 },
  { name: '充足', price: 30, stock: 11 },
  { name: '未填', price: 40, stock: null },
  { name: '不限', price: 50, stock: 3, stock_enabled: 0 },
  { name: '沽清', price: 60, stock: 0, stock_enabled: 0, status: 0 },
].map((dish) => ({ status: 1, stock_enabled: 1, ...dish }) as DishRow)

// 不限 has a stock of 3 but isn't managed, so no stock filter lists it. An upper price of 0 sets no
// bound.
test.each([
  [{ stock: 'low-stock' }, '十份 九份'],
  [{ stock: 'in-stock' }, '充足'],
  [{ stock: 'out-of-stock' }, '未填 沽清'],
  [{ minPrice: 0, maxPrice: 20 }, '十份 九份'],
  [{ minPrice: 50, maxPrice: 0, status: 1 }, '不限'],
] as const)('the filter %j leaves %s', (filter, names) => {
  const left = filterDishes(dishes, '', { ...noFilter(), ...filter })
  expect(left.map(({ name }) => name).join(' ')).toBe(names)
})

// The average is (10 + 9.5 + 11 + 0) / 4 = 7.625, shown as 7.6.
test('the cards count a stock of 10 as not low, and only managed stock', () => {
  expect(stockFigures(dishes)).toEqual({ total: 6, onSale: 5, low: 1, out: 2, average: 7.6 })
})

// Half a fen is rounded up: 115 fen less 50 % is 57.5, so 0.58.
test.each([
  [0.1, 'increase', 0.2, 0.3],
  [5, 'decrease', 6, 0],
  [1.15, 'percent_down', 50, 0.58],
  [9.95, 'percent_up', 10, 10.95],
  [8, 'percent_down', 100, 0],
] as const)('¥%d with %s %d becomes ¥%d', (price, change, value, result) => {
  expect(changedPrice(price, change, value)).toBe(result)
})
