import { inspect } from 'node:util'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { isProtected } from '@/common/protectedText'
import { sendToAll } from '@/host/bridge/server'
import type { Connection } from '@/host/db/connection'
import { SECRET_MASK } from '@/host/services/payment/config'
import { onPaymentResult, stopAllPolling } from '@/host/services/payment/results'
import { initDatabase } from '@/host/services/payment/tables'
import { unprotectText } from '@/shell/protect'
import { openTestStore } from '@/testing/database'
import { startFakeRelay, type FakeRelay, type RelayFault } from '@/testing/fakes/relay'
import { fakeTimersOnly, until } from '@/testing/timers'
import { paymentGatewayHandlers } from './paymentGatewayHandler'
import { paymentHandlers } from './paymentHandler'

vi.mock('@/host/bridge/server', () => ({ sendToAll: vi.fn() }))

const {
  'payment-gateway:get-config': getConfig,
  'payment-gateway:save-config': saveConfig,
  'payment-gateway:test-connection': testConnection,
  'payment-gateway:create-order': createOrder,
  'payment-gateway:micropay': micropay,
  'payment-gateway:query-order': queryOrder,
  'payment-gateway:close-order': closeOrder,
  'payment-gateway:get-orders': getOrders,
  'payment-gateway:start-polling': startPolling,
} = paymentGatewayHandlers
const {
  'payment:refund': refund,
  'payment:query-refund': queryRefund,
  'payment:get-transactions': getTransactions,
} = paymentHandlers

let relay: FakeRelay
let db: Connection
let removeStore: () => void

beforeEach(async () => {
  relay = await startFakeRelay()
  ;({ db, remove: removeStore } = openTestStore())
  initDatabase(db)
  await saveConfig(relay.config)
  vi.mocked(sendToAll).mockClear()
})
afterEach(async () => {
  stopAllPolling()
  vi.useRealTimers()
  vi.restoreAllMocks()
  await relay.close()
  removeStore()
})

const qrOrder = { outTradeNo: 'S1', channel: 'alipay', amount: 12.5 } as const
const charge = { outTradeNo: 'S1', authCode: '134567890123456789', amount: 100 }
const giveBack = { orderNo: 'S1', refundNo: 'RF/1', totalAmount: 100, refundAmount: 30 }

const rows = () => db.prepare('SELECT * FROM online_payment_orders').all()
const storedSecret = () =>
  db.prepare('SELECT api_secret FROM payment_gateway_config').get()!.api_secret as string
const sent = (operation: string) => relay.requests.filter((each) => each.operation === operation)
const body = (reply: object): RelayFault => ({ answer: { body: JSON.stringify(reply) } })

describe('the configuration', () => {
  test('keeps its secret protected, and shows a mask that stands for it', async () => {
    expect(await getConfig()).toEqual({ ...relay.config, apiSecret: SECRET_MASK })
    expect(isProtected(storedSecret())).toBe(true)

    const form = { ...relay.config, apiSecret: SECRET_MASK, enabled: false }
    await saveConfig({ ...form, apiKey: 'another' })
    expect(await getConfig()).toEqual({ ...form, apiKey: 'another' })
    expect(await testConnection(form)).toMatchObject({
      success: true,
      merchant: { merchantName: '测试餐厅' },
      channels: { wechat: true, alipay: false },
    })
    expect(await testConnection({ ...form, apiSecret: 'typed' })).toEqual({
      success: false,
      message: '签名验证失败',
    })

    await saveConfig({ ...form, apiSecret: '' })
    expect([storedSecret(), (await getConfig())!.apiSecret]).toEqual(['', ''])
  })

  test.each(['••••••••new', 'new••••••••', '•••ne•••••w', 'new'])(
    'takes the secret that is typed into its field as %s',
    async (apiSecret) => {
      await saveConfig({ ...relay.config, apiSecret })
      expect(unprotectText(storedSecret())).toBe('new')
    },
  )

  test('protects an old plain secret at the next save, also under the mask', async () => {
    db.prepare('UPDATE payment_gateway_config SET api_secret = ?').run(relay.config.apiSecret)
    expect((await queryOrder('P1')).success).toBe(true)
    await saveConfig((await getConfig())!)
    expect(isProtected(storedSecret())).toBe(true)
    expect((await queryOrder('P1')).success).toBe(true)
  })

  test('counts a secret from another computer as none, and leaves it alone', async () => {
    const foreign = `${storedSecret().slice(0, 20)}AAAA${storedSecret().slice(24)}`
    db.prepare('UPDATE payment_gateway_config SET api_secret = ?').run(foreign)
    expect([(await getConfig())!.apiSecret, storedSecret()]).toEqual(['', foreign])
  })

  test.each([
    ['switched off', 'UPDATE payment_gateway_config SET enabled = 0'],
    ['never saved', 'DELETE FROM payment_gateway_config'],
  ])('lets nothing through while %s', async (_, sql) => {
    db.exec(sql)
    expect(await startPolling('P1')).toEqual({ success: true })
    const payments = [createOrder(qrOrder), micropay(charge), queryOrder('P1'), closeOrder('P1')]
    for (const reply of await Promise.all(payments))
      expect(reply).toEqual({ success: false, message: '在线支付未启用' })
    const message = '在线支付网关未启用'
    for (const reply of [await refund(giveBack), await queryRefund(giveBack)])
      expect(reply).toEqual({ success: false, code: 'OFFLINE', message, error: message })
    expect(relay.requests).toEqual([])
  })
})

describe('a QR order', () => {
  const announced = () => vi.mocked(sendToAll).mock.calls.map(([, result]) => result)

  test('is recorded, and polled through failures until it is paid', async () => {
    fakeTimersOnly()
    expect(await createOrder({ ...qrOrder, localOrderId: '9007199254740993' })).toMatchObject({
      success: true,
      data: { orderNo: 'P1', qrcodeUrl: 'https://pay.invalid/P1' },
    })
    expect(sent('create')[0].text).toBe(
      '{"outTradeNo":"S1","channel":"alipay","amount":12.5,"subject":"餐饮消费","body":"","deviceId":"POS001"}',
    )
    const callback = vi.fn()
    onPaymentResult('P1', callback)
    await startPolling('P1')
    await until(() => sent('query').length)

    relay.faults.set('query', { answer: 'hang up' })
    vi.advanceTimersByTime(3000)
    await until(() => sent('query').length === 2)
    expect([announced(), rows()[0].status]).toEqual([[], 'pending'])

    relay.faults.clear()
    relay.pay('P1')
    vi.advanceTimersByTime(3000)
    await until(() => announced().length)
    expect(announced()).toEqual([relay.orders[0]])
    expect(callback).toHaveBeenCalledExactlyOnceWith(relay.orders[0])
    expect(rows()).toMatchObject([
      { order_no: 'S1', local_order_id: '9007199254740993', status: 'success', trade_no: 'TP1' },
    ])
    expect([sent('query').length, vi.getTimerCount()]).toEqual([3, 0])
  })

  test('that is closed is announced by its poller, and keeps that first final status', async () => {
    fakeTimersOnly()
    await createOrder(qrOrder)
    await until(() => sent('query').length)
    expect(await closeOrder('P1')).toEqual({ success: true, message: '订单已关闭' })
    expect([sent('close')[0].text, rows()[0].status]).toEqual(['', 'closed'])
    vi.advanceTimersByTime(3000)
    await until(() => announced().length)
    expect(announced()).toMatchObject([{ orderNo: 'P1', status: 'closed' }])

    relay.orders[0].status = 'success'
    await queryOrder('P1')
    expect(rows()[0].status).toBe('closed')
  })

  test('is polled for five minutes, also over a store that a restore has closed', async () => {
    fakeTimersOnly()
    await createOrder(qrOrder)
    db.close()
    await vi.advanceTimersByTimeAsync(299_999)
    expect(vi.getTimerCount()).toBeGreaterThan(0)
    await vi.advanceTimersByTimeAsync(1)
    expect([vi.getTimerCount(), announced(), await getConfig()]).toEqual([0, [], null])
  })

  test('costs at least one fen, and has a number of its own', async () => {
    await createOrder({ ...qrOrder, amount: 0 })
    expect([relay.orders[0].amount, rows()[0].amount]).toEqual([0.01, 0.01])
    expect(await createOrder(qrOrder)).toEqual({
      success: false,
      message: expect.stringContaining('UNIQUE'),
    })
  })
})

describe('a pay code', () => {
  test.each([
    ['success', { paySuccess: true, needQuery: false }, expect.stringMatching(/T.*\.\d{3}Z$/)],
    ['pending', { paySuccess: false, needQuery: true }, null],
  ] as const)('that ends as %s is recorded so, and not polled', async (status, data, payTime) => {
    relay.outcomes.payCode = status
    expect(await micropay(charge)).toMatchObject({
      success: true,
      data: { orderNo: 'P1', channel: 'wechat', ...data },
    })
    expect(await getOrders()).toMatchObject({
      data: { records: [{ orderNo: 'P1', outTradeNo: 'S1', status, payTime, qrcodeUrl: null }] },
    })
    expect(sent('query')).toEqual([])
  })

  test('that was charged is told as charged, although its record cannot be written', async () => {
    db.pragma('query_only = ON')
    expect(await micropay(charge)).toMatchObject({ success: true, data: { paySuccess: true } })
    expect(await queryOrder('P1')).toMatchObject({ success: true, data: { status: 'success' } })
  })

  test.each<[string, RelayFault, RegExp]>([
    ['a refusal', { answer: { status: 500, body: '{"success":false}' } }, /^付款码支付失败$/],
    ['a proxy’s JSON', body({ message: 'Bad Gateway' }), /^解析响应失败: \{"message"/],
    ['a success without data', body({ success: true }), /^解析响应失败: /],
    ['a page that quotes it', { answer: { body: `<p>${charge.authCode}` } }, /^解析响应失败: <p>/],
    ['a long page', { answer: { body: charge.authCode.padStart(201) } }, /^解析响应失败: +…$/],
    ['a cut connection', { answer: 'hang up' }, /^请求失败: ./],
    ['half a reply', { answer: 'break off' }, /^请求失败: ./],
  ])('answered by %s fails in the words that the checkout knows', async (_, fault, message) => {
    const logged = vi.spyOn(console, 'error')
    relay.faults.set('micropay', fault)
    const reply = await micropay(charge)
    expect(reply).toEqual({ success: false, message: expect.stringMatching(message) })
    expect(inspect([reply, logged.mock.calls])).not.toContain(charge.authCode)
    expect([sent('micropay').length, rows()]).toEqual([1, []])
  })
})

test.each<[object, object]>([
  [{ success: true }, { success: false }],
  [{ success: 'false', data: { status: 'success' } }, { success: false }],
  [{ success: true, data: {} }, { success: true }],
])('a query answered with %j settles no record', async (answer, reply) => {
  relay.outcomes.payCode = 'pending'
  await micropay(charge)
  relay.faults.set('query', body(answer))
  expect(await queryOrder('P1')).toMatchObject(reply)
  expect(rows()[0].status).toBe('pending')
})

describe('a refund', () => {
  test('names the relay’s number where it is recorded, and is made once', async () => {
    await micropay(charge)
    relay.outcomes.refund = 'processing'
    const made = { success: true, status: 'processing', refundAmount: 30, refundTradeNo: 'R1' }
    expect(await refund(giveBack)).toEqual({ ...made, refundNo: 'RF/1' })
    expect(sent('refund')[0].text).toBe(
      '{"refundNo":"RF/1","refundAmount":30,"totalAmount":100,"reason":"","orderNo":"P1"}',
    )
    expect(await refund({ ...giveBack, refundAmount: 40 })).toMatchObject(made)
    expect(await queryRefund(giveBack)).toEqual({ ...made, refundTime: expect.any(String) })
  })

  test('of a payment without a record names the store’s number', async () => {
    relay.addPaidOrder('S1', 100)
    expect(await refund({ ...giveBack, reason: '上错菜 & 退款=全部' })).toMatchObject({
      success: true,
    })
    expect(sent('refund')[0].fields).not.toHaveProperty('orderNo')
  })

  test('tells an unknown fate, a refusal and a fault of its own apart', async () => {
    const refused = (message: unknown) => ({ success: false, message, error: message })
    const unknown = { success: false, code: 'OFFLINE', error: '原支付单不存在' }
    expect(await refund(giveBack)).toStrictEqual(unknown)
    expect(await queryRefund(giveBack)).toEqual(refused('退款单不存在'))

    await micropay(charge)
    expect(await refund({ ...giveBack, refundAmount: 101 })).toEqual(
      refused('退款金额超过可退金额'),
    )
    relay.outcomes.refund = 'failed'
    expect(await refund(giveBack)).toMatchObject({ ...refused('退款失败'), status: 'failed' })

    relay.faults.set('refund', { answer: 'hang up' }).set('queryRefund', { answer: 'hang up' })
    const lost = { ...refused(expect.stringMatching(/^请求失败: /)), code: 'OFFLINE' }
    expect([await refund(giveBack), await queryRefund(giveBack)]).toEqual([lost, lost])

    db.close()
    expect(await refund(giveBack)).toMatchObject({ success: false, code: 'LOCAL_ERROR' })
    expect(await queryRefund(giveBack)).toMatchObject({ success: false, code: 'OFFLINE' })
  })
})

test('the records are listed in pages, the newest first', async () => {
  for (let day = 1; day <= 12; day++)
    db.prepare('INSERT INTO online_payment_orders (order_no, created_at) VALUES (?, ?)').run(
      `S${day}`,
      `2026-01-${30 - day} 08:00:00`,
    )
  expect(await getOrders({ page: 0 })).toMatchObject({ data: { records: { length: 10 } } })
  expect(await getOrders({ page: 3, size: 5 })).toMatchObject({
    data: { total: 12, records: [{ outTradeNo: 'S11' }, { outTradeNo: 'S12' }] },
  })
})

test.each<[object | undefined, string[]]>([
  [undefined, ['C', 'B', 'A']],
  [{ payMethod: 'wechat', status: '' }, ['C', 'A']],
  [{ startDate: '2026-01-02', endDate: '2026-01-03' }, ['B']],
  [{ orderNo: "' OR 1 --" }, []],
  [{ limit: 1, offset: 1 }, ['B']],
])('the transactions under %j are %j', async (filter, numbers) => {
  db.exec(`INSERT INTO payment_transactions (transaction_no, order_no, pay_method, amount, created_at)
    VALUES ('A', '1', 'wechat', 1, '2026-01-01 08:00:00'), ('B', '2', 'cash', 1, '2026-01-02 08:00:00'),
           ('C', '3', 'wechat', 1, '2026-01-03 08:00:00')`)
  const { data } = await getTransactions(filter)
  expect(data!.map((row) => row.transaction_no)).toEqual(numbers)
})
