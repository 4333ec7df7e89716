/*
 * Runs amounts and phone numbers through the shared form rules.
 */
import { expect, test } from 'vitest'
import { moneyRule, phoneRule, positiveMoneyRule } from './validators'

/**
 * Blank input passes both amount rules, whereas zero fails the positive one. Numbers are checked
 * by their text, so 12.5 is fine, but a leading zero, a bare point or a thousands separator is
 * not.
 */
const amounts: [value: unknown, valid: boolean, positive: boolean][] = [
  ['', true, true],
  [null, true, true],
  [0, true, false],
  ['0.00', true, false],
  ['0.01', true, true],
  [12.5, true, true],
  ['12.34', true, true],
  ['01', false, false],
  ['1.', false, false],
  ['.5', false, false],
  ['12.345', false, false],
  ['-1', false, false],
  ['1,000', false, false],
]

test.each(amounts)('amount %j', (value, valid, positive) => {
  expect(moneyRule.validator(null, value)).toBe(valid)
  expect(positiveMoneyRule.validator(null, value)).toBe(positive)
})

test.each([
  ['13800138000', true],
  ['12800138000', false],
  ['1380013800', false],
  ['+8613800138000', false],
])('phone %s', (phone, valid) => {
  expect(phoneRule.pattern.test(phone)).toBe(valid)
})
