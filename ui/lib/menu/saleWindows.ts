import { parseJson } from '@/common/json'
import { minutes } from './dishes'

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
