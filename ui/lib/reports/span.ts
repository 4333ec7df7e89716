import type { QueryRows, SqlParams } from '@/common/sql'
import { DAY_MS, formatLocalDate, getTodayLocalDate } from '@/common/time'
import { readRows } from '@/ui/lib/read'

/** Local days `YYYY-MM-DD`, both included, as a date-range picker gives them. */
export type Span = [first: string, last: string]

/** Noon is on the same day whatever the clocks do in spring and autumn. */
export const noonOf = (day: string): Date => new Date(`${day}T12:00:00`)

export function addDays(day: string, days: number): string {
  const date = noonOf(day)
  date.setDate(date.getDate() + days)
  return formatLocalDate(date)
}

export const countDays = ([first, last]: Span): number =>
  Math.round((noonOf(last).getTime() - noonOf(first).getTime()) / DAY_MS) + 1

/** The condition on a time column, in the form that its index serves; bind `boundsOf`. */
export const inSpanSql = (column: string): string => `${column} >= ? AND ${column} < ?`

/** The tilde sorts after every time of its day; the day after 9999-12-31 would sort before all. */
export const boundsOf = ([first, last]: Span): SqlParams => [first, `${last}~`]

/** How many days one statement may cover without keeping the cashier waiting. */
export const ORDER_DAYS = 31
export const LINE_DAYS = 7
/** For rows that are listed and not added up: about a thousand orders of a busy store. */
export const LIST_DAYS = 3

/** No store has sold before this day or after today, so a mistyped year adds no pieces. */
const EARLIEST_CUT = '2010-01-01'

export function piecesOf([first, last]: Span, days: number): Span[] {
  const pieces: Span[] = []
  const today = getTodayLocalDate()
  let start = first
  let cut = addDays(first > EARLIEST_CUT ? first : EARLIEST_CUT, days)
  for (; cut <= last && cut <= today; cut = addDays(cut, days)) {
    pieces.push([start, addDays(cut, -1)])
    start = cut
  }
  return [...pieces, [start, last]]
}

interface Reading {
  days?: number
  params?: SqlParams
  /** Told the share that is read, up to 1. */
  onProgress?: (share: number) => void
}

/**
 * Runs a statement for one piece of the span after the other, earliest first, and lists the rows
 * of all. Its first two marks take the piece's bounds (`inSpanSql`), the others `params`.
 */
export async function readInPieces<Row>(
  query: QueryRows,
  span: Span,
  sql: string,
  { days = ORDER_DAYS, params = [], onProgress }: Reading = {},
): Promise<Row[]> {
  const pieces = piecesOf(span, days)
  const found: Row[][] = []
  for (const piece of pieces) {
    found.push(await readRows<Row>(query, sql, [...boundsOf(piece), ...params]))
    onProgress?.(found.length / pieces.length)
  }
  return found.flat()
}

/** A sum of yuan as whole fen, which add up exactly across pieces; 0 without rows. */
export const sumFenSql = (yuan: string): string => `ROUND(TOTAL(${yuan}) * 100)`

type Sums<Field extends string> = Record<Field, number>

export const sumOf = <Field extends string>(rows: Sums<NoInfer<Field>>[], field: Field): number =>
  rows.reduce((sum, row) => sum + row[field], 0)

/** One row for each key, in the order first met: `fields` added up, the rest as first met. */
export function addUp<Field extends string, Row extends Sums<Field>>(
  rows: Row[],
  key: (row: Row) => unknown,
  fields: Field[],
): Row[] {
  const totals = new Map<unknown, Row>()
  for (const row of rows) {
    const total: Sums<Field> | undefined = totals.get(key(row))
    if (total) for (const field of fields) total[field] += row[field]
    else totals.set(key(row), { ...row })
  }
  return [...totals.values()]
}
