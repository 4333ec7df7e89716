/*
 * Checks that a body long enough to be cut into parts still gives the bytes of JSON.stringify, and
 * that the event loop gets a turn before the end.
 */
import { expect, test } from 'vitest'
import { jsonBytes } from './jsonBytes'

test('a long body is the same JSON, and other work gets its turn meanwhile', async () => {
  const order = Array.from({ length: 9000 }, (_, id) => ({ id, remark: '少辣"🌶'.repeat(9) }))
  const data = { absent: undefined, 'a"b': null, changes: { order, none: [], holes: [undefined] } }
  let hadTurn = false
  setImmediate(() => (hadTurn = true))

  const bytes = await jsonBytes(data)
  expect(hadTurn).toBe(true)
  expect(bytes.equals(Buffer.from(JSON.stringify(data)))).toBe(true)
})
