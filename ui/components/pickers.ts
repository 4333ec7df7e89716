import { formatLocalDate, getTodayLocalDate } from '@/common/time'

/** A calendar that fits neither under its field nor above it lies over it, not beyond the window. */
export const insideWindow = {
  modifiers: [{ name: 'preventOverflow', options: { altAxis: true, tether: false, padding: 8 } }],
}

export const isPastDay = (day: Date): boolean => formatLocalDate(day) < getTodayLocalDate()

/** The times that a range of days begins and ends with; their dates mean nothing. */
export const wholeDays: [Date, Date] = [
  new Date(2000, 0, 1, 0, 0, 0),
  new Date(2000, 0, 1, 23, 59, 59),
]
