import { formatLocalDateTime } from '@/common/time'

const tokens = /YYYY|MM|DD|HH|mm|ss/g

function toDate(value: Date | string | number): Date {
  // A bare date would be read as midnight in Greenwich.
  if (typeof value === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(value)) {
    return new Date(`${value}T00:00:00`)
  }
  return new Date(value)
}

/** Local time in a pattern of YYYY MM DD HH mm ss; an unreadable date gives "-". */
export function formatDate(
  value: Date | string | number | null | undefined,
  pattern = 'YYYY-MM-DD HH:mm:ss',
): string {
  if (value == null || value === '') return ''
  const date = toDate(value)
  if (Number.isNaN(date.getTime())) {
    console.warn('Invalid date:', value)
    return '-'
  }
  const [YYYY, MM, DD, HH, mm, ss] = formatLocalDateTime(date).split(/\D/)
  const parts: Record<string, string> = { YYYY, MM, DD, HH, mm, ss }
  return pattern.replace(tokens, (token) => parts[token])
}

/** A date and time as it is stored, without reading it. */
export const formatStoredTime = (time: unknown): string =>
  time ? String(time).replace('T', ' ').slice(0, 19) : '-'

/** A time that a column's default has stamped in Greenwich, as local time. */
export const formatUtcTime = (stored: string | null): string =>
  formatDate(stored && `${stored.replace(' ', 'T')}Z`)

/** A coefficient in tenths, without its "折": 0.85 is 8.5. */
export const inTenths = (coefficient: number): number => Math.round(coefficient * 100) / 10

/** A rate given as a fraction, in the usual tenths: 0.85 is "8.5折". */
export function formatDiscount(rate: number | null | undefined): string {
  if (rate == null || rate >= 1) return '无'
  return `${(rate * 10).toFixed(1).replace(/\.0$/, '')}折`
}

/** The theme's colours, as tags and the `text-*` classes name them. */
export type Tone = 'primary' | 'success' | 'warning' | 'danger' | 'info'
