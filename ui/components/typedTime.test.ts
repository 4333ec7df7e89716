/*
 * Checks the three answers of `readTypedTime`: a padded time, null for empty text, undefined for
 * anything else.
 */
import { expect, test } from 'vitest'
import { readTypedTime } from './typedTime'

test.each([
  ['', null],
  ['930', '09:30'],
  ['1130', '11:30'],
  ['9：05', '09:05'],
  ['00:00', '00:00'],
  ['9', undefined],
  ['2400', undefined],
  ['1160', undefined],
  ['11301', undefined],
])('"%s" is the time %j', (typed, time) => {
  expect(readTypedTime(typed)).toBe(time)
})
