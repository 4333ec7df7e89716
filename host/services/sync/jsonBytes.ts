import { setImmediate } from 'node:timers/promises'
import { isRecord } from '@/common/json'
import type { Fields } from './fields'

const CHARACTERS_AT_ONCE = 200_000

/** The JSON text of plain data, cut between the items of its lists. */
function* piecesOf(value: unknown): Generator<string> {
  if (Array.isArray(value)) {
    yield '['
    for (const [index, item] of value.entries())
      yield (index ? ',' : '') + JSON.stringify(item ?? null)
    yield ']'
  } else if (isRecord(value)) {
    const members = Object.entries(value).filter(([, member]) => member !== undefined)
    yield '{'
    for (const [index, [name, member]] of members.entries()) {
      yield `${index ? ',' : ''}${JSON.stringify(name)}:`
      yield* piecesOf(member)
    }
    yield '}'
  } else yield JSON.stringify(value)
}

/** Lets other requests in meanwhile: a full push is megabytes, and a sale would wait for them all. */
export async function jsonBytes(data: Fields): Promise<Buffer> {
  const written: Buffer[] = []
  let text = ''
  for (const piece of piecesOf(data)) {
    text += piece
    if (text.length < CHARACTERS_AT_ONCE) continue
    written.push(Buffer.from(text))
    text = ''
    await setImmediate()
  }
  return Buffer.concat([...written, Buffer.from(text)])
}
