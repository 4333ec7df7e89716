/*
 * Tests payments by QR code and by scanned barcode against a fake gateway, on a fake clock and
 * with a database of its own for each test. The page's bridge is replaced so that gateway calls
 * reach the fake, whose orders are changed by hand as a customer would. Payments that count end up
 * in `paid`, and what the staff are told in `told`. Time moves only through `wait`, so the tests
 * can stop just before or after a limit.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, type EffectScope } from 'vue'
import type { PaymentResult } from '@/host/bridge/events'
import type { Connection } from '@/host/db/connection'
import { openPageBridge } from '@/testing/pageBridge'
import { hearWarnings } from '@/testing/warnings'
import { useBarcodePayment } from './useBarcodePayment'
import type { PaidOnline } from './useCheckout'
import { useQrPayment } from './useQrPayment'

/**
 * Vitest moves `vi.mock` above the imports, so what its factories use has to be created in
 * `vi.hoisted`.
 */
const told = vi.hoisted(() => [] as string[])
const answer = vi.hoisted(() => ({ confirm: async (): Promise<unknown> => 'confirm' }))
vi.mock('element-plus', () => {
  const tell = (said: string | { message: string }) =>
    void told.push(typeof said === 'string' ? said : said.message)
  return {
    ElMessage: { success: tell, warning: tell, error: tell, info: tell },
    ElMessageBox: { confirm: () => answer.confirm(), close: () => {} },
  }
})
hearWarnings((message) => told.push(message))
vi.mock('qrcode', () => ({ toDataURL: async (text: string) => `picture of ${text}` }))

type Status = PaymentResult['status']

/** A payment gateway that knows only what its customers do. */
const gateway = {
  orders: new Map<string, { outTradeNo: string; status: Status }>(),
  refusal: '',
  charge: {} as object,
  delay: 0,
  /** It takes orders, and then answers nothing more. */
  silent: false,
  push: (() => {}) as (result: PaymentResult) => void,
  set(orderNo: string, status: Status) {
    gateway.orders.get(orderNo)!.status = status
  },
}

/**
 * The timer is a fake one, so even a delay of 0 is answered only once `wait` moves the clock.
 */
const after = <T>(reply: T) =>
  new Promise<T>((resolve) => setTimeout(() => resolve(reply), gateway.delay))

function open({ outTradeNo }: { outTradeNo: string }) {
  // Orders are numbered from P1 in each test, because `beforeEach` clears the map; the tests name
  // them by that.
  const orderNo = `P${gateway.orders.size + 1}`
  gateway.orders.set(orderNo, { outTradeNo, status: 'pending' })
  return orderNo
}

const paymentGateway = {
  createOrder: (order: { outTradeNo: string }) => {
    if (gateway.refusal) return after({ success: false, message: gateway.refusal })
    const orderNo = open(order)
    return after({ success: true, data: { orderNo, qrcodeUrl: orderNo } })
  },
  micropay: (order: { outTradeNo: string }) => {
    // Checked at the very moment of the charge: the record has to be in the store before money can
    // move, or a charge that breaks off would leave no trace.
    expect(chargesUnderWay()).toEqual([order.outTradeNo])
    return gateway.refusal
      ? after({ success: false, message: gateway.refusal })
      : after({ success: true, data: { orderNo: open(order), ...gateway.charge } })
  },
  queryOrder: async (orderNo: string) => {
    // This promise stays open for good, so only a time limit of the caller can end the wait.
    if (gateway.silent) await new Promise(() => {})
    return { success: true, data: { orderNo, status: gateway.orders.get(orderNo)!.status } }
  },
  closeOrder: async (orderNo: string) => {
    if (gateway.silent) await new Promise(() => {})
    const order = gateway.orders.get(orderNo)!
    if (order.status === 'success') return { success: false, message: '订单已支付' }
    order.status = 'closed'
    return { success: true }
  },
}

let db: Connection
const chargesUnderWay = () =>
  db
    .prepare('SELECT key FROM unfinished_work')
    .all<{ key: string }>()
    .map(({ key }) => key)

let scope: EffectScope
let paid: PaidOnline[]

beforeEach(() => {
  vi.useFakeTimers()
  db = openPageBridge()
  // Taken out before `window` is replaced. With `window` as `globalThis`, the global `mensaro`
  // below is also found as `window.mensaro`.
  const bridge = window.mensaro.db
  vi.stubGlobal('window', globalThis)
  vi.stubGlobal('mensaro', {
    db: bridge,
    paymentGateway,
    customerScreen: { getStatus: async () => ({ success: false }) },
    events: {
      // Only the listener registered last is kept, whatever the event's name, so a push reaches
      // that one alone.
      on: (_: string, listener: (delivery: object, result: PaymentResult) => void) => {
        gateway.push = (result) => listener({}, result)
      },
    },
  })
  Object.assign(gateway, { refusal: '', charge: {}, delay: 0, silent: false })
  gateway.orders.clear()
  answer.confirm = async () => 'confirm'
  told.length = 0
  unclear = 0
  paid = []
  scope = effectScope()
})
afterEach(() => {
  // The scope takes the place of a component; stopping it runs the cleanups that the composables
  // have registered in it.
  scope.stop()
  vi.useRealTimers()
})

/**
 * The async form also lets promises settle between timers, so `wait(0)` is enough to let a pushed
 * result be handled.
 */
const wait = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)

async function showCode() {
  const payment = scope.run(() => useQrPayment('wechat', 58, (each) => paid.push(each)))!
  await wait(0.01)
  return payment
}

test('a payment that is polled, pushed and confirmed counts once', async () => {
  const { status, reportPaid } = await showCode()
  gateway.set('P1', 'success')
  // A push for another order must change nothing, though P1 is already paid at the gateway.
  gateway.push({ orderNo: 'P9', status: 'success' })
  await wait(0)
  expect(status.value).toBe('pending')
  gateway.push({ orderNo: 'P1', status: 'success' })
  await wait(0)
  // Success is shown before it is counted. `reportPaid` counts it early, and the 5 seconds after
  // that would bring to light a second count.
  expect([status.value, paid]).toEqual(['success', []])
  reportPaid()
  await wait(5)
  const { outTradeNo } = gateway.orders.get('P1')!
  const payment = { outTradeNo, platformOrderNo: 'P1' }
  expect(paid).toEqual([{ channel: 'wechat', amount: 58, payment }])
})

// A push only gives a reason to ask. Whatever it claims, the status shown is the one that the
// gateway's query gives.
test.each<[Status, Status]>([
  ['success', 'pending'],
  ['closed', 'pending'],
  ['pending', 'success'],
])('pushed as %s, a payment is what the query says: %s', async (pushed, known) => {
  const { status } = await showCode()
  gateway.set('P1', known)
  gateway.push({ orderNo: 'P1', status: pushed })
  await wait(0)
  expect(status.value).toBe(known)
})

test.each<[string, Status, string]>([
  ['takes a payment of the last moment', 'success', '支付成功！'],
  ['closes the order', 'closed', '订单已超时'],
])('the end of the time %s', async (_, status, message) => {
  await showCode()
  // The payment is made just before the time runs out, which happens within the 3 seconds that
  // follow.
  await wait(299.9)
  if (status === 'success') gateway.set('P1', status)
  await wait(3)
  expect(gateway.orders.get('P1')!.status).toBe(status)
  expect(told).toEqual([message])
  expect(paid).toHaveLength(status === 'success' ? 1 : 0)
})

test('a status that is not known is waited out', async () => {
  const { status } = await showCode()
  gateway.set('P1', 'paying' as Status)
  await wait(4)
  expect([status.value, told]).toEqual(['pending', []])
  gateway.set('P1', 'success')
  await wait(5)
  expect(paid).toHaveLength(1)
})

test('leaving closes what could still take money, and forgets no payment', async () => {
  gateway.delay = 500
  // With answers taking half a second, the page is left before it knows the order's number. The
  // order must be closed once the number arrives.
  const creating = await showCode()
  creating.leave()
  await wait(1)
  expect([gateway.orders.get('P1')!.status, creating.status.value]).toEqual(['closed', 'closed'])

  const waiting = await showCode()
  await wait(1)
  // Paid, but not yet noticed by the page: closing is refused, and so the payment is found and
  // counted.
  gateway.set('P2', 'success')
  waiting.leave()
  await wait(1)
  expect(paid).toMatchObject([{ payment: { platformOrderNo: 'P2' } }])
  // By now the next guest may be paying, and would seem to have done so.
  expect(told).toEqual([])

  const succeeded = await showCode()
  await wait(1)
  gateway.set('P3', 'success')
  gateway.push({ orderNo: 'P3', status: 'success' })
  await wait(0)
  // Here the success is known but not yet counted, and leaving has to count it at once, without
  // any wait.
  succeeded.leave()
  expect(paid).toHaveLength(2)
})

/** What the staff have to look up, once nobody knows about an order. */
const numbersOf = (orderNo: string) =>
  `。商户订单号：${gateway.orders.get(orderNo)!.outTradeNo}，金额：¥58.00`

test('a code that a silent line leaves open is told with its number', async () => {
  const { leave } = await showCode()
  gateway.silent = true
  leave()
  // Neither closing nor asking is answered, so both have to give up within this time before the
  // staff can be warned.
  await wait(20)
  const warning = '支付订单关闭失败，顾客二维码可能仍有效，请人工核对是否收到付款'
  expect(told).toEqual([warning + numbersOf('P1')])
})

test('a refused code can be asked for again, under a new number', async () => {
  gateway.refusal = '在线支付未启用'
  const { status, error, create } = await showCode()
  expect([status.value, error.value]).toEqual(['refused', '在线支付未启用'])
  gateway.refusal = ''
  void create()
  await wait(0.01)
  expect(status.value).toBe('pending')
})

// The attempt to close decides. A pending order can be closed, so the money came some other way
// and `payment` is null; a paid one can't, and its number is kept.
test.each<[string, Status, PaidOnline['payment'] | object]>([
  ['what the gateway never saw has no payment there', 'pending', null],
  ['what it refuses to close may be one', 'success', { platformOrderNo: 'P1' }],
])('confirmed by hand: %s', async (_, known, payment) => {
  const { confirmByHand } = await showCode()
  gateway.set('P1', known)
  await confirmByHand()
  expect(paid).toEqual([
    expect.objectContaining({ payment: payment && expect.objectContaining(payment) }),
  ])
})

/**
 * Counts calls of the callback that `useBarcodePayment` gets for a charge whose outcome stays
 * unknown.
 */
let unclear = 0

async function scan(code = '134567890123456789') {
  const payment = scope.run(() =>
    useBarcodePayment(
      { orderNo: 'N1', channel: 'wechat', amount: 58, body: '外带' },
      (each) => paid.push(each),
      () => unclear++,
    ),
  )!
  // The spaces have to be trimmed, and the second submit, sent before the first is answered, must
  // not charge again.
  payment.barcodeInput.value = ` ${code} `
  void payment.handleBarcodeSubmit()
  void payment.handleBarcodeSubmit()
  await wait(0.01)
  return payment
}

test('a scanned code is charged once, in the channel that it belongs to', async () => {
  gateway.charge = { paySuccess: true, channel: 'alipay' }
  await scan('123456789012345')
  // The first submit refuses 15 digits and empties the field, so the second finds nothing in it.
  expect(told).toEqual(['付款码格式不正确，请重新扫描', '请输入或扫描付款码'])
  await scan()
  // The charge was asked for as wechat, but the gateway's answer names the channel that is booked.
  expect(paid).toMatchObject([{ channel: 'alipay', payment: { platformOrderNo: 'P1' } }])
  expect(gateway.orders.size).toBe(1)
  expect([chargesUnderWay(), unclear]).toEqual([[], 0])
})

test('a code is not charged while the store can keep no record of it', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Without the table the record can't be written, and then no order may reach the gateway.
  db.exec('DROP TABLE unfinished_work')
  await scan()
  expect(told).toEqual([expect.stringMatching(/^付款码支付失败: /)])
  expect(gateway.orders.size).toBe(0)
})

test('a code whose customer still has to confirm is asked after', async () => {
  gateway.charge = { needQuery: true }
  const { barcodeSubmitting } = await scan()
  await wait(4)
  expect([barcodeSubmitting.value, paid.length]).toEqual([true, 0])
  gateway.set('P1', 'success')
  await wait(2)
  expect([barcodeSubmitting.value, paid.length]).toEqual([false, 1])

  await scan()
  // Long enough for all rounds of asking to end without a payment, after which the order is
  // closed.
  await wait(21)
  expect(told.at(-1)).toBe('支付超时，订单已关闭，请确认未扣款后重新收款')
  expect([gateway.orders.get('P2')!.status, paid.length]).toEqual(['closed', 1])
})

test('what is paid after the last round is booked, and not closed', async () => {
  gateway.charge = { needQuery: true }
  const query = vi.spyOn(paymentGateway, 'queryOrder')
  await scan()
  await wait(19.9)
  // The last round still hears "pending", while the guest pays right behind it. Only one more
  // query before closing can find that, so `closeOrder` must not be called at all.
  query.mockImplementationOnce(async (orderNo) => {
    gateway.set(orderNo, 'success')
    return { success: true, data: { orderNo, status: 'pending' } }
  })
  const close = vi.spyOn(paymentGateway, 'closeOrder')
  await wait(2)
  expect([paid.length, close.mock.calls]).toEqual([1, []])
})

test('a silent line keeps the cashier for no more than 90 seconds', async () => {
  gateway.charge = { needQuery: true }
  gateway.silent = true
  const { barcodeSubmitting } = await scan()
  await wait(90)
  const warning = '支付超时，请务必核实该笔支付状态后再手动结账'
  expect([barcodeSubmitting.value, told.at(-1)]).toEqual([false, warning + numbersOf('P1')])
})

// A plain refusal is certain, so its record is removed. After a timeout the money may have been
// taken: the record stays, and the outcome is reported as unclear.
test.each([
  ['余额不足', /^余额不足$/, 0],
  ['请求超时', /^支付超时，请务必核实该笔支付状态后再手动结账。商户订单号：\d+，金额：¥58.00$/, 1],
])('a charge refused with %s is told as %s', async (refusal, message, left) => {
  gateway.refusal = refusal
  await scan()
  expect(told).toEqual([expect.stringMatching(message)])
  expect(paid).toEqual([])
  expect([chargesUnderWay().length, unclear]).toEqual([left, left])
})
