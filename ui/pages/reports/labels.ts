/*
 * Names the pay methods and gives dish grades their tones.
 */
import { formatPayMethod } from '@/ui/lib/payMethods'

export const payMethodName = (code: string | null): string =>
  code ? formatPayMethod(code) : '未知'

export const gradeTones = { A: 'success', B: 'warning', C: 'info' } as const
