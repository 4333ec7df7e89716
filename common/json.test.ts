/*
 * Checks that parsing keeps long ids exact, leaves strings alone and gives `undefined` for broken
 * JSON.
 */
import { expect, test } from 'vitest'
import { parseJson } from './json'

test('ids above 2^53 keep every digit, and digits inside texts stay text', () => {
  expect(parseJson('[9007199254740993, 7, 1.5, "code 9007199254740993, \\"x\\""]')).toEqual([
    '9007199254740993',
    7,
    1.5,
    'code 9007199254740993, "x"',
  ])
  expect(parseJson('{"id": -9007199254740993}')).toEqual({ id: '-9007199254740993' })
  expect(parseJson('[1,')).toBeUndefined()
})

// The 16 digits in front make the rewriting pattern run at all; a search begun anew at each of the
// 100,000 quotation marks would take time that grows with their square.
test('a text that never ends is given up at once', { timeout: 2000 }, () => {
  expect(parseJson(`[1234567890123456,"${'\\"'.repeat(100_000)}`)).toBeUndefined()
})
