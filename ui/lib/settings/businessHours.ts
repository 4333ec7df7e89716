import { isRecord } from '@/common/json'
import { weekdayNames } from '@/common/time'
import { parseList, type Field } from './fields'

/** Times as "HH:mm"; one that was cleared is null. */
export interface TimeRange {
  start: string | null
  end: string | null
}

/** Stored as JSON with its keys in this order. */
export interface BusinessDay {
  dayIndex: number
  dayName: string
  isWeekend: boolean
  isOpen: boolean
  timeRanges: TimeRange[]
}

export interface BusinessHours {
  /** "unified" or "weekly". */
  mode: string
  /** The start and the end of every day. */
  unified: string[]
  /** Null in a store that has never touched its hours. */
  weekly: BusinessDay[] | null
}

const usualHours = { start: '09:00', end: '22:00' }

export const defaultWeek = (): BusinessDay[] =>
  weekdayNames.map((dayName, dayIndex) => ({
    dayIndex,
    dayName,
    isWeekend: dayIndex === 0 || dayIndex === 6,
    isOpen: true,
    timeRanges: [{ ...usualHours }],
  }))

export const dailyHours: Field<string[]> = {
  read(stored) {
    const [start, end] = stored.split('-')
    return [start || usualHours.start, end || usualHours.end]
  },
  write: (times) => times.join('-'),
}

const isDay = (day: unknown) =>
  isRecord(day) && Array.isArray(day.timeRanges) && day.timeRanges.every(isRecord)

export const weeklyHours: Field<BusinessHours['weekly']> = {
  read: (stored) => parseList<BusinessDay>(stored, isDay, '解析营业时间周配置失败:') ?? null,
  write: (week) => (week ? JSON.stringify(week) : undefined),
}

/** Gives the hours of `source` to each of the days, as ranges of its own. */
export function copyDay(source: BusinessDay, days: BusinessDay[]): void {
  for (const day of days) {
    day.isOpen = source.isOpen
    day.timeRanges = source.timeRanges.map((range) => ({ ...range }))
  }
}
