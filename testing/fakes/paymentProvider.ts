/*
 * Makes RSA keys and certificates for tests and runs an HTTP server that plays the payment
 * provider. The certificate is put together byte by byte from nested DER elements and signed with
 * the key it certifies. The server hands each request, body included, to the caller's check, and
 * reads `reply` anew for each one, so a test can change it between requests.
 */
import { createPublicKey, generateKeyPairSync, sign } from 'node:crypto'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'

export const makeKeys = () =>
  generateKeyPairSync('rsa', {
    modulusLength: 2048,
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  })

/**
 * One DER element: tag, length, content. A length below 128 is a single byte; a longer one is 0x82
 * and two bytes, high byte first, so 300 becomes 82 01 2c. Content may be at most 65535 bytes.
 */
function der(tag: number, ...parts: Buffer[]): Buffer {
  const content = Buffer.concat(parts)
  const { length } = content
  const size = length < 128 ? [length] : [0x82, length >> 8, length & 0xff]
  return Buffer.concat([Buffer.from([tag, ...size]), content])
}

/** A self-signed certificate, which Node reads but cannot make: serial 1ABC, valid from 2020. */
export function makeCertificate(privateKey: string, lastYear: number): string {
  const hex = (digits: string) => Buffer.from(digits, 'hex')
  const sequence = (...parts: Buffer[]) => der(0x30, ...parts)
  // Midnight UTC as the year begins, so a `lastYear` of 2030 ends the certificate on 1 January
  // 2030, not in December.
  const time = (year: number) => der(0x18, Buffer.from(`${year}0101000000Z`))
  const rsaWithSha256 = hex('300d06092a864886f70d01010b0500')
  const name = sequence(der(0x31, sequence(hex('0603550403'), der(0x0c, Buffer.from('Platform')))))
  const key = createPublicKey(privateKey).export({ type: 'spki', format: 'der' })
  const period = sequence(time(2020), time(lastYear))
  // The order of these parts is fixed by X.509. The name stands twice, as issuer and as subject,
  // which makes the certificate self-signed.
  const signed = sequence(der(0x02, hex('1abc')), rsaWithSha256, name, period, name, key)
  const signature = der(0x03, hex('00'), sign('sha256', signed, privateKey))
  const lines = sequence(signed, rsaWithSha256, signature)
    .toString('base64')
    .match(/.{1,64}/g)!
  return `-----BEGIN CERTIFICATE-----\n${lines.join('\n')}\n-----END CERTIFICATE-----\n`
}

export interface ProviderRequest {
  method: string
  url: string
  headers: IncomingHttpHeaders
  body: string
}

/** A payment provider on loopback: what `isSigned` accepts is kept and answered with `reply`. */
export async function startFakeProvider(isSigned: (request: ProviderRequest) => boolean) {
  const server = createServer(async (incoming, response) => {
    const { method = '', url = '', headers } = incoming
    const request = { method, url, headers, body: await text(incoming) }
    if (!isSigned(request)) return response.writeHead(401).end()
    // `provider` is declared further down, which works because nobody can know the port before it
    // exists. Refused requests are not kept.
    provider.requests.push(request)
    const { status = 200, headers: replyHeaders, body } = provider.reply
    response.writeHead(status, replyHeaders).end(body)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const provider = {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests: [] as ProviderRequest[],
    reply: {} as { status?: number; headers?: Record<string, string>; body?: string },
    close: () => new Promise((resolve) => server.close(resolve)),
  }
  return provider
}
