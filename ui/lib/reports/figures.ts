import { formatAmount } from '@/common/money'

/** `part ÷ whole`, or 0 where there is no whole. */
export const ratio = (part: number, whole: number): number => (whole > 0 ? part / whole : 0)

export const percentOf = (part: number, whole: number): number => ratio(part * 100, whole)

export const percentText = (percent: number): string => `${formatAmount(percent, 1)}%`

/** Largest first; equal rows keep their order. */
export const ranked = <Row>(rows: Row[], measure: (row: Row) => number): Row[] =>
  rows.toSorted((a, b) => measure(b) - measure(a))
