/**
 * The text of the messages between pages and host. JSON does for nearly all of them; one that holds
 * dates, bytes or an absent list item goes as bytes: the length of its JSON, the JSON with marked
 * texts in their places, and then the byte arrays.
 */

const MARK = '\u0001'

type Json = Record<string, unknown>

/** Whether JSON says everything about the value; what cannot cross at all raises. */
function isJson(value: unknown): boolean {
  switch (typeof value) {
    case 'string':
    case 'boolean':
      return true
    case 'number':
      return Number.isFinite(value)
    case 'undefined':
      return true
    case 'object': {
      if (value === null) return true
      if (Array.isArray(value)) return value.every((item) => item !== undefined && isJson(item))
      if (value instanceof Date || ArrayBuffer.isView(value) || value instanceof ArrayBuffer)
        return false
      let plain = true
      for (const key in value) if (!isJson((value as Json)[key])) plain = false
      return plain
    }
    default:
      throw new TypeError(`A ${typeof value} cannot cross the bridge`)
  }
}

const bytesOf = (value: unknown): Uint8Array | undefined => {
  if (value instanceof ArrayBuffer) return new Uint8Array(value)
  if (ArrayBuffer.isView(value))
    return new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
}

export function encode(message: unknown[]): string | Uint8Array<ArrayBuffer> {
  if (isJson(message)) return JSON.stringify(message)
  const parts: Uint8Array[] = []
  let length = 0
  const mark = function (this: Json, key: string, json: unknown): unknown {
    const value = this[key]
    if (typeof value === 'string') return value.startsWith(MARK) ? `${MARK}s${value}` : value
    if (value instanceof Date) return `${MARK}d${value.getTime()}`
    if (typeof value === 'number' && !Number.isFinite(value)) return `${MARK}n${value}`
    if (value === undefined && Array.isArray(this)) return `${MARK}u`
    const bytes = bytesOf(value)
    if (!bytes) return json
    parts.push(bytes)
    length += bytes.length
    return `${MARK}b${length - bytes.length},${length}`
  }
  const json = new TextEncoder().encode(JSON.stringify(message, mark))
  const all = new Uint8Array(4 + json.length + length)
  new DataView(all.buffer).setUint32(0, json.length)
  all.set(json, 4)
  let at = 4 + json.length
  for (const part of parts) {
    all.set(part, at)
    at += part.length
  }
  return all
}

export function decode(data: string | Uint8Array): unknown[] {
  if (typeof data === 'string') return JSON.parse(data)
  const start = 4 + new DataView(data.buffer, data.byteOffset).getUint32(0)
  const bytes = data.subarray(start)
  return JSON.parse(new TextDecoder().decode(data.subarray(4, start)), (_, value) => {
    if (typeof value !== 'string' || !value.startsWith(MARK)) return value
    const rest = value.slice(2)
    switch (value[1]) {
      case 's':
        return rest
      case 'd':
        return new Date(Number(rest))
      case 'n':
        return Number(rest)
      case 'b':
        return bytes.slice(...rest.split(',').map(Number))
    }
  })
}
