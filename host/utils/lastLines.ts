import { open } from 'node:fs/promises'

const CHUNK = 1 << 20
const LINE_FEED = 10

/**
 * The last lines of a file that may be too large for one text. The piece after the last line feed
 * counts as a line, also when it is empty.
 */
export async function readLastLines(path: string, wanted: number) {
  const file = await open(path)
  try {
    const { size } = await file.stat()
    const chunk = Buffer.allocUnsafe(CHUNK)
    // The starts of the last lines, written in a ring.
    const starts = new Float64Array(wanted)
    let totalLines = 1
    for (let position = 0; position < size;) {
      const { bytesRead } = await file.read(chunk, 0, Math.min(CHUNK, size - position), position)
      if (!bytesRead) break
      const part = chunk.subarray(0, bytesRead)
      for (let at = part.indexOf(LINE_FEED); at >= 0; at = part.indexOf(LINE_FEED, at + 1)) {
        starts[totalLines % wanted] = position + at + 1
        totalLines += 1
      }
      position += bytesRead
    }
    const returnedLines = Math.min(wanted, totalLines)
    const start = starts[(totalLines - returnedLines) % wanted]
    const content = Buffer.alloc(size - start)
    await file.read(content, 0, content.length, start)
    return { content: content.toString(), totalLines, returnedLines }
  } finally {
    await file.close()
  }
}
