/*
 * Lays out a month as a grid of days, each with the activities that run on it, and words an
 * activity's offer briefly for display. Member days are matched by their own day rule, the other
 * kinds by their period.
 */
import { formatLocalDate } from '@/common/time'
import { inTenths } from '@/ui/lib/format'
import { fallsOn } from './promotions'
import { periodOf, type Activity } from './rules'

export interface DayCell {
  date: Date
  isOtherMonth: boolean
  isToday: boolean
  activities: Activity[]
}

function runsOn(activity: Activity, date: Date): boolean {
  if (activity.type === 'memberday') return fallsOn(activity, date)
  const period = periodOf(activity)
  const day = formatLocalDate(date)
  // No period means every day. Days compare as text, with both ends included.
  return !period || (period[0] <= day && day <= period[1])
}

/** Six weeks, from the Sunday on or before the month's first day. */
export function monthGrid(shown: Date, activities: Activity[], today = new Date()): DayCell[] {
  const [year, month] = [shown.getFullYear(), shown.getMonth()]
  const leading = new Date(year, month, 1).getDay()
  return Array.from({ length: 42 }, (_, index) => {
    // Date carries days below 1 into the month before: April 2026 starts on a Wednesday, so
    // leading is 3 and the first cell is day -2, which is 29 March.
    const date = new Date(year, month, 1 - leading + index)
    return {
      date,
      isOtherMonth: date.getMonth() !== month,
      isToday: formatLocalDate(date) === formatLocalDate(today),
      activities: activities.filter((activity) => runsOn(activity, date)),
    }
  })
}

export function describeActivity(activity: Activity): string {
  switch (activity.type) {
    case 'fullreduce':
      return `满${activity.condition_amount}减${activity.reduce_amount}`
    case 'timediscount':
      return `${inTenths(activity.discount_rate)}折`
    case 'secondhalf':
      return activity.discount_rate === 0.5
        ? '第二份半价'
        : `第二份${inTenths(activity.discount_rate)}折`
    case 'memberday':
      return activity.discount_type === 'rate'
        ? `${inTenths(activity.discount_value)}折`
        : `减${activity.discount_value}元`
    case 'fullgift':
      return `满${activity.condition_amount}赠`
  }
}
