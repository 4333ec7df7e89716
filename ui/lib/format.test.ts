/*
 * Pins the text that formatDate and formatDiscount give, including for empty and unreadable input.
 */
import { expect, test, vi } from 'vitest'
import { formatDate, formatDiscount } from './format'

// Dates are built from local parts, with months counted from 0, so the expected text doesn't hang
// on the time zone.
test.each([
  ['2026-03-01 12:30:05', undefined, '2026-03-01 12:30:05'],
  [new Date(2026, 2, 1, 9, 7), 'MM-DD HH:mm', '03-01 09:07'],
  ['2026-03-01', 'YYYY-MM-DD HH:mm', '2026-03-01 00:00'],
  [new Date(2026, 2, 1, 12, 30, 5).getTime(), 'YYYYMMDDHHmmss', '20260301123005'],
  ['', undefined, ''],
  [null, undefined, ''],
])('formats %s as %s', (value, pattern, text) => {
  expect(formatDate(value, pattern)).toBe(text)
})

test('an unreadable date is shown as a dash', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  expect(formatDate('soon')).toBe('-')
  expect(warn).toHaveBeenCalledWith('Invalid date:', 'soon')
})

// A trailing ".0" is dropped.
test.each([
  [0.85, '8.5折'],
  [0.8, '8折'],
  [0.95, '9.5折'],
  [1, '无'],
  [null, '无'],
])('discount %s', (rate, text) => {
  expect(formatDiscount(rate)).toBe(text)
})
