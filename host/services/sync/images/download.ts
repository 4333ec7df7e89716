/*
 * Fetches one picture, following redirects itself, and returns it only when it is complete, within
 * the size limit and recognised as an image. Unusable marks an answer that speaks against the
 * address; timeouts, lost connections and 5xx replies stay ordinary errors that may pass.
 */
import { MAX_IMAGE_SIZE, sniffImageMagic } from '@/host/services/images/formats'
import { httpStream } from '@/host/utils/http'

const TIMEOUT_MS = 8000

/** The server has answered, and not with a picture that can be kept. */
export class Unusable extends Error {}

function redirectTarget(location: string, from: string): string {
  const target = URL.parse(location, from)
  if (!target || !/^https?:$/.test(target.protocol)) throw new Unusable('重定向地址无效')
  return target.href
}

async function gather(body: AsyncIterable<Buffer>): Promise<Buffer> {
  const pieces: Buffer[] = []
  let size = 0
  for await (const piece of body) {
    // Counted as the pieces arrive, so an oversized body is given up at the limit and not gathered
    // first.
    if ((size += piece.length) > MAX_IMAGE_SIZE) throw new Unusable('图片超过 10MB 上限')
    pieces.push(piece)
  }
  const picture = Buffer.concat(pieces)
  if (!sniffImageMagic(picture)) throw new Unusable('应答不是图片')
  return picture
}

/** The address may be anybody's, so neither token nor signature goes with the request. */
export async function download(url: string, redirectsLeft = 3): Promise<Buffer> {
  const request = { method: 'GET', idleTimeout: TIMEOUT_MS }
  const outcome = await httpStream(url, request, async (response) => {
    const { statusCode = 0, headers } = response
    if (statusCode === 200) return gather(response)
    if (statusCode >= 500) throw new Error(`HTTP ${statusCode}`)
    if (statusCode < 300 || statusCode > 399 || !headers.location)
      throw new Unusable(`HTTP ${statusCode}`)
    // Starting from 3, three redirects are followed and the fourth ends here.
    if (redirectsLeft === 0) throw new Unusable('重定向次数超限')
    return redirectTarget(headers.location, url)
  }).catch((error: NodeJS.ErrnoException) => {
    throw error.code === 'ETIMEDOUT' ? new Error('下载超时') : error
  })
  // A string is the next address, a Buffer the finished picture.
  return typeof outcome === 'string' ? download(outcome, redirectsLeft - 1) : outcome
}
