/*
 * Checks how typed quantities and amounts of money are read, including full-width digits, products
 * and text that must be refused.
 */
import { expect, test } from 'vitest'
import { parseAmountInput, parseQuantityInput } from './quantity'

// Columns: the text, the result for portions, the result by weight. `100*100` fails because 10000
// exceeds the limit of 9999; `3.7` portions are cut to 3, not rounded.
test.each<[string, number | null, number | null]>([
  ['10*2', 20, 20],
  [' 10 X 2 ', 20, 20],
  ['10×2', 20, 20],
  ['100*100', null, null],
  ['0*5', null, null],
  ['3.7', 3, 3.7],
  ['1.255', 1, 1.255],
  ['1.2555', 1, null],
  ['0.5', null, 0.5],
  ['.635', null, 0.635],
  ['0..5', null, null],
  ['0', null, null],
  ['-2', null, null],
  ['12abc', 12, null],
  ['', null, null],
  ['134567890123456789', null, null],
  ['２。５', 2, 2.5],
])('"%s" is %s portions, or %s by weight', (text, portions, weight) => {
  expect(parseQuantityInput(text, false)).toBe(portions)
  expect(parseQuantityInput(text, true)).toBe(weight)
})

test.each([
  ['100', 100],
  [' 88.5 ', 88.5],
  ['１２。５', 12.5],
  ['12.', 12],
  ['.5', 0.5],
  ['', NaN],
  ['.', NaN],
  ['-5', NaN],
  ['1e5', NaN],
  ['12,5', NaN],
])('"%s" is %s yuan', (text, amount) => {
  // `toBe` compares with `Object.is`, so an expected NaN matches NaN.
  expect(parseAmountInput(text)).toBe(amount)
})
