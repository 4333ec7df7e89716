/*
 * Runs typed text through `faultOf` under two sets of limits and compares the message; an empty
 * message means the field can keep the number as typed.
 */
import { expect, test } from 'vitest'
import { faultOf } from './numberFault'

const count = { min: 1, max: 9999, precision: 0 }
const tenths = { min: 0.1, max: 9.9, precision: 1 }

test.each([
  ['', count, ''],
  ['0099', count, ''],
  ['12000', count, '最多 9999'],
  ['0', count, '最少 1'],
  ['5.5', count, '请输入整数'],
  ['8.50', tenths, ''],
  ['0.85', tenths, '最多一位小数'],
  ['2.555', { min: 0 }, ''],
])('"%s" typed into %j: "%s"', (value, allowed, fault) => {
  expect(faultOf({ value, validity: { badInput: false } as ValidityState }, allowed)).toBe(fault)
})
