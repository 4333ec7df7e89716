import { parseJson } from '@/common/json'
import type { QueryRows } from '@/common/sql'
import { readRows } from '@/ui/lib/read'
import { marksFor } from '@/ui/lib/sql'

/** How the text of one row of `settings` becomes a value, and back. */
export interface Field<Value> {
  /** A missing row comes as the empty text. */
  read(text: string): Value
  /** Without a text the row stays as it is. */
  write(value: Value): string | undefined
}

/** Fields under their keys. */
export type Fields = Record<string, Field<unknown>>

export type Values<F extends Fields> = { [Key in keyof F]: ReturnType<F[Key]['read']> }

/** An emptied box is stored as what would be read for it: the default. */
const plain = <Value>(read: (text: string) => Value): Field<Value> => ({
  read,
  write: (value) => String(read(String(value ?? ''))),
})

export const text = (otherwise = '') => plain((stored) => stored || otherwise)

export const onUnlessFalse = plain((stored) => stored !== 'false')

export const onIfTrue = plain((stored) => stored === 'true')

/** A switch that seeds or the host also store as "1" and "0". */
export const onByDefault = plain((stored) => ['', 'true', '1'].includes(stored))

const numeric =
  (parse: (text: string) => number) =>
  (otherwise: number, makesSense = (value: number) => value >= 0) =>
    plain((stored) => {
      const value = parse(stored)
      return Number.isFinite(value) && makesSense(value) ? value : otherwise
    })

export const decimal = numeric(Number.parseFloat)

export const whole = numeric((stored) => Number.parseInt(stored, 10))

/** Stored JSON whose items all pass `isItem`; anything else is logged behind `failure`. */
export function parseList<Item>(
  stored: string,
  isItem: (item: unknown) => boolean,
  failure?: string,
): Item[] | undefined {
  const items = parseJson(stored)
  if (Array.isArray(items) && items.every(isItem)) return items
  if (stored && failure) console.error(failure, stored)
}

/** The default is handed out as a copy, since forms edit their lists in place. */
export const list = <Item>(
  otherwise: Item[],
  isItem: (item: unknown) => boolean,
  failure?: string,
): Field<Item[]> => ({
  read: (stored) => parseList<Item>(stored, isItem, failure) ?? structuredClone(otherwise),
  write: (items) => JSON.stringify(items),
})

export const pick = <F extends Fields, Key extends keyof F>(fields: F, ...keys: Key[]) =>
  Object.fromEntries(keys.map((key) => [key, fields[key]])) as Pick<F, Key>

/** Without texts: the defaults. */
export const valuesOf = <F extends Fields>(fields: F, texts: Record<string, string | null> = {}) =>
  Object.fromEntries(
    Object.entries(fields).map(([key, field]) => [key, field.read(texts[key] ?? '')]),
  ) as Values<F>

export const textsOf = <F extends Fields>(fields: F, values: Values<F>): Record<string, string> =>
  Object.fromEntries(
    Object.entries(fields).flatMap(([key, field]) => {
      const written = field.write(values[key])
      return written === undefined ? [] : [[key, written]]
    }),
  )

/** `missing` holds texts that stand in for rows without a value. */
export async function readSettings<F extends Fields>(
  query: QueryRows,
  fields: F,
  missing: Record<string, string> = {},
) {
  const keys = Object.keys(fields)
  const rows = await readRows<{ key: string; value: string }>(
    query,
    `SELECT key, value FROM settings WHERE value IS NOT NULL AND key IN (${marksFor(keys)})`,
    keys,
  )
  const stored = Object.fromEntries(rows.map(({ key, value }) => [key, value]))
  return valuesOf(fields, { ...missing, ...stored })
}
