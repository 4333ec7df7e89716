import { createHash, randomBytes, randomUUID } from 'node:crypto'
import { messageOf } from '@/common/error'
import { readRecord } from '@/common/json'
import { revealSecret } from '@/host/utils/cloudSecrets'
import { httpRequest } from '@/host/utils/http'
import { createLogger } from '@/host/utils/log'
import { withoutCommands } from './plainText'

const log = createLogger('CloudPrint')

export const ENDPOINTS = {
  feie: 'http://api.feieyun.cn/Api/Open/',
  xprinter: 'https://open.xpyun.net/api/openapi/xprinter/print',
  yilianyunOauth: 'https://open-api.10ss.net/oauth/oauth',
  yilianyunPrint: 'https://open-api.10ss.net/print/index',
}
export type Endpoints = typeof ENDPOINTS

/** The services' own addresses, unless the installation names another origin for all of them. */
function defaultEndpoints(): Endpoints {
  const origin = process.env.MENSARO_CLOUD_PRINT_URL
  if (!origin) return ENDPOINTS
  const moved = Object.entries(ENDPOINTS).map(([name, url]) => [
    name,
    new URL(new URL(url).pathname, origin).href,
  ])
  return Object.fromEntries(moved) as Endpoints
}

interface CloudPrintResult {
  success: boolean
  error?: string
  /** The service's own result code; absent when the failure came before there was one. */
  rawCode?: number | string
}

type Fields = Record<string, unknown>

const feieMessages = new Map([
  ['-1', '参数错误'],
  ['-2', '签名错误'],
  ['-3', '打印机未绑定或已解绑'],
  ['1001', '用户不存在'],
  ['1002', '打印机序列号不存在'],
  ['1003', '打印机未加入该用户'],
])
const xpyunMessages = new Map([
  ['-1', '签名错误'],
  ['-2', '用户不存在'],
  ['-3', '打印机未绑定'],
  ['-4', '参数错误'],
  ['-5', '打印内容为空'],
])
const yilianyunMessages = new Map([
  ['1', '参数错误'],
  ['2', '签名错误'],
  ['18', 'access_token 已过期'],
  ['19', 'access_token 已过期'],
  ['20', 'access_token 无效'],
  ['33', '打印机未授权'],
])

const digest = (algorithm: 'sha1' | 'md5', value: string) =>
  createHash(algorithm).update(value, 'utf8').digest('hex')

/** Feie and Xpyun sign alike. */
const userSignature = (user: string, ukey: string, time: string) =>
  digest('sha1', user + ukey + time)

const yilianyunSignature = (clientId: string, clientSecret: string, time: string) =>
  digest('md5', clientId + time + clientSecret)

const unixTime = () => String(Math.floor(Date.now() / 1000))

/** One POST, never repeated: the printer might print twice. */
async function post(url: string, contentType: string, body: string) {
  const headers = { 'Content-Type': contentType }
  const { status, text } = await httpRequest(url, {
    method: 'POST',
    headers,
    body,
    idleTimeout: 8000,
  })
  return { status, reply: readRecord(text) }
}

const postForm = (url: string, fields: Record<string, string>) =>
  post(url, 'application/x-www-form-urlencoded', new URLSearchParams(fields).toString())

const postJson = (url: string, fields: Fields) =>
  post(url, 'application/json', JSON.stringify(fields))

/** The best words for a refusal: ours, else the service's, else the bare code. */
const reasonOf = (
  code: unknown,
  messages: Map<string, string>,
  theirs: unknown,
  fallback: string,
): string => messages.get(String(code)) ?? (theirs ? String(theirs) : `${fallback} ${code ?? ''}`)

const refused = (code: unknown, error: string): CloudPrintResult => ({
  success: false,
  error,
  ...(code != null && { rawCode: code as number | string }),
})

interface Account {
  user: string
  ukey: string
  sn: string
}

async function printFeie(content: string, { user, ukey, sn }: Account, endpoints: Endpoints) {
  const stime = unixTime()
  const { status, reply } = await postForm(endpoints.feie, {
    user,
    stime,
    sig: userSignature(user, ukey, stime),
    apiname: 'Open_printMsg',
    sn,
    content,
    times: '1',
  })
  if (status !== 200) throw new Error(`HTTP ${status}`)
  if (reply.ret === 0) return { success: true, rawCode: 0 }
  return refused(reply.ret, reasonOf(reply.ret, feieMessages, reply.msg, '飞鹅错误码'))
}

async function printXpyun(content: string, { user, ukey, sn }: Account, endpoints: Endpoints) {
  const timestamp = unixTime()
  const { status, reply } = await postJson(endpoints.xprinter, {
    user,
    timestamp,
    sign: userSignature(user, ukey, timestamp),
    sn,
    content,
    copies: 1,
  })
  if (status !== 200) throw new Error(`HTTP ${status}`)
  if (reply.code === 0) return { success: true, rawCode: 0 }
  return refused(reply.code, reasonOf(reply.code, xpyunMessages, reply.msg, '芯烨错误码'))
}

interface YilianyunAccount {
  clientId: string
  clientSecret: string
  machineCode: string
}

/** The access token of each client id, with the instant at which it ends. */
const ylyTokenCache = new Map<string, { token: string; expiresAt: number }>()

export const _clearYlyTokenCache = (): void => ylyTokenCache.clear()

async function ylyAccessToken(
  { clientId, clientSecret }: YilianyunAccount,
  endpoints: Endpoints,
): Promise<string> {
  const cached = ylyTokenCache.get(clientId)
  if (cached && cached.expiresAt - Date.now() > 300_000) return cached.token

  const timestamp = unixTime()
  const { status, reply } = await postForm(endpoints.yilianyunOauth, {
    client_id: clientId,
    timestamp,
    sign: yilianyunSignature(clientId, clientSecret, timestamp),
    id: randomUUID(),
    grant_type: 'client_credentials',
    scope: 'all',
  })
  if (status !== 200) throw new Error(`oauth HTTP ${status}`)
  if (reply.error !== '0') {
    const { error, error_description } = reply
    throw new Error(reasonOf(error, yilianyunMessages, error_description, '易联云授权失败'))
  }
  const body = readRecord(reply.body)
  if (!body.access_token) throw new Error('易联云授权响应无 access_token')
  const token = String(body.access_token)
  const seconds = Number(body.expires_in) || 86_400
  ylyTokenCache.set(clientId, { token, expiresAt: Date.now() + seconds * 1000 })
  return token
}

async function printYilianyun(content: string, account: YilianyunAccount, endpoints: Endpoints) {
  const { clientId, clientSecret, machineCode } = account
  const token = await ylyAccessToken(account, endpoints)
  const timestamp = unixTime()
  const { status, reply } = await postForm(endpoints.yilianyunPrint, {
    client_id: clientId,
    access_token: token,
    machine_code: machineCode,
    content,
    origin_id: `yly${Date.now()}${randomBytes(3).toString('hex')}`,
    id: randomUUID(),
    timestamp,
    sign: yilianyunSignature(clientId, clientSecret, timestamp),
  })
  if (status !== 200) throw new Error(`HTTP ${status}`)
  const { error: code, error_description } = reply
  if (code === '0') return { success: true, rawCode: 0 }
  const tokenRefused = ['18', '19', '20'].includes(String(code))
  if (tokenRefused && ylyTokenCache.get(clientId)?.token === token) ylyTokenCache.delete(clientId)
  return refused(code, reasonOf(code, yilianyunMessages, error_description, '易联云错误码'))
}

function send(content: string, config: Fields, endpoints: Endpoints): Promise<CloudPrintResult> {
  const read = (key: string, plainKey: string) => revealSecret(config[key] ?? config[plainKey])

  switch (config.service) {
    case 'feie': {
      const account = {
        user: read('feie_user', 'user'),
        ukey: read('feie_ukey', 'ukey'),
        sn: read('feie_sn', 'sn'),
      }
      refuseMissing(account, '飞鹅配置不完整（USER/UKEY/SN）')
      return printFeie(content, account, endpoints)
    }
    case 'xprinter': {
      const account = {
        user: read('xp_user', 'user'),
        ukey: read('xp_ukey', 'ukey'),
        sn: read('xp_sn', 'sn'),
      }
      refuseMissing(account, '芯烨配置不完整（USER/UKEY/SN）')
      return printXpyun(content, account, endpoints)
    }
    case 'yilianyun': {
      const account = {
        clientId: read('yly_client_id', 'clientId'),
        clientSecret: read('yly_client_secret', 'clientSecret'),
        machineCode: read('yly_machine_code', 'machineCode'),
      }
      refuseMissing(account, '易联云配置不完整（CLIENT_ID/CLIENT_SECRET/MACHINE_CODE）')
      return printYilianyun(content, account, endpoints)
    }
    default:
      throw new Error(`未知云打印服务商: ${config.service || '(空)'}`)
  }
}

function refuseMissing(credentials: object, message: string): void {
  if (Object.values(credentials).includes('')) throw new Error(message)
}

/** Has a cloud printer print one copy of a finished text; every failure is an answer. */
export async function print(
  content: unknown,
  cloudConfig?: unknown,
  { baseUrls }: { baseUrls?: Partial<Endpoints> } = {},
): Promise<CloudPrintResult> {
  if (typeof content !== 'string' || !content) return { success: false, error: '打印内容为空' }
  const config = readRecord(cloudConfig)
  try {
    return await send(withoutCommands(content), config, { ...defaultEndpoints(), ...baseUrls })
  } catch (error) {
    log.warn(`云打印失败（静默）: ${config.service} -> ${messageOf(error)}`)
    return { success: false, error: messageOf(error) }
  }
}
