/*
 * Drives the payment client against a local fake provider, and checks both what the client
 * returned and what the provider received. The provider is handed a signature check that rebuilds
 * the signed text apart from the client's own signing code. Tests that need an answer put it in
 * `provider.reply` before the call and read `provider.requests` after it. Both are shared by the
 * whole file, as is the spy on the console, so the tests depend on running one after another.
 */
import { createCipheriv, createHash, sign, verify } from 'node:crypto'
import { inspect } from 'node:util'
import { afterAll, beforeEach, describe, expect, test, vi } from 'vitest'
import {
  makeCertificate,
  makeKeys,
  startFakeProvider,
  type ProviderRequest,
} from '@/testing/fakes/paymentProvider'
import { WechatPayService } from './wechatPayService'
import { WechatPayV3Signer } from './wechatPayV3Signer'
import { xmlToObject } from './wechatXml'

/**
 * The merchant's key signs requests and the platform's signs replies and notifications, so a
 * mix-up of the two sides fails verification.
 */
const [merchant, platform] = [makeKeys(), makeKeys()]
const certificate = makeCertificate(platform.privateKey, 2120)
const apiV3Key = 'k'.repeat(32)

/**
 * Sorts the names, leaves out `sign` and empty values, and appends the key: total_fee 1999, an
 * empty attach and appid wx1 give `appid=wx1&total_fee=1999&key=v2-key`, whose MD5 in capitals is
 * the signature.
 */
function signV2(fields: Record<string, string>, key = 'v2-key'): string {
  const names = Object.keys(fields).filter((name) => name !== 'sign' && fields[name])
  const text = names.sort().map((name) => `${name}=${fields[name]}&`)
  return createHash('md5')
    .update(`${text.join('')}key=${key}`)
    .digest('hex')
    .toUpperCase()
}

function isSigned({ method, url, headers, body }: ProviderRequest): boolean {
  if (!url.startsWith('/v3/')) return xmlToObject(body).sign === signV2(xmlToObject(body))
  // A header of another form leaves the list empty: the signature becomes an empty text, and
  // `verify` answers false instead of throwing.
  const [, nonce, timestamp, signature = ''] =
    /^WECHATPAY2-SHA256-RSA2048 mchid="1900",serial_no="AB12",nonce_str="([A-Za-z0-9]{32})",timestamp="(\d{10})",signature="(.+)"$/.exec(
      headers.authorization ?? '',
    ) ?? []
  // Every part ends in a newline, the body too, so a GET without a body ends in two.
  const message = Buffer.from(`${method}\n${url}\n${timestamp}\n${nonce}\n${body}\n`)
  return verify('sha256', message, merchant.publicKey, Buffer.from(signature, 'base64'))
}

const provider = await startFakeProvider(isSigned)
afterAll(provider.close)

const log = vi.spyOn(console, 'log')
beforeEach(() => {
  provider.requests.length = 0
  log.mockClear()
})

const account = { appId: 'wx1', mchId: '1900', apiBaseUrl: provider.origin }
const v3 = { ...account, apiV3Key, serialNo: 'AB12', privateKey: merchant.privateKey }
const v2 = { ...account, apiKey: 'v2-key', useV3: false }

/**
 * In floating point 19.99 * 100 is 1998.9999999999998, so the 1999 expected below fails if the
 * client cuts off decimals instead of rounding.
 */
const order = { orderNo: 'S1', amount: 19.99 }
const giveBack = { orderNo: 'S1', refundNo: 'R1', totalAmount: 19.99, refundAmount: 5 }

const signedHeaders = (body: string) => ({
  'wechatpay-timestamp': '1767600000',
  'wechatpay-nonce': 'n',
  'wechatpay-signature': sign(
    'sha256',
    Buffer.from(`1767600000\nn\n${body}\n`),
    platform.privateKey,
  ).toString('base64'),
})

/**
 * Puts the 16-byte tag behind the encrypted text, where `decryptAES256GCM` cuts it off again.
 */
function encrypt(text: string): string {
  const cipher = createCipheriv('aes-256-gcm', apiV3Key, '123456789012')
  cipher.setAAD(Buffer.from('certificate'))
  return Buffer.concat([cipher.update(text), cipher.final(), cipher.getAuthTag()]).toString(
    'base64',
  )
}

type Call = (client: WechatPayService) => Promise<object>

describe('version 3', () => {
  // Each row holds the request line, the call, the body sent, the provider's answer and the
  // expected data. The order number `S|1/` must arrive as `S%7C1%2F`, or its slash would split the
  // path. In the same row a payer_total of 0 yields to the total, so 1999 fen are read as 19.99.
  test.each<[string, Call, string, object | undefined, object | undefined]>([
    [
      'POST /v3/pay/transactions/native',
      (client) => client.createOrder(order),
      '{"appid":"wx1","mchid":"1900","description":"餐饮订单","out_trade_no":"S1","notify_url":"","amount":{"total":1999,"currency":"CNY"}}',
      { code_url: 'code' },
      { orderNo: 'S1', qrcodeUrl: 'code' },
    ],
    [
      'GET /v3/pay/transactions/out-trade-no/S%7C1%2F?mchid=1900',
      (client) => client.queryOrder('S|1/'),
      '',
      { transaction_id: 'T1', trade_state: 'REFUND', amount: { payer_total: 0, total: 1999 } },
      { orderNo: 'S|1/', tradeNo: 'T1', status: 'refunded', paidAmount: 19.99 },
    ],
    [
      'POST /v3/pay/transactions/out-trade-no/S1/close',
      (client) => client.closeOrder('S1'),
      '{"mchid":"1900"}',
      undefined,
      undefined,
    ],
    [
      'POST /v3/refund/domestic/refunds',
      (client) => client.refund(giveBack),
      '{"out_trade_no":"S1","out_refund_no":"R1","reason":"用户退款","amount":{"refund":500,"total":1999,"currency":"CNY"}}',
      { status: 'PROCESSING', refund_id: '5' },
      { refundNo: 'R1', status: 'PROCESSING', refundId: '5' },
    ],
    [
      'GET /v3/refund/domestic/refunds/R1',
      (client) => client.queryRefund('R1'),
      '',
      { status: 'SUCCESS', amount: { refund: 500 } },
      { refundNo: 'R1', status: 'SUCCESS', refundAmount: 5 },
    ],
  ])('%s', async (line, call, sent, reply, data) => {
    provider.reply = { body: JSON.stringify(reply) }
    // `toEqual` passes over undefined properties, so the rows need not list a missing payTime.
    expect(await call(new WechatPayService(v3))).toEqual({ success: true, data })
    const [{ method, url, body }] = provider.requests
    expect([`${method} ${url}`, body]).toEqual([line, sent])
  })

  test.each([
    [400, '{"code":"PARAM_ERROR","message":"参数错误"}', '参数错误'],
    [502, '<html>', 'V3请求失败'],
    [200, '{}', '未获取到支付二维码'],
  ])('%i with %s is a failure', async (status, body, error) => {
    provider.reply = { status, body }
    const reply = await new WechatPayService(v3).createOrder(order)
    expect(reply).toEqual({ success: false, error, action: '创建订单(V3)' })
  })

  test('a refund without its request fails outright, and nothing is sent', async () => {
    // `refundV3` takes the request apart before `attempt` starts, so the error rejects the promise
    // instead of becoming a failed result.
    await expect(new WechatPayService(v3).refund(undefined!)).rejects.toThrow(TypeError)
    expect(provider.requests).toEqual([])
  })

  test('the downloaded certificate verifies notifications, and replies as they came', async () => {
    const client = new WechatPayService(v3)
    const notification = { id: '1', summary: '支付成功' }
    const headers = signedHeaders(JSON.stringify(notification))
    provider.reply = { status: 500 }
    // A failed download is logged, not thrown, so `init` succeeds while the client still has no
    // platform key.
    expect(await client.init()).toEqual({ success: true })
    expect(client.verifyCallback(notification, headers)).toBe(false)

    const secret = { associated_data: 'certificate', nonce: '123456789012' }
    const data = [{ encrypt_certificate: { ...secret, ciphertext: encrypt(certificate) } }]
    provider.reply = { body: JSON.stringify({ data }) }
    // With the key still missing, a second `init` downloads again.
    await client.init()
    expect(client.verifyCallback(notification, headers)).toBe(true)
    expect(client.verifyCallback({ ...notification, id: '2' }, headers)).toBe(false)
    expect(client.verifyCallback(notification, { ...headers, 'wechatpay-nonce': '' })).toBe(false)

    // Parsing this text and writing it again would drop its spaces and the escape of the slash, so
    // its signature holds only for the text as received.
    const body = '{ "code_url": "a\\/b" }'
    // The matching signature comes first: the log is not cleared between the passes, so in reverse
    // order the earlier warning would still be there when none is expected.
    for (const [signed, warns] of [[body, false] as const, ['{}', true] as const]) {
      provider.reply = { body, headers: signedHeaders(signed) }
      expect((await client.createOrder(order)).success).toBe(true)
      expect(inspect(log.mock.calls).includes('[WARN] [WechatPayService] V3应答验签失败')).toBe(
        warns,
      )
    }
  })

  // Without headers even a version 3 client takes the version 2 check, which refuses because this
  // account has no apiKey.
  test('a notification without headers cannot be signed with the missing key', () => {
    const forged = { out_trade_no: 'S1', result_code: 'SUCCESS' }
    expect(new WechatPayService(v3).verifyCallback({ ...forged, sign: signV2(forged, '') })).toBe(
      false,
    )
  })

  test.each([
    [{ appId: 'wx1', serialNo: '' }, '缺少必需的配置字段: mchId, apiV3Key, serialNo, privateKey'],
    [{ ...v3, privateKey: 'MIIE' }, '私钥格式不正确，需要PEM格式'],
    [{ ...v3, useV3: false }, '缺少必需的配置字段: apiKey'],
  ])('an unusable configuration is named (%#)', async (config, error) => {
    const client = new WechatPayService(config)
    expect(await client.init()).toEqual({ success: false, error, action: '初始化' })
    expect(client.initialized).toBe(false)
  })
})

describe('version 2', () => {
  const client = new WechatPayService(v2)
  // `fields` come last, so an element repeated in them replaces the one given here.
  const granted = (fields: string) => ({
    body: `<?xml version="1.0"?>\n<xml>\n <return_code>SUCCESS</return_code>
      <result_code><![CDATA[SUCCESS]]></result_code>${fields}\n</xml>`,
  })

  test('an order is sent as signed XML, whose fields no subject can change', async () => {
    provider.reply = granted('<code_url><![CDATA[a?b&amp;c]]></code_url><prepay_id>007</prepay_id>')
    // The subject tries to close its CDATA section and add a total_fee of its own; it must come
    // back as plain text beside the true 1999.
    const subject = '面]]></body><total_fee>1</total_fee>'
    expect(await client.createOrder({ ...order, subject })).toEqual({
      success: true,
      data: { orderNo: 'S1', qrcodeUrl: 'a?b&amp;c', tradeNo: '007' },
    })
    const [{ url, body }] = provider.requests
    expect(url).toBe('/pay/unifiedorder')
    expect(body).toMatch(/^<xml><appid><!\[CDATA\[wx1]]><\/appid>.*<notify_url><!\[CDATA\[]]>/)
    expect(xmlToObject(body)).toMatchObject({ body: subject, total_fee: '1999' })
  })

  // The 28 digits go far beyond 2^53, up to which a number is exact. Of the two trade_state
  // elements the last one counts.
  test('a transaction’s number keeps every digit', async () => {
    const tradeNo = '4200001234202601051234567891'
    provider.reply = granted(`<transaction_id>${tradeNo}</transaction_id><total_fee>1999</total_fee>
      <trade_state>NOTPAY</trade_state><trade_state>SUCCESS</trade_state>`)
    expect(await client.queryOrder('S1')).toEqual({
      success: true,
      data: { orderNo: 'S1', tradeNo, status: 'success', paidAmount: 19.99 },
    })
  })

  test.each<[string, string, Call]>([
    ['创建订单(V2)', '订单已支付', (client) => client.createOrder(order)],
    ['关闭订单(V2)', '订单已支付', (client) => client.closeOrder('S1')],
    ['申请退款(V2)', 'V2退款需要商户证书，请使用V3版本', (client) => client.refund(giveBack)],
    ['查询退款(V2)', '请使用V3版本查询退款', (client) => client.queryRefund('R1')],
  ])('%s fails with %s', async (action, error, call) => {
    // The two order calls read this refusal; the two refund calls fail before anything is sent.
    provider.reply = granted(
      '<result_code>FAIL</result_code><err_code_des>订单已支付</err_code_des>',
    )
    expect(await call(client)).toEqual({ success: false, error, action })
  })

  test('a notification counts only with its own signature', () => {
    const fields = { total_fee: '1999', attach: '', appid: 'wx1' }
    const sign = signV2(fields)
    // `verifyCallbackV2` deletes `sign` from the object it is given, so each attempt has an object
    // of its own.
    const tried = [{ ...fields, sign }, { ...fields, sign, total_fee: '1' }, fields]
    expect(tried.map((each) => client.verifyCallback(each))).toEqual([true, false, false])
  })
})

describe('the signer', () => {
  test('hides a field for the holder of a certificate', () => {
    const hidden = WechatPayV3Signer.encryptOAEP('王芳', certificate)
    expect(WechatPayV3Signer.decryptOAEP(hidden, platform.privateKey)).toBe('王芳')
    expect(() => WechatPayV3Signer.decryptOAEP(hidden, merchant.privateKey)).toThrow(/^解密失败: /)
  })

  test('decrypts nothing that was changed', () => {
    // The text was encrypted with `certificate` as its associated data, so asking with
    // `transaction` breaks the tag.
    expect(() =>
      WechatPayV3Signer.decryptAES256GCM('transaction', '123456789012', encrypt('a'), apiV3Key),
    ).toThrow(/^AES-256-GCM解密失败: /)
  })

  test('tells a valid certificate from an expired one, and from none', () => {
    const expired = makeCertificate(platform.privateKey, 2021)
    expect([certificate, expired, 'text'].map(WechatPayV3Signer.validateCertificate)).toMatchObject(
      [
        { valid: true, info: { serialNumber: '1ABC', subject: 'CN=Platform' } },
        { valid: false, info: { validTo: '2021-01-01T00:00:00.000Z' } },
        { valid: false, error: expect.any(String) },
      ],
    )
  })
})
