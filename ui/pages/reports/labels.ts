import { formatPayMethod } from '@/ui/lib/payMethods'

export const payMethodName = (code: string | null): string =>
  code ? formatPayMethod(code) : '未知'

export const gradeTones = { A: 'success', B: 'warning', C: 'info' } as const

/** A stored time, cut to the second. */
export const timeText = (time: string | null): string =>
  time ? time.replace('T', ' ').slice(0, 19) : '-'
