import { createHmac, randomUUID } from 'node:crypto'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { openBooks, type Fields, type Frame, type PullRequest } from './books'
import { serveOrdering } from './ordering'

interface HeadOfficeRequest {
  /** The last word of an API's path ("challenge", "auth", "pull", "accept"…), else the path. */
  name: string
  headers: IncomingHttpHeaders
  text: string
  /** The query and the body together. */
  fields: Fields
}

/** What happens to a request in place of its ordinary answer. */
export interface Trouble {
  /** It is answered when this has settled. */
  until?: Promise<unknown>
  /** It is carried out all the same, as when only the reply is lost. */
  carriedOut?: boolean
  /** The connection is cut. */
  drop?: boolean
  status?: number
  headers?: Record<string, string>
  /** Text and bytes go as they are, anything else as JSON. */
  body?: unknown
}

export type FakeHeadOffice = Awaited<ReturnType<typeof startFakeHeadOffice>>

/**
 * The chain's cloud on loopback. It signs tills in, checks tokens and signatures, files what they
 * push and hands it out again. `mensaro.sync.enable(office.account)` connects an application.
 */
export async function startFakeHeadOffice({ storeId = '42', secretKey = 'store-secret' } = {}) {
  const { take, page, ...books } = openBooks(storeId)
  const requests: HeadOfficeRequest[] = []
  const planned = new Map<string, Trouble[]>()
  const challenges = new Set<unknown>()
  const tokens = new Set<unknown>()
  const devices: unknown[] = []
  const rules = {
    pageSize: 1000,
    /** Asked for every request for which nothing is planned. */
    trouble: undefined as ((request: HeadOfficeRequest) => Trouble | undefined) | undefined,
    /** The status with which the order socket is refused. */
    socketRefusal: undefined as number | undefined,
  }

  const hmac = (value: unknown) =>
    createHmac('sha256', secretKey).update(String(value)).digest('hex')

  const issue = (issued: Set<unknown>) => {
    const value = randomUUID()
    issued.add(value)
    return value
  }

  function auth({ challenge, challengeResponse, deviceId, ...rest }: Fields) {
    const answered = challenges.delete(challenge) && challengeResponse === hmac(challenge)
    if (!answered && rest.secretKey !== secretKey) throw new Error('同步密钥错误')
    if (!devices.includes(deviceId)) devices.push(deviceId)
    return { syncToken: issue(tokens), deviceNo: devices.indexOf(deviceId) + 1 }
  }

  function push({ changes }: Fields) {
    const frames = Object.entries(changes as Record<string, Frame[]>).flatMap(([dataType, list]) =>
      list.map((frame) => ({ id: frame.id, dataType, ...take(dataType, frame) })),
    )
    const conflicts = frames.filter((frame) => 'reason' in frame)
    return {
      successCount: frames.length - conflicts.length,
      failCount: conflicts.length,
      conflicts,
    }
  }

  function pull(fields: Fields) {
    const request = fields as unknown as PullRequest
    return page({ ...request, limit: Math.min(request.limit, rules.pageSize) })
  }

  const server = createServer()
  const { routes: orderRoutes, ...ordering } = serveOrdering(
    server,
    (token) => tokens.has(token),
    () => rules.socketRefusal,
  )
  const routes: Record<string, (fields: Fields) => unknown> = {
    challenge: () => issue(challenges),
    auth,
    push,
    pull,
    ...orderRoutes,
  }

  function carryOut({ name, headers, text, fields }: HeadOfficeRequest): Trouble {
    const refuse = (code: number, message: string, status = 200) => ({
      status,
      body: { code, message },
    })
    if (!routes[name]) return refuse(404, '接口不存在', 404)
    const signed = [headers['x-sign-timestamp'], headers['x-sign-nonce'], text].join('\n')
    if (text && headers['x-signature'] !== hmac(signed)) return refuse(403, '签名错误')
    if (!['challenge', 'auth'].includes(name) && !tokens.has(headers.authorization))
      return refuse(401, '令牌无效', 401)
    if (String(fields.storeId) !== storeId) return refuse(404, '门店不存在')
    try {
      return { body: { code: 200, message: 'ok', data: routes[name](fields) } }
    } catch (error) {
      return refuse(500, (error as Error).message)
    }
  }

  server.on('request', async (incoming, response) => {
    const { pathname, searchParams } = new URL(incoming.url!, 'http://localhost')
    const body = await text(incoming).catch(() => '')
    const request = {
      name: /^\/api\/(?:sync|sync\/auth|ordering\/store)\/(\w+)$/.exec(pathname)?.[1] ?? pathname,
      headers: incoming.headers,
      text: body,
      fields: { ...Object.fromEntries(searchParams), ...JSON.parse(body || '{}') },
    }
    requests.push(request)
    const trouble = planned.get(request.name)?.shift() ?? rules.trouble?.(request) ?? {}
    const replaced = trouble.drop || trouble.status || trouble.body !== undefined
    const ordinary = !replaced || trouble.carriedOut ? carryOut(request) : {}
    await trouble.until
    const answer = replaced ? trouble : ordinary
    if (answer.drop) return response.destroy()
    response.writeHead(answer.status ?? 200, answer.headers)
    const asItIs = typeof answer.body === 'string' || Buffer.isBuffer(answer.body)
    response.end(asItIs ? answer.body : JSON.stringify(answer.body))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const serverUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  /** What the next requests of this name meet, one each. */
  const plan = (name: string, ...troubles: Trouble[]) =>
    void planned.set(name, [...(planned.get(name) ?? []), ...troubles])

  return {
    ...books,
    ...ordering,
    account: { serverUrl, storeId, secretKey },
    rules,
    tokens,
    requests,
    received: (name: string) => requests.filter((request) => request.name === name),
    plan,
    /** The next requests of this name succeed with this `data`, one each. */
    answer: (name: string, ...data: unknown[]) =>
      plan(name, ...data.map((each) => ({ body: { code: 200, data: each } }))),
    /** Keeps back the reply to the next request of this name until the result is called. */
    hold(name: string, trouble: Trouble = {}): () => void {
      let release!: () => void
      plan(name, { ...trouble, until: new Promise<void>((resolve) => (release = resolve)) })
      return release
    },
    close() {
      for (const socket of ordering.sockets) socket.terminate()
      server.closeAllConnections()
      return new Promise((resolve) => server.close(resolve))
    },
  }
}
