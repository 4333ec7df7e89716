import { isRecord, readList } from '@/common/json'
import { formatLocalDate } from '@/common/time'

/** As the editor holds it: a picker that was left empty has no value. */
export interface TimePeriod {
  dateRange: [string, string] | null
  times: { start: string | null; end: string | null }[]
}

function isPeriod(value: unknown): value is TimePeriod {
  const { dateRange, times } = (value ?? {}) as Partial<TimePeriod>
  return (
    (dateRange == null || (Array.isArray(dateRange) && dateRange.length === 2)) &&
    Array.isArray(times) &&
    times.every((each) => typeof each?.start === 'string' && typeof each.end === 'string')
  )
}

const readGroups = (stored: string | null | undefined) => readList(stored).filter(isRecord)

/**
 * Reads the column `time_limit`. A group that came without its times has none. What is no list of
 * such periods counts as none, and so as no limit.
 */
export function parseTimePeriods(stored: string | null | undefined): TimePeriod[] {
  const periods: unknown[] = readGroups(stored).map((group) => ({
    ...group,
    times: group.times ?? [],
  }))
  return periods.every(isPeriod) ? periods : []
}

const minutes = (time: string): number => {
  const [hours, rest] = time.split(':').map(Number)
  return hours * 60 + rest
}

/** Whether the dish may be sold now. */
export function isInSaleWindow(
  { time_limit }: { time_limit?: string | null },
  now = new Date(),
): boolean {
  // Where no group came with times, they are no windows, and the dish would never be sold.
  const hasTimes = readGroups(time_limit).some(({ times }) => times)
  const periods = hasTimes ? parseTimePeriods(time_limit) : []
  const today = formatLocalDate(now)
  const minute = now.getHours() * 60 + now.getMinutes()
  return (
    !periods.length ||
    periods.some(
      ({ dateRange, times }) =>
        (!dateRange || (dateRange[0] <= today && today <= dateRange[1])) &&
        times.some(({ start, end }) => minutes(start!) <= minute && minute <= minutes(end!)),
    )
  )
}

/** Why the dish would not be sold as the windows say, and what to enter instead. */
export function saleWindowProblem(periods: TimePeriod[]): string | undefined {
  for (const { dateRange, times } of periods) {
    for (const { start, end } of times) {
      if (!start !== !end) return '可售时段需同时填写开始和结束时间'
      if (!start || !end || minutes(start) < minutes(end)) continue
      const nextDay = minutes(end) ? ` 和 00:00 至 ${end} 两个时段` : ''
      return `可售时段不能跨过午夜：请把 ${start} 至 ${end} 改为 ${start} 至 23:59${nextDay}`
    }
    if (dateRange && !times.some(({ start }) => start))
      return `请为日期 ${dateRange.join(' 至 ')} 填写可售时段；全天可售请填 00:00 至 23:59`
  }
}

/** Incomplete windows are dropped; with none left the dish has no limit. */
export function serializeTimePeriods(periods: TimePeriod[]): string | null {
  const complete = periods
    .map(({ dateRange, times }) => ({
      dateRange: dateRange ?? null,
      times: times.filter(({ start, end }) => start && end),
    }))
    .filter(({ times }) => times.length)
  return complete.length ? JSON.stringify(complete) : null
}
