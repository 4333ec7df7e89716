import http from 'node:http'
import https from 'node:https'
import { text } from 'node:stream/consumers'
import { refuseBeyondLoopback } from './loopback'

export interface HttpRequest {
  method: string
  headers?: Record<string, string>
  body?: string
  /** Milliseconds without any activity, connecting included. */
  idleTimeout: number
}

export interface HttpReply {
  status: number
  headers: http.IncomingHttpHeaders
  text: string
}

/**
 * One request, never repeated and never redirected. Any status is a reply; a failure carries the
 * system's `code`, and silence is "请求超时" with `ETIMEDOUT`.
 */
export function httpRequest(
  url: string | URL,
  { method, headers, body, idleTimeout }: HttpRequest,
): Promise<HttpReply> {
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
    request.on('timeout', () => {
      reject(Object.assign(new Error('请求超时'), { code: 'ETIMEDOUT' }))
      request.destroy()
    })
    request.on('error', reject)
    request.on('response', (response) => {
      const head = { status: response.statusCode ?? 0, headers: response.headers }
      text(response).then((received) => resolve({ ...head, text: received }), reject)
    })
    request.end(body)
  })
}
