/*
 * Runs an HTTP server that plays three cloud printing services, told apart by path. Each request
 * is read into plain fields and recorded before anything is decided, so refused and unanswered
 * ones show up in `requests` too. Then a reply set in `answers` wins, or else the service for the
 * path checks the signature and answers. Tokens and used ids live as long as the server.
 */
import { createHash } from 'node:crypto'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'

const hash = (algorithm: string, value: string) => createHash(algorithm).update(value).digest('hex')

const UUID = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i

/** Printers' configurations that the fake services know. */
export const cloudAccounts = {
  feie: { service: 'feie', feie_user: 'owner', feie_ukey: 'feie-key', feie_sn: '316500001' },
  xprinter: { service: 'xprinter', xp_user: 'owner', xp_ukey: 'xp-key', xp_sn: '20X0001' },
  yilianyun: {
    service: 'yilianyun',
    yly_client_id: 'client',
    yly_client_secret: 'yly-secret',
    yly_machine_code: '4004000001',
    yly_msign: 'terminal-key',
  },
}

interface CloudRequest {
  path: string
  contentType?: string
  fields: Record<string, string | number>
}

/**
 * The three cloud printing services on loopback: they check signatures and keep what they were
 * asked to print. `answers` replaces the reply of a path; `baseUrls` leads one call here, `url`
 * as `MENSARO_CLOUD_PRINT_URL` a whole host.
 */
export async function startFakeCloud() {
  const requests: CloudRequest[] = []
  const answers = new Map<string, { status?: number; body: string } | 'silence'>()
  let tokens = 0

  const usedIds = new Set<unknown>()
  // Answers nothing if the request is in order. An id counts as used even if the signature then
  // fails, so a retry needs a fresh one.
  function yilianyunRefusal({ client_id, timestamp, sign, id }: CloudRequest['fields']) {
    if (!UUID.test(String(id)) || usedIds.has(id)) return { error: '1' }
    usedIds.add(id)
    if (sign !== hash('md5', `${client_id}${timestamp}yly-secret`)) return { error: '2' }
  }

  const services: Record<string, (fields: CloudRequest['fields']) => object> = {
    '/Api/Open/': ({ user, stime, sig }) =>
      sig === hash('sha1', `${user}feie-key${stime}`)
        ? { ret: 0, msg: 'ok', data: 'order-1' }
        : { ret: -2, msg: 'sign' },
    '/api/openapi/xprinter/print': ({ user, timestamp, sign }) =>
      sign === hash('sha1', `${user}xp-key${timestamp}`)
        ? { code: 0, msg: 'ok', data: 'order-1' }
        : { code: -1, msg: 'sign' },
    '/oauth/oauth': (fields) =>
      yilianyunRefusal(fields) ?? {
        error: '0',
        body: { access_token: `token-${++tokens}`, expires_in: 2_592_000 },
      },
    '/print/index': (fields) => {
      // Checked before the request's id is used up: 1 to 32 letters or digits, so a dash is
      // refused.
      if (!/^[a-z\d]{1,32}$/i.test(String(fields.origin_id ?? ''))) return { error: '1' }
      // Only the newest token counts: once `token-2` is given out, `token-1` gets error 20. A bad
      // id or signature is reported ahead of that.
      const error = fields.access_token === `token-${tokens}` ? '0' : '20'
      return yilianyunRefusal(fields) ?? { error }
    },
  }

  const read = async (request: IncomingMessage): Promise<CloudRequest> => {
    const body = await text(request)
    const contentType = request.headers['content-type']
    // JSON keeps its numbers, while form fields all arrive as text.
    const fields =
      contentType === 'application/json'
        ? JSON.parse(body)
        : Object.fromEntries(new URLSearchParams(body))
    return { path: request.url!, contentType, fields }
  }

  const server = createServer(async (request, response) => {
    const received = await read(request)
    requests.push(received)
    const answer = answers.get(received.path)
    // The response is left open, so the caller waits until its own timeout or until `close`.
    if (answer === 'silence') return
    response.statusCode = answer?.status ?? 200
    // With a reply from `answers` the service does not run, so no token is given out and no id
    // used up.
    response.end(answer?.body ?? JSON.stringify(services[received.path]!(received.fields)))
  })
  // Port 0 lets the system choose a free one, which is why the address is read only after
  // listening.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  return {
    requests,
    answers,
    url: origin,
    baseUrls: {
      feie: `${origin}/Api/Open/`,
      xprinter: `${origin}/api/openapi/xprinter/print`,
      yilianyunOauth: `${origin}/oauth/oauth`,
      yilianyunPrint: `${origin}/print/index`,
    },
    close: () => {
      // `close` calls back only when all connections have ended, and one kept in silence would
      // hold it up forever.
      server.closeAllConnections()
      return new Promise((resolve) => server.close(resolve))
    },
  }
}
