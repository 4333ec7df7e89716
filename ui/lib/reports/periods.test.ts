/*
 * Pins down the date arithmetic of the report periods where it is apt to slip: Sundays, leap
 * years, ends of long months and turns of the year. One table checks a period so far and the whole
 * one before it, another the equally long span before a given one.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { getReportDateRange, precedingSpan, soFar, wholeBefore, type CalendarUnit } from './periods'
import type { Span } from './span'

// The last test sets the clock, which would otherwise stay set.
afterEach(() => vi.useRealTimers())

it.each<[CalendarUnit, string, string, Span]>([
  ['week', '2025-03-09', '2025-03-03', ['2025-02-24', '2025-03-02']],
  ['week', '2025-03-10', '2025-03-10', ['2025-03-03', '2025-03-09']],
  ['month', '2024-03-31', '2024-03-01', ['2024-02-01', '2024-02-29']],
  ['month', '2025-01-15', '2025-01-01', ['2024-12-01', '2024-12-31']],
  ['quarter', '2025-05-31', '2025-04-01', ['2025-01-01', '2025-03-31']],
  ['quarter', '2025-03-31', '2025-01-01', ['2024-10-01', '2024-12-31']],
  ['year', '2025-01-01', '2025-01-01', ['2024-01-01', '2024-12-31']],
])('the %s of %s begins on %s, after %j', (unit, day, first, before) => {
  expect(soFar(unit, day)).toEqual([first, day])
  expect(wholeBefore(unit, day)).toEqual(before)
})

it.each<[Span, Span]>([
  [
    ['2025-03-01', '2025-03-01'],
    ['2025-02-28', '2025-02-28'],
  ],
  [
    ['2025-03-03', '2025-03-05'],
    ['2025-02-28', '2025-03-02'],
  ],
])('compares %j with as many days just before', (span, before) => {
  expect(precedingSpan(span)).toEqual(before)
})

it('takes picked days only for the custom period, and today until they are picked', () => {
  // Months count from 0, so this is ten past midnight on 5 March, local time. East of Greenwich a
  // UTC date could still say the 4th.
  vi.setSystemTime(new Date(2025, 2, 5, 0, 10))
  const picked: Span = ['2025-01-01', '2025-01-02']
  expect(getReportDateRange('custom', picked)).toEqual(picked)
  expect(getReportDateRange('custom', null)).toEqual(['2025-03-05', '2025-03-05'])
  expect(getReportDateRange('today', picked)).toEqual(['2025-03-05', '2025-03-05'])
})
