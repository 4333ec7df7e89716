/** Takes a text without its end too, or the search would begin anew at each quotation mark in it. */
const textOrNumber = /"(?:[^"\\]+|\\.)*"?|-?\d+(?:\.\d+)?(?:[eE][+-]?\d+)?/g
/** Long ids mostly come in quotes already, and then nothing has to be rewritten. */
const mayHaveLongNumber = /(?:^|[:,[])\s*-?\d{16}/

/**
 * Reads stored JSON; `undefined` when it is none. Whole numbers above 2^53 are ids and come out as
 * decimal text, since plain parsing would change their last digits.
 */
export function parseJson(text: string): unknown {
  try {
    const exact = mayHaveLongNumber.test(text)
      ? text.replace(textOrNumber, (token) =>
          /^-?\d+$/.test(token) && !Number.isSafeInteger(Number(token)) ? `"${token}"` : token,
        )
      : text
    return JSON.parse(exact)
  } catch {
    return undefined
  }
}

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  value !== null && typeof value === 'object' && !Array.isArray(value)

/** Stored JSON, or what it holds, as a record; anything else counts as an empty one. */
export function readRecord(stored: unknown): Record<string, unknown> {
  const value = typeof stored === 'string' ? parseJson(stored) : stored
  return isRecord(value) ? value : {}
}

/** The same for a list. */
export function readList(stored: unknown): unknown[] {
  const value = typeof stored === 'string' ? parseJson(stored) : stored
  return Array.isArray(value) ? value : []
}
