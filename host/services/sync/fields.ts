import { isRecord } from '@/common/json'

/** A record as it crosses the wire. */
export type Fields = Record<string, unknown>

/** A text, or empty for anything else. */
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

const KEPT_NAMES = 1000

/** The same few names come with each of thousands of rows. */
function remembering(convert: (name: string) => string) {
  const known = new Map<string, string>()
  return (name: string): string => {
    let converted = known.get(name)
    if (converted === undefined) {
      if (known.size >= KEPT_NAMES) known.clear()
      known.set(name, (converted = convert(name)))
    }
    return converted
  }
}

export const snakeToCamel = remembering((name) =>
  name.replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase()),
)

export const camelToSnake = remembering((name) =>
  name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`),
)

/** A copy with every key renamed, at any depth. Its records have no prototype to be overwritten. */
export function convertKeys<T>(value: T, converter: (name: string) => string): T {
  if (Array.isArray(value)) return value.map((each) => convertKeys(each, converter)) as T
  if (!isRecord(value)) return value
  const converted: Fields = Object.create(null)
  for (const key of Object.keys(value))
    converted[converter(key)] = convertKeys(value[key], converter)
  return converted as T
}

/** An id for a JSON body: a number, unless that would lose digits. */
export function safeNumericId(text: string): number | string {
  const number = Number(text)
  return Number.isFinite(number) && Math.abs(number) > Number.MAX_SAFE_INTEGER ? text : number
}
