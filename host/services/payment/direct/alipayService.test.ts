import { sign, verify } from 'node:crypto'
import { afterAll, expect, test } from 'vitest'
import { makeKeys, startFakeProvider, type ProviderRequest } from '@/testing/fakes/paymentProvider'
import { AlipayService } from './alipayService'

const [merchant, alipay] = [makeKeys(), makeKeys()]

const parametersOf = ({ url }: ProviderRequest) =>
  Object.fromEntries(new URL(url, 'http://host').searchParams)

const provider = await startFakeProvider((request) => {
  const { sign, ...signed } = parametersOf(request)
  const names = Object.keys(signed).filter((name) => signed[name])
  const text = names.sort().map((name) => `${name}=${signed[name]}`)
  const digest = signed.sign_type === 'RSA2' ? 'sha256' : 'sha1'
  const signature = Buffer.from(sign, 'base64')
  return (
    request.method === 'POST' &&
    verify(digest, Buffer.from(text.join('&')), merchant.publicKey, signature)
  )
})
afterAll(provider.close)

const config = {
  appId: '2021',
  privateKey: merchant.privateKey,
  alipayPublicKey: alipay.publicKey,
  gatewayUrl: `${provider.origin}/gateway.do`,
}
const client = new AlipayService(config)

function answer(method: string, record: object) {
  provider.reply = { body: JSON.stringify({ [`alipay_trade_${method}_response`]: record }) }
}

test.each<[string, () => Promise<object>, string, object, object | undefined]>([
  [
    'precreate',
    () => client.createOrder({ orderNo: 'S1', amount: 0.1 + 0.2, body: '面 & 汤+1' }),
    '{"out_trade_no":"S1","total_amount":"0.30","subject":"餐饮订单","body":"面 & 汤+1","timeout_express":"10m"}',
    { qr_code: 'code', out_trade_no: 'S1' },
    { orderNo: 'S1', qrcodeUrl: 'code', tradeNo: 'S1' },
  ],
  [
    'query',
    () => client.queryOrder('S1'),
    '{"out_trade_no":"S1"}',
    {
      trade_no: 'T1',
      trade_status: 'TRADE_FINISHED',
      total_amount: '10.50',
      send_pay_date: 'noon',
    },
    { orderNo: 'S1', tradeNo: 'T1', status: 'success', paidAmount: 10.5, payTime: 'noon' },
  ],
  [
    'query',
    () => client.queryOrder('S2'),
    '{"out_trade_no":"S2"}',
    { code: '40004' },
    { orderNo: 'S2', status: 'not_exist' },
  ],
  ['close', () => client.closeOrder('S1'), '{"out_trade_no":"S1"}', {}, undefined],
  [
    'refund',
    () => client.refund({ orderNo: 'S1', refundNo: 'R1', totalAmount: 20, refundAmount: 10 }),
    '{"out_trade_no":"S1","refund_amount":"10.00","out_request_no":"R1","refund_reason":"用户退款"}',
    { refund_fee: '10.00', trade_no: 'T1' },
    { refundNo: 'R1', refundAmount: 10, tradeNo: 'T1' },
  ],
  [
    'fastpay.refund.query',
    () => client.queryRefund('R1'),
    '{"out_request_no":"R1"}',
    { refund_amount: '10.00', refund_status: 'REFUND_SUCCESS' },
    { refundNo: 'R1', refundAmount: 10, status: 'REFUND_SUCCESS' },
  ],
])('alipay.trade.%s (%#)', async (method, call, content, reply, data) => {
  answer(method.replaceAll('.', '_'), { code: '10000', ...reply })
  expect(await call()).toEqual({ success: true, data })
  const sent = parametersOf(provider.requests.at(-1)!)
  expect(sent).toMatchObject({ method: `alipay.trade.${method}`, biz_content: content })
  expect(sent.notify_url).toBe(method === 'precreate' ? '' : undefined)
})

test.each([
  ['close', { code: '40004', msg: 'Business Failed', sub_msg: '交易不存在' }, '交易不存在'],
  ['close', { code: '20000' }, '关闭订单失败'],
  ['query', { code: '10000' }, '应答中缺少 alipay_trade_close_response'],
])('a close that gets the %s reply %j fails', async (method, reply, error) => {
  answer(method, reply)
  expect(await client.closeOrder('S1')).toEqual({ success: false, error, action: '关闭订单' })
})

test('an amount that is no number is not sent', async () => {
  answer('precreate', { code: '10000' })
  expect((await client.createOrder({ orderNo: 'S1', amount: NaN })).success).toBe(false)
})

test('a refund without its request fails outright', async () => {
  await expect(client.refund(undefined!)).rejects.toThrow(TypeError)
})

test('the sandbox and the older digest are used where they are configured', async () => {
  const sandboxGatewayUrl = `${provider.origin}/sandbox/gateway.do`
  const older = new AlipayService({ ...config, signType: 'RSA', sandbox: true, sandboxGatewayUrl })
  answer('close', { code: '10000' })
  expect(await older.closeOrder('S1')).toEqual({ success: true })
  expect(provider.requests.at(-1)!.url).toMatch(/^\/sandbox\/gateway\.do\?.*sign_type=RSA&/)
})

test('a notification counts only with Alipay’s signature over its fields', () => {
  const text = Buffer.from('A=1&b=支付&c=0')
  const signature = sign('sha256', text, alipay.privateKey).toString('base64')
  const fields = Object.freeze({ b: '支付', a: '', c: 0, A: 1, sign: signature, sign_type: 'RSA2' })
  expect(client.verifyCallback(fields, signature)).toBe(true)
  expect(client.verifyCallback({ ...fields, A: 2 }, signature)).toBe(false)
  expect(new AlipayService().verifyCallback(fields, signature)).toBe(false)
})
