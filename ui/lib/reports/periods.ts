import { formatLocalDate, getTodayLocalDate } from '@/common/time'
import { addDays, countDays, noonOf, type Span } from './span'

export type CalendarUnit = 'week' | 'month' | 'quarter' | 'year'
export type ReportPeriod = 'today' | CalendarUnit | 'custom'

const monthsIn = { month: 1, quarter: 3, year: 12 }

/** From the start of the week (a Monday), month, quarter or year up to the day. */
export function soFar(unit: CalendarUnit, day = getTodayLocalDate()): Span {
  const date = noonOf(day)
  if (unit === 'week') return [addDays(day, -((date.getDay() + 6) % 7)), day]
  date.setMonth(date.getMonth() - (date.getMonth() % monthsIn[unit]), 1)
  return [formatLocalDate(date), day]
}

/** The whole week, month, quarter or year before the day's own. */
export const wholeBefore = (unit: CalendarUnit, day = getTodayLocalDate()): Span =>
  soFar(unit, addDays(soFar(unit, day)[0], -1))

/** From so many days ago up to today. */
export function sinceDaysAgo(days: number): Span {
  const today = getTodayLocalDate()
  return [addDays(today, -days), today]
}

export function getReportDateRange(period: ReportPeriod, custom: Span | null): Span {
  if (period === 'custom') return custom ?? sinceDaysAgo(0)
  return period === 'today' ? sinceDaysAgo(0) : soFar(period)
}

/** As many days again, just before. */
export const precedingSpan = (span: Span): Span => [
  addDays(span[0], -countDays(span)),
  addDays(span[0], -1),
]
