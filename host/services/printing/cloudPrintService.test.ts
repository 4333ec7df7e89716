import { mkdtempSync } from 'node:fs'
import http from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { openConnection } from '@/host/db/connection'
import { cloudAccounts, startFakeCloud } from '@/testing/fakes/cloudPrinters'
import { _clearYlyTokenCache, print } from './cloudPrintService'

const { feie, xprinter, yilianyun } = cloudAccounts
let cloud: Awaited<ReturnType<typeof startFakeCloud>>

beforeAll(async () => {
  cloud = await startFakeCloud()
})
afterAll(() => cloud.close())
beforeEach(() => {
  _clearYlyTokenCache()
  cloud.requests.length = 0
  cloud.answers.clear()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
})

const send = (config: unknown, content: unknown = '<CB>小馆</CB><BR>a+b & c') =>
  print(content, config, { baseUrls: cloud.baseUrls })
const paths = () => cloud.requests.map((request) => request.path)

test.each([
  ['feie', { apiname: 'Open_printMsg', times: '1', sn: '316500001' }],
  ['xprinter', { copies: 1, sn: '20X0001' }],
  ['yilianyun', { machine_code: '4004000001', access_token: 'token-1' }],
] as const)('%s prints a signed text, and no secret leaves the host', async (service, fields) => {
  expect(await send(cloudAccounts[service])).toEqual({ success: true, rawCode: 0 })
  const content = '<CB>小馆</CB><BR>a+b & c'
  expect(cloud.requests.at(-1)!.fields).toMatchObject({ content, ...fields })
  expect(JSON.stringify(cloud.requests)).not.toMatch(/feie-key|xp-key|yly-secret|terminal-key/)
})

test('the database protects secrets once, and they still sign', async () => {
  vi.stubEnv('MENSARO_DATA_DIR', mkdtempSync(join(tmpdir(), 'mensaro-cloud-')))
  const db = openConnection(':memory:')
  const protect = (json: string) =>
    db.prepare('SELECT protect_cloud_config(?) AS json').get<{ json: string }>(json)!.json
  const stored = protect(JSON.stringify(feie))
  expect(stored).not.toContain('feie-key')
  expect(JSON.parse(stored).feie_sn).toBe('316500001')
  expect(protect(stored)).toBe(stored)
  expect(protect('{"type":"usb"}')).toBe('{"type":"usb"}')
  expect(await send(stored)).toMatchObject({ success: true })

  const broken = { ...feie, feie_ukey: JSON.parse(stored).feie_ukey.slice(0, -8) }
  expect(await send(broken)).toEqual({ success: false, error: '飞鹅配置不完整（USER/UKEY/SN）' })
})

test.each([
  ['an empty text, before anything else', { service: 'x' }, '', '打印内容为空'],
  ['an unknown service', { service: 'x' }, 'text', '未知云打印服务商: x'],
  ['no configuration', undefined, 'text', '未知云打印服务商: (空)'],
  [
    'a blank credential, which the unprefixed name does not replace',
    { ...xprinter, xp_user: '', user: 'owner' },
    'text',
    '芯烨配置不完整（USER/UKEY/SN）',
  ],
])('refuses %s', async (_what, config, content, error) => {
  expect(await send(config, content)).toEqual({ success: false, error })
  expect(cloud.requests).toEqual([])
})

test('an unprefixed credential stands in for an absent one', async () => {
  const { feie_user: user, ...rest } = feie
  expect(await send({ ...rest, user })).toMatchObject({ success: true })
})

test.each([
  ['feie', '/Api/Open/', { ret: '0' }, '飞鹅错误码 0', '0'],
  ['feie', '/Api/Open/', { ret: 1002, msg: 'sn' }, '打印机序列号不存在', 1002],
  ['feie', '/Api/Open/', 'no JSON', '飞鹅错误码 ', undefined],
  ['xprinter', '/api/openapi/xprinter/print', { code: 99, msg: '缺纸' }, '缺纸', 99],
  ['yilianyun', '/print/index', { error: 0 }, '易联云错误码 0', 0],
  ['yilianyun', '/oauth/oauth', 'no JSON', '易联云授权失败 ', undefined],
  ['yilianyun', '/oauth/oauth', { error: '0' }, '易联云授权响应无 access_token', undefined],
] as const)('%s: %s answering %o is a failure', async (service, path, reply, error, rawCode) => {
  const body = typeof reply === 'string' ? reply : JSON.stringify(reply)
  cloud.answers.set(path, { body })
  const result = { success: false, error, ...(rawCode !== undefined && { rawCode }) }
  expect(await send(cloudAccounts[service])).toEqual(result)
})

test('an HTTP failure is named', async () => {
  cloud.answers.set('/Api/Open/', { status: 502, body: '{"ret":0}' })
  cloud.answers.set('/oauth/oauth', { status: 500, body: '' })
  expect(await send(feie)).toEqual({ success: false, error: 'HTTP 502' })
  expect(await send(yilianyun)).toEqual({ success: false, error: 'oauth HTTP 500' })
})

test('a Yilianyun token is kept until five minutes before its end', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  cloud.answers.set('/oauth/oauth', { body: '{"error":"0","body":{"access_token":"token-0"}}' })
  cloud.answers.set('/print/index', { body: '{"error":"0"}' })
  await send(yilianyun)
  vi.advanceTimersByTime((86_400 - 301) * 1000)
  await send(yilianyun)
  expect(paths()).toEqual(['/oauth/oauth', '/print/index', '/print/index'])
  vi.advanceTimersByTime(2000)
  await send(yilianyun)
  expect(paths().slice(3)).toEqual(['/oauth/oauth', '/print/index'])
})

test.each([
  ['18', 'access_token 已过期'],
  ['20', 'access_token 无效'],
])(
  'a Yilianyun token refused with %s is forgotten, so the next print signs in anew',
  async (code, error) => {
    await send(yilianyun)
    cloud.answers.set('/print/index', { body: JSON.stringify({ error: code }) })
    expect(await send(yilianyun)).toMatchObject({ success: false, error })
    cloud.answers.clear()
    expect(await send(yilianyun)).toMatchObject({ success: true })
    expect(paths().slice(-2)).toEqual(['/oauth/oauth', '/print/index'])
  },
)

test('a service that falls silent is given up', async () => {
  cloud.answers.set('/Api/Open/', 'silence')
  const request = http.request as (url: string, options: http.RequestOptions) => http.ClientRequest
  const hasty = (url: string, options: http.RequestOptions) =>
    request(url, { ...options, timeout: options.timeout! / 100 })
  vi.spyOn(http, 'request').mockImplementation(hasty as typeof http.request)
  expect(await send(feie)).toEqual({ success: false, error: '请求超时' })
})
