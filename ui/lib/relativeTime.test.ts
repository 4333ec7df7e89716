/*
 * Checks the wording for each span of time against a fixed clock.
 */
import { expect, test } from 'vitest'
import { relativeTime } from './relativeTime'

/**
 * Months count from 0, so this is 6 March.
 */
const now = new Date(2026, 2, 6, 9, 30)

test.each([
  ['', ''],
  ['2026-03-06 09:29:30', '刚刚'],
  ['2026-03-06 09:28:30', '1分钟前'],
  ['2026-03-05 10:00:00', '23小时前'],
  ['2026-03-05 09:07:00', '3-5 9:07'],
])('%j is shown as %j', (time, text) => {
  expect(relativeTime(time, now)).toBe(text)
})
