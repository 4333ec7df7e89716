import { parseJson } from '@/common/json'

/** As the editor holds it: a picker that was left empty has no value. */
export interface TimePeriod {
  dateRange: [string, string] | null
  times: { start: string | null; end: string | null }[]
}

export function parseTimePeriods(stored: string | null | undefined): TimePeriod[] {
  if (!stored) return []
  const groups = parseJson(stored)
  if (!Array.isArray(groups)) {
    console.warn('时段 JSON 解析失败，按无时段限制处理:', stored)
    return []
  }
  return groups.map((group: Partial<TimePeriod> | null) => ({
    dateRange: group?.dateRange?.length === 2 ? group.dateRange : null,
    times: Array.isArray(group?.times)
      ? group.times.map((window) => ({ start: window?.start, end: window?.end }))
      : [],
  }))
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
