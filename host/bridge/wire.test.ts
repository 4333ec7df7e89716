/*
 * Sends one message with values that JSON alone would lose or change through `encode` and
 * `decode`.
 */
import { expect, test } from 'vitest'
import { decode, encode } from './wire'

test('values cross the bridge as they are', () => {
  const message = [
    7,
    'db:run',
    undefined,
    null,
    { when: new Date(1e12), picture: new Uint8Array([0, 1, 255]), left: undefined },
    [NaN, -Infinity, 2.5, '\u0001d5', ''],
    new Uint8Array([9]),
  ]
  const arrived = decode(encode(message))
  expect(arrived).toEqual(message)
  // `toEqual` ignores undefined properties, so the dropped key needs its own check.
  expect('left' in (arrived[4] as object)).toBe(false)
  expect(() => encode([{ print: () => {} }])).toThrow('function')
})
