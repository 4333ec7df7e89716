import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { toFen } from '@/common/money'
import { loseAnswer, openPageBridge } from '@/testing/pageBridge'
import { openRefundStore, withDeposit, withMember } from '@/testing/soldOrders'
import { hearWarnings } from '@/testing/warnings'
import { closeWarning, leftToStaff } from '@/ui/core/leftToStaff'
import { tellMissedTickets } from '@/ui/core/printing/missedTickets'
import { useUserStore } from '@/ui/core/staff/user'
import { tellUnbookedRefunds } from '@/ui/core/unbookedRefunds'
import { submitOrderDishRefund, submitOrderRefund } from './refundActions'

const told = vi.hoisted((): string[] => [])
const asked = vi.hoisted((): string[] => [])
vi.mock('element-plus', () => {
  const as = (tone: string) => (text: string | { message: string }) =>
    told.push(`${tone} ${typeof text === 'string' ? text : text.message}`)
  return {
    ElMessage: { success: as('success'), warning: as('warning'), error: as('error') },
    ElMessageBox: { confirm: async (text: string) => void asked.push(text) },
  }
})

hearWarnings((message) => told.push(`warning ${message}`))

let store: ReturnType<typeof openRefundStore>
const payment = { refund: vi.fn(), queryRefund: vi.fn() }

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  store = openRefundStore(openPageBridge())
  Object.assign(window.mensaro, { payment })
  payment.refund.mockReset().mockResolvedValue({ success: true, status: 'success' })
  payment.queryRefund.mockReset()
  told.length = 0
})
afterEach(() => {
  for (const warning of [...leftToStaff]) closeWarning(warning)
  vi.useRealTimers()
})

const online = {
  paymentMethod: 'wechat',
  onlinePayment: { outTradeNo: 'T9', platformOrderNo: 'P9' },
}

const submit = async (yuan: number, paidByHand = false) =>
  submitOrderRefund(await store.order(), { fen: toFen(yuan), reason: '', paidByHand })

const booked = () =>
  store
    .rows(`SELECT * FROM payment_transactions WHERE trade_type LIKE '%refund' ORDER BY id`)
    .map((row) => `${row.refund_no} ${row.refund_amount} ${row.status}`)

const refused = (error: string, code?: string) => ({ success: false, error, code })
const offline = refused('连接超时', 'OFFLINE')
const switchedOff = refused('在线支付网关未启用', 'OFFLINE')
const made = (status: string, refundAmount: number) => ({ success: true, status, refundAmount })

test.each([
  [made('success', 30), null, 'booked', 'success 退款成功，¥30.00 将原路返回', 'RFN1 30 success'],
  [made('success', 12.5), null, 'booked', 'success 退款成功，¥12.50', 'RFN1 12.5 success'],
  [offline, made('processing', 40), 'booked', 'success 退款成功，¥40.00', 'RFN1 40 processing'],
  [offline, refused('退款单不存在'), 'manual', 'warning 支付网关不可用', ''],
  [offline, offline, 'refused', 'error 退款状态无法确认', ''],
  [switchedOff, switchedOff, 'refused', 'error 退款状态无法确认', ''],
  [offline, made('failed', 30), 'refused', 'error 退款状态无法确认', ''],
  [refused('签名验证失败'), null, 'manual', 'warning 支付网关配置异常', ''],
  [refused('商户余额不足'), null, 'refused', 'error 在线退款失败：商户余额不足', ''],
])('the relay answers %j, and on asking again %j', async (answer, found, outcome, message, row) => {
  store.sell(online)
  payment.refund.mockResolvedValue(answer)
  payment.queryRefund.mockResolvedValue(found)
  expect(await submit(30)).toBe(outcome)
  expect(told.at(-1)).toContain(message)
  expect(booked().join()).toBe(row)

  // Only what may have been paid is left to the staff.
  await tellUnbookedRefunds()
  const mayBePaid = message.includes('无法确认') && answer !== switchedOff
  expect(leftToStaff).toHaveLength(mayBePaid ? 1 : 0)
})

test('a refund that may have been paid is told of, though the next try is refused', async () => {
  store.sell(online)
  payment.refund.mockResolvedValueOnce(offline).mockResolvedValue(refused('请求过于频繁'))
  payment.queryRefund.mockResolvedValue(offline)
  for (let press = 0; press < 2; press++) await submit(30)
  await tellUnbookedRefunds()
  expect(leftToStaff).toHaveLength(1)
})

test('a sale against the store’s own QR picture is sent to the platform, and nowhere else', async () => {
  store.sell({ paymentMethod: 'wechat' })
  payment.refund.mockResolvedValue(offline)
  payment.queryRefund.mockResolvedValue(offline)
  expect(await submit(30)).toBe('manual')
  expect(told).toEqual(['warning 支付网关不可用，请在支付平台手动处理退款后再确认'])
})

test('the relay is asked only for what it was paid, under the number that it knows', async () => {
  store.sell({ ...online, ...withDeposit(30) })
  payment.refund.mockResolvedValueOnce(made('success', 20))
  await submit(100)
  expect(booked()).toEqual(['RFN1 20 success'])
  await submit(80)
  expect(payment.refund.mock.calls.flat()).toMatchObject([
    { orderNo: 'T9', totalAmount: 70, refundAmount: 70, refundNo: 'RFN1' },
    { orderNo: 'T9', totalAmount: 70, refundAmount: 50, refundNo: 'RFN1_2' },
  ])
  expect(booked().slice(1)).toEqual(['RFN1_2 80 success', 'DEPREF5 30 success'])
  expect(told.at(-1)).toMatch(/¥50\.00 将原路返回，押金 ¥30\.00 .*现金/)
})

const beyondDeposit = /押金 ¥70\.00.*¥30\.00.*全额退款/

test.each([
  ['balance', beyondDeposit],
  ['wechat', /原路退回支付渠道，请使用「整单退款」/],
])('what a deposit paid goes back in no part by %s', async (paymentMethod, refusal) => {
  store.sell({ ...online, ...withMember(), ...withDeposit(70), paymentMethod })
  const before = store.readBooks()
  const returnDishes = async (quantities: Record<string, number>) =>
    submitOrderDishRefund(await store.choose(quantities), () => {})
  expect(await submit(30.01)).toBe('refused')
  expect(await returnDishes({ 牛肉面: 2 })).toBe(false)
  expect(told).toEqual([expect.stringMatching(beyondDeposit), expect.stringMatching(refusal)])
  expect(store.readBooks()).toEqual(before)
  expect(payment.refund).not.toHaveBeenCalled()

  if (paymentMethod === 'balance') expect(await returnDishes({ 牛肉面: 1 })).toBe(true)
  else expect(await submit(20)).toBe('booked')
  expect(await submit(10)).toBe('booked')
  expect(await submit(0.01)).toBe('refused')
  expect(await submit(70)).toBe('booked')
  expect(booked().at(-1)).toBe('DEPREF5 70 success')
})

test('the relay hears nothing of a deposit alone, an old order, or after a failed read', async () => {
  store.sell({ ...online, ...withDeposit(100) })
  const old = await store.order()
  await submit(100)
  expect(booked()).toEqual(['RFN1 100 success', 'DEPREF5 100 success'])
  expect(told).toEqual(['success 退款成功，请确保已退还现金 ¥100.00'])

  const request = { fen: 1000, reason: '', paidByHand: false }
  expect(await submitOrderRefund(old, request)).toBe('refused')
  expect(told.at(-1)).toContain('订单状态或已退金额已变化')

  store.db.exec(`UPDATE orders SET status = 'completed', refunded_amount = 0;
                 ALTER TABLE order_items RENAME TO hidden`)
  expect(await submitOrderRefund(old, request)).toBe('refused')
  expect(told.at(-1)).toContain('error 退款操作失败：')
  expect(payment.refund).not.toHaveBeenCalled()
})

test('a refund that was paid but not booked is asked for under the same number again', async () => {
  store.sell(online)
  await submit(10)
  payment.refund.mockImplementationOnce(async () => {
    store.db.exec('PRAGMA query_only = ON')
    return made('success', 30)
  })
  expect(await submit(30)).toBe('refused')
  expect(told.at(-1)).toContain('error 退款落库失败：')
  // Nothing is paid back while the store can keep no record of it.
  expect(await submit(30)).toBe('refused')
  store.db.exec('PRAGMA query_only = OFF')
  await tellUnbookedRefunds()
  expect(told.at(-1)).toContain('订单 N1 的 ¥30.00 可能已退给顾客')
  await submit(30)
  await tellUnbookedRefunds()
  expect(leftToStaff).toEqual([])
  expect(payment.refund.mock.calls.map(([{ refundNo }]) => refundNo)).toEqual([
    'RFN1',
    'RFN1_2',
    'RFN1_2',
  ])
})

test.each([
  ['cash', '现金', '请确保已退还现金 ¥15.00'],
  ['card', '银行卡', '请确保已通过POS机完成 ¥15.00 的退款操作'],
  ['balance', '会员余额', '¥15.00 已退回会员账户'],
])('who takes a dish back is told what goes back by %s', async (paymentMethod, way, done) => {
  store.sell({ ...withMember(), paymentMethod, wipeZero: 25, finalAmount: 75 })
  await submitOrderDishRefund(await store.choose({ 牛肉面: 1 }), () => {})
  expect(asked.at(-1)).toContain(
    `菜品金额：¥20.00（实退按折扣后应收差额计算）\n实退（${way}）：¥15.00`,
  )
  expect(told).toEqual([`success 退菜成功，${done}`])
})

test('a dish that a guest was paid back for is missed in the kitchen no more', async () => {
  store.sell({})
  store.db.exec(`INSERT INTO unfinished_work (kind, key, begun_at)
    SELECT 'kitchen_dish', id, '2026-03-01 12:00:00' FROM order_items`)
  await tellMissedTickets()
  expect(leftToStaff[0].message).toContain('牛肉面')
  await submitOrderDishRefund(await store.choose({ 牛肉面: 3 }), () => {})
  await vi.waitUntil(() => !leftToStaff[0].message.includes('牛肉面'))
  expect(leftToStaff[0].message).toContain('清蒸鱼')
})

test('who takes all dishes back hears of the spent points that only a whole refund gives back', async () => {
  store.sell({ ...withMember(95), pointsDeduction: { amount: 5, points: 500 }, finalAmount: 95 })
  const giveBack = async (quantities: Record<string, number>) =>
    submitOrderDishRefund(await store.choose(quantities), () => {})
  await giveBack({ 牛肉面: 1 })
  expect(asked.at(-1)).not.toContain('积分')
  await giveBack({ 牛肉面: 2, 清蒸鱼: 1.25 })
  expect(asked.at(-1)).toContain('抵扣的 500 积分不随退菜退还')
})

test.each<[string, () => Promise<unknown>]>([
  ['退款', () => submit(0)],
  [
    '退菜',
    async () => submitOrderDishRefund(await store.choose({ 牛肉面: 3, 清蒸鱼: 1.25 }), () => {}),
  ],
])('a bill that points and a coupon paid gives both back by %s', async (way, refund) => {
  const pointsDeduction = { amount: 90, points: 400 }
  store.sell({ ...withMember(), finalAmount: 0, pointsDeduction, selectedCoupon: { id: 91 } })
  await refund()
  expect(told).toEqual([`success ${way}成功`])
  expect(await store.order()).toMatchObject({ status: 'refunded' })
  expect(store.row('SELECT points FROM members WHERE id <> 8')).toEqual({ points: 500 })
  expect(store.row('SELECT status FROM member_coupons')).toEqual({ status: 0 })
})

test('a refund whose answer was lost is told as made, but not one that another window made', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  store.sell({})
  loseAnswer()
  expect(await submitOrderDishRefund(await store.choose({ 牛肉面: 1 }), () => {})).toBe(true)
  const old = await store.order()
  loseAnswer()
  expect(await submit(5)).toBe('booked')
  expect(await submitOrderRefund(old, { fen: 500, reason: '', paidByHand: false })).toBe('refused')
  expect(booked()).toHaveLength(2)
  expect(store.rows('SELECT 1 FROM operation_logs')).toHaveLength(2)
})

test('a refund is that of who asked for it, though they sign out before the relay answers', async () => {
  store.sell(online)
  const user = useUserStore()
  user.setUser({ id: 1, username: 'li', name: '李明', role: '店长', permissions: [] })
  payment.refund.mockImplementation(async () => (user.setUser(null), made('success', 30)))
  await submit(30)
  expect(store.rows('SELECT refund_operator FROM orders')).toEqual([{ refund_operator: '李明' }])
  expect(store.rows('SELECT employee_id FROM operation_logs')).toEqual([{ employee_id: 1 }])
})

test.each([
  ['success', 3, 0],
  ['failed', 3, 1],
  ['processing', 30, 0],
])('a refund in process that ends as %s is asked after %i times', async (status, times, errors) => {
  store.sell(online)
  payment.refund.mockResolvedValue(made('processing', 30))
  payment.queryRefund
    .mockRejectedValueOnce(new Error('断线'))
    .mockResolvedValueOnce(offline)
    .mockResolvedValue(made(status, 30))
  await submit(30)
  await vi.advanceTimersByTimeAsync(600_000)
  expect(payment.queryRefund).toHaveBeenCalledTimes(times)
  expect(booked()).toEqual([`RFN1 30 ${status}`])
  expect(told.filter((text) => text.includes('退款 RFN1 渠道处理失败'))).toHaveLength(errors)
})

test.each([
  ['deactivated', 'UPDATE members SET status = 0'],
  ['gone', 'PRAGMA foreign_keys = OFF; DELETE FROM members'],
])('what a %s member and a deleted dish cannot take back is left to the staff', async (_, sql) => {
  const pointsDeduction = { amount: 5, points: 500 }
  store.sell({ ...withMember(95), paymentMethod: 'balance', pointsDeduction, finalAmount: 95 })
  store.db.exec(`${sql}; DELETE FROM dishes WHERE id = 501`)
  expect(await submitOrderDishRefund(await store.choose({ 牛肉面: 1 }), () => {})).toBe(true)
  expect(await submit(76)).toBe('booked')
  expect(told).toEqual([
    'success 退菜成功',
    'warning 会员档案已不存在，余额退款 ¥19.00 未能回补，请人工处理',
    'warning 菜品「牛肉面」已不存在，库存未回填',
    'warning 退款已记录，但会员档案已不存在，¥76.00 未能退回余额，请人工处理',
    'warning 菜品「牛肉面」已不存在，库存未回填',
  ])
  expect(store.rows(`SELECT 1 FROM member_transactions WHERE type = 'order_refund'`)).toEqual([])
  expect(store.rows('SELECT stock FROM dishes')).toEqual([{ stock: 2.2 }])
  expect(store.rows('SELECT details FROM operation_logs')).toEqual([
    { details: '订单 N1 退菜：牛肉面×1，退款 ¥19.00' },
    { details: '订单 N1 退款 ¥76（会员余额）' },
  ])
})
