import http from 'node:http'
import https from 'node:https'
import { text } from 'node:stream/consumers'
import { refuseBeyondLoopback } from './loopback'

export interface HttpRequest {
  method: string
  headers?: Record<string, string>
  body?: string | Buffer
  /** Milliseconds without any activity, connecting included. */
  idleTimeout: number
}

export interface HttpReply {
  status: number
  headers: http.IncomingHttpHeaders
  text: string
}

/**
 * Without it, a byte now and then would keep a request going for ever. What has waited during an
 * outage still gets up over a slow line.
 */
const LONGEST = 10 * 60_000

/**
 * One request, never repeated and never redirected. Any status is a response, of which `read`
 * takes what it wants; a failure carries the system's `code`, and silence, or an answer without
 * end, is "请求超时" with `ETIMEDOUT`.
 */
export function httpStream<T>(
  url: string | URL,
  { method, headers, body, idleTimeout }: HttpRequest,
  read: (response: http.IncomingMessage) => Promise<T>,
): Promise<T> {
  return new Promise((resolve, reject) => {
    const { protocol, hostname } = new URL(url)
    refuseBeyondLoopback(hostname)
    const request = (protocol === 'https:' ? https : http).request(url, {
      method,
      // A kept connection that the peer has just closed would lose the request.
      agent: false,
      timeout: idleTimeout,
      headers: { ...headers, ...(body && { 'Content-Length': Buffer.byteLength(body) }) },
    })
    const giveUp = () => {
      reject(Object.assign(new Error('请求超时'), { code: 'ETIMEDOUT' }))
      request.destroy()
    }
    const limit = AbortSignal.timeout(LONGEST)
    limit.addEventListener('abort', giveUp)
    request.on('close', () => limit.removeEventListener('abort', giveUp))
    request.on('timeout', giveUp)
    request.on('error', reject)
    request.on('response', (response) => {
      response.on('error', reject)
      void read(response)
        .then(resolve, reject)
        .finally(() => request.destroy())
    })
    request.end(body)
  })
}

/** A request whose whole reply is text. */
export const httpRequest = (url: string | URL, request: HttpRequest): Promise<HttpReply> =>
  httpStream(url, request, async (response) => ({
    status: response.statusCode ?? 0,
    headers: response.headers,
    text: await text(response),
  }))
