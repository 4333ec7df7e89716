import { createHash, randomBytes } from 'node:crypto'
import { messageOf } from '@/common/error'
import { isRecord, parseJson } from '@/common/json'
import { lostReplies } from '@/common/lostReply'
import { httpRequest } from '@/host/utils/http'

export interface RelayAccount {
  serverUrl: string
  merchantNo: string
  apiKey: string
  apiSecret: string
}

export type Envelope<Data> =
  | { success: true; data?: Data; message?: string }
  | { success: false; data?: undefined; message?: string }

type Fields = Record<string, string | number | null | undefined>

const IDLE_TIMEOUT = 30_000
const LONGEST_EXCERPT = 200

/** A whole error page would fill the screen and the log. No word is cut: it may be a pay code. */
const excerpt = (text: string) =>
  text.length > LONGEST_EXCERPT ? text.slice(0, LONGEST_EXCERPT).replace(/\w*$/, '…') : text

export function generateSign(parameters: Fields, secret: string): string {
  const pairs = Object.keys(parameters)
    .sort()
    .filter((name) => parameters[name] !== undefined)
    .map((name) => `${name}=${parameters[name]}`)
  return createHash('md5')
    .update(`${pairs.join('&')}&secret=${secret}`)
    .digest('hex')
    .toUpperCase()
}

function addressOf(serverUrl: string, scheme: 'http' | 'ws', path: string): URL {
  const { protocol, host } = new URL(serverUrl)
  return new URL(path, `${scheme}${protocol === 'https:' ? 's' : ''}://${host}`)
}

export const socketAddress = ({ serverUrl, merchantNo }: RelayAccount): URL =>
  addressOf(serverUrl, 'ws', `/ws/payment/${encodeURIComponent(merchantNo)}`)

/** One signed request. After a failure nobody knows whether it was carried out. */
export async function sendRequest<Data>(
  { serverUrl, merchantNo, apiKey, apiSecret }: RelayAccount,
  method: 'GET' | 'POST',
  path: string,
  body?: Fields,
  isFromRelay: (reply: Record<string, unknown>) => boolean = () => true,
): Promise<Envelope<Data>> {
  const address = addressOf(serverUrl, 'http', `/api/v1${path}`)
  const timestamp = String(Date.now())
  const nonce = randomBytes(8).toString('hex')
  const { text } = await httpRequest(address, {
    method,
    headers: {
      'Content-Type': 'application/json',
      'X-Api-Key': apiKey,
      'X-Merchant-No': merchantNo,
      'X-Timestamp': timestamp,
      'X-Nonce': nonce,
      'X-Sign': generateSign({ merchantNo, timestamp, nonce, ...body }, apiSecret),
    },
    body: body && JSON.stringify(body),
    idleTimeout: IDLE_TIMEOUT,
  }).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ETIMEDOUT') throw new Error(lostReplies.silence)
    // A name with several addresses fails with a code and no message.
    throw new Error(`${lostReplies.cutOff}: ${messageOf(error) || error.code}`)
  })
  const reply = parseJson(text)
  if (!isRecord(reply) || !isFromRelay(reply))
    throw new Error(`${lostReplies.unreadable}: ${excerpt(text)}`)
  return { ...reply, success: reply.success === true } as Envelope<Data>
}
