/*
 * Compares a calendar period with the one before it, in totals and day by day. Daily rows are
 * first placed by their distance from the period's first day, then paired by that place, so day 3
 * meets day 3 whatever the dates. Days missing on either side count as zeros.
 */
import type { QueryRows } from '@/common/sql'
import { percentOf } from './figures'
import { soFar, wholeBefore, type CalendarUnit } from './periods'
import { queryDailyRevenue, summarise, type Revenue } from './revenue'
import { countDays } from './span'

/** In percent; 0 where there is nothing to compare with. */
export const growth = (current: number, previous: number): number =>
  percentOf(current - previous, previous)

/** In percent; anything after nothing is 100, and a rise is positive after a loss too. */
export function change(current: number, previous: number): number {
  if (previous === 0) return current > 0 ? 100 : 0
  // The absolute value keeps the sign of the change: from -40 to 100 is 140 / 40, a rise of 350
  // percent.
  return percentOf(current - previous, Math.abs(previous))
}

type Day = Pick<Revenue, 'orderCount' | 'netAmount'>

const noDay: Day = { orderCount: 0, netAmount: 0 }

/** The days from the first of the period on, those without sales included. */
export function byCalendar(days: (Day & { date: string })[], first: string): Day[] {
  const placed: Day[] = []
  // The count includes both ends, so the first day itself counts as 1 and lands at index 0. No
  // date may lie before the first.
  for (const day of days) placed[countDays([first, day.date]) - 1] = day
  // Array.from also visits the holes left by skipped days, which map would pass over. The list
  // ends at the last day with a row.
  return Array.from(placed, (day) => day ?? noDay)
}

/**
 * The longer period sets the number of rows.
 */
export const pairDailyRevenue = (currentDays: Day[], previousDays: Day[]) =>
  Array.from({ length: Math.max(currentDays.length, previousDays.length) }, (_, index) => {
    const current = currentDays[index] ?? noDay
    const previous = previousDays[index] ?? noDay
    return {
      dayLabel: `第${index + 1}天`,
      currentOrders: current.orderCount,
      previousOrders: previous.orderCount,
      currentRevenue: current.netAmount,
      previousRevenue: previous.netAmount,
      orderChange: growth(current.orderCount, previous.orderCount),
      revenueChange: growth(current.netAmount, previous.netAmount),
    }
  })

export type DayPair = ReturnType<typeof pairDailyRevenue>[number]

export async function loadPeriodComparison(query: QueryRows, unit: CalendarUnit) {
  const now = soFar(unit)
  const before = wholeBefore(unit)
  const current = await queryDailyRevenue(query, now)
  const previous = await queryDailyRevenue(query, before)
  return {
    unit,
    current: summarise(current),
    previous: summarise(previous),
    days: pairDailyRevenue(byCalendar(current, now[0]), byCalendar(previous, before[0])),
  }
}
