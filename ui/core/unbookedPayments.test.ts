import { expect, test, vi } from 'vitest'
import { initDatabase } from '@/host/services/payment/tables'
import { told } from '@/testing/messages'
import { openPageBridge } from '@/testing/pageBridge'
import { closeWarning, leftToStaff } from './leftToStaff'
import { mayCharge, tellForgottenPayments } from './unbookedPayments'

vi.mock('element-plus', () => import('@/testing/messages'))

test('a payment code that a power cut left is told of once, by what is known of it', async () => {
  const db = openPageBridge()
  initDatabase(db)
  // Cuts each warning to its first five characters and its number, and sorts them, so the order of
  // telling doesn't matter.
  const look = async () => {
    await tellForgottenPayments()
    return leftToStaff
      .map(({ message }) => message.replace(/^(.{5}).*号：(\w+)。.*/, '$1 $2'))
      .sort()
  }

  // T1 gets no order row at all. T4 is closed, so no money was taken and no warning is expected.
  const outcomes = { T1: null, T2: 'pending', T3: 'success', T4: 'closed' }
  for (const [no, status] of Object.entries(outcomes)) {
    db.exec(`INSERT INTO unfinished_work (kind, key, note, begun_at)
      VALUES ('pay_code', '${no}', '{"orderNo":"N1","amount":34}', '2026-01-05 12:00:00')`)
    if (status)
      db.exec(`INSERT INTO online_payment_orders (order_no, platform_order_no, amount, status)
        VALUES ('${no}', 'P${no}', 34, '${status}')`)
  }
  expect(await look()).toEqual(['付款码收款 T1', '付款码收款 T2', '收款未入账 PT3'])
  expect(leftToStaff.at(-1)!.message).toMatch(/^付款码收款结果不明：¥34.00.*请先核实是否已扣款$/)

  db.exec(`UPDATE online_payment_orders SET status = 'success' WHERE order_no = 'T2'`)
  expect(await look()).toEqual(['付款码收款 T1', '收款未入账 PT2', '收款未入账 PT3'])

  // N2 matches none of the noted sales, so only the amount can raise a question: 12 differs from
  // 34, while 34 equals all three.
  const charge = (amount: number) => mayCharge({ orderNo: 'N2', amount })
  told.length = 0
  await charge(12)
  expect(told).toEqual([])
  // The second time it is known to be another guest's.
  await charge(34)
  await charge(34)
  const asked = told.map((question) => question.slice(0, 5)).sort()
  expect(asked).toEqual(['上一次付款', '已在线收款', '已在线收款'])

  // Loops over a copy, since closing takes warnings off the list.
  for (const warning of [...leftToStaff]) closeWarning(warning)
  expect(await look()).toEqual([])
  expect(db.prepare('SELECT * FROM unfinished_work').all()).toEqual([])
})
