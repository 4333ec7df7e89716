import { createHmac, randomBytes } from 'node:crypto'
import { setTimeout as delay } from 'node:timers/promises'
import { messageOf } from '@/common/error'
import { readRecord } from '@/common/json'
import { httpRequest, type HttpRequest } from '@/host/utils/http'
import type { Engine } from './engine'
import { textOf, type Fields } from './fields'
import { jsonBytes } from './jsonBytes'
import { log } from './log'

const REQUEST_TIMEOUT = 30_000
const RETRY_DELAYS = [2000, 4000, 8000]
const GET_RETRY_DELAYS = [1000, 2000]

const NETWORK_ERROR_CODES = [
  'ENOTFOUND',
  'ETIMEDOUT',
  'ECONNREFUSED',
  'ECONNRESET',
  'ECONNABORTED',
  'EHOSTUNREACH',
  'ENETUNREACH',
  'EAI_AGAIN',
  'ESOCKETTIMEDOUT',
  'EPIPE',
]

/** A reply whose status is no success. */
export class HttpError extends Error {
  constructor(
    readonly status: number,
    /** Head office's own words, if it gave any. */
    readonly reason: string,
  ) {
    const refusal = status === 401 ? '云端认证已失效' : '云端返回错误'
    super(`${refusal}（HTTP ${status}）${reason && `：${reason}`}`)
  }
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException | undefined)?.code ?? ''

/** Whether trying again can help. A 4xx is head office's decision. */
export function isNetworkError(error: unknown): boolean {
  if (error instanceof HttpError) return error.status >= 500
  if (NETWORK_ERROR_CODES.includes(codeOf(error))) return true
  return /socket timeout|network error|timeout of/i.test(messageOf(error))
}

export const hmac = (secretKey: string, ...parts: (string | Buffer)[]): string =>
  parts.reduce((sum, part) => sum.update(part), createHmac('sha256', secretKey)).digest('hex')

function buildSignatureHeaders(secretKey: string, body: Buffer): Record<string, string> {
  if (!secretKey) return {}
  const timestamp = String(Date.now())
  const nonce = randomBytes(16).toString('hex')
  return {
    'X-Sign-Timestamp': timestamp,
    'X-Sign-Nonce': nonce,
    'X-Signature': hmac(secretKey, `${timestamp}\n${nonce}\n`, body),
  }
}

/** One attempt. The result is head office's envelope, whose `code` is still to be read. */
export async function send(url: string, request: HttpRequest): Promise<Fields> {
  if (!/^https?:$/.test(URL.parse(url)?.protocol ?? ''))
    throw new Error('服务端地址无效，应以 http:// 或 https:// 开头')
  const { status, text } = await httpRequest(url, request).catch((error: unknown) => {
    const code = codeOf(error)
    throw code ? Object.assign(new Error(`无法连接云端（${code}）`), { code }) : error
  })
  const envelope = readRecord(text)
  if (status < 200 || status > 299) throw new HttpError(status, textOf(envelope.message))
  return envelope
}

/** The payload of a successful envelope. */
export function dataOf({ code, message, data }: Fields, failure: string): unknown {
  if (code !== 200) throw new Error(textOf(message) || failure)
  return data
}

async function withRetries(
  attempt: () => Promise<Fields>,
  delays: number[],
  announce: (error: unknown, retry: number) => void,
): Promise<Fields> {
  for (const [index, wait] of delays.entries()) {
    try {
      return await attempt()
    } catch (error) {
      if (!isNetworkError(error)) throw error
      announce(error, index + 1)
      await delay(wait)
    }
  }
  return attempt()
}

export const getWithRetry = (url: string, operation: string): Promise<Fields> =>
  withRetries(
    () => send(url, { method: 'GET', idleTimeout: REQUEST_TIMEOUT }),
    GET_RETRY_DELAYS,
    (error, retry) => log.debug(`${operation} 第 ${retry} 次重试:`, messageOf(error)),
  )

/** Signs once and repeats the same bytes. */
export async function postWithRetry(
  { config, journal }: Engine,
  path: string,
  data: Fields,
  label: string,
  token = config.syncToken,
  onRetry = () => {},
): Promise<Fields> {
  const { origin, secretKey } = config
  const body = await jsonBytes(data)
  const request = {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      ...(token && { Authorization: token }),
      ...buildSignatureHeaders(secretKey, body),
    },
    body,
    idleTimeout: REQUEST_TIMEOUT,
  }
  const announce = (error: unknown, retry: number) => {
    onRetry()
    const seconds = RETRY_DELAYS[retry - 1] / 1000
    const total = RETRY_DELAYS.length
    const cause = codeOf(error) || messageOf(error)
    log.warn(`${label} 网络错误（${cause}），${seconds}s 后重试（第 ${retry}/${total} 次）`)
    const message = `${label}网络异常，${seconds}s 后重试（${retry}/${total}）`
    journal.sendProgress('retry', message, retry, total)
  }
  try {
    return await withRetries(() => send(origin + path, request), RETRY_DELAYS, announce)
  } catch (error) {
    if (error instanceof HttpError && error.status === 401) {
      config.dropToken(token)
      log.warn('401 认证失效，已清除 syncToken，下轮将重新认证')
    }
    throw error
  }
}
