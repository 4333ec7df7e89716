/*
 * Checks that cup labels follow an order's receipt prompt, whatever becomes of the receipt itself.
 * `promptPrintReceipt` runs against a real database, while the bridge's `label` and `dispatch` are
 * mocks that record labels and receipts apart. Warnings to the staff are caught in `warn`, and an
 * entry in `declined` answers the receipt question with no.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { Connection } from '@/host/db/connection'
import { declined } from '@/testing/messages'
import { openPageBridge } from '@/testing/pageBridge'
import { promptPrintReceipt } from './receipts'

vi.mock('element-plus', () => import('@/testing/messages'))
/**
 * `vi.mock` factories are moved above the imports, so what they use has to be hoisted with them.
 */
const warn = vi.hoisted(() => vi.fn())
vi.mock('@/ui/core/actions', async (original) => ({
  ...(await original<object>()),
  leaveToStaff: warn,
}))
// It measures in a real page.
vi.mock('./fitToPaper', () => ({ fitToPaper: (label: string) => label }))

let db: Connection
const label = vi.fn()
const dispatch = vi.fn()

beforeEach(() => {
  vi.spyOn(console, 'debug').mockReturnValue()
  db = openPageBridge()
  // The latte is sold by the piece and the nuts by weight. So 3 lattes make three labels, but 1.55
  // of nuts make one, four labels for R1 in all.
  db.exec(`
    INSERT INTO printers (id, name, type, status, device_name)
    VALUES (901, '标签', 'label', 1, 'GP-30'), (902, '前台', 'cashier', 1, 'POS80');
    INSERT INTO dishes (id, name, price, is_weight) VALUES (901, '拿铁', 18, 0), (902, '坚果', 60, 1);
    INSERT INTO orders (id, order_no, customer_no, status, final_amount)
    VALUES (901, 'R1', 'A0007', 'completed', 147);
    INSERT INTO order_items (order_id, order_no, dish_id, dish_name, spec_name, price, quantity, subtotal)
    VALUES (901, 'R1', 901, '拿铁', '冰/少糖', 18, 3, 54), (901, 'R1', 902, '坚果', NULL, 60, 1.55, 93)`)
  // The mocks outlive a test, so their calls and any answers set by it are dropped here before
  // success becomes the default again.
  label.mockReset().mockResolvedValue({ success: true })
  dispatch.mockReset().mockResolvedValue({ success: true })
  const noted = async () => ({ success: true, data: { id: 1 } })
  Object.assign(window.mensaro, {
    print: { label, dispatch, addHistory: noted, updateHistory: noted },
  })
})

test.each([
  ['declined', () => void declined.push('是否需要打印小票'), 0],
  ['without paper', () => void dispatch.mockResolvedValue({ success: false, error: '缺纸' }), 1],
])('each cup gets its label when the receipt is %s', async (_what, arrange, receipts) => {
  // Runs after `beforeEach`, so a failing receipt printer set here replaces the default success.
  arrange()
  await promptPrintReceipt('R1', { labels: true })
  expect(dispatch).toHaveBeenCalledTimes(receipts)
  const names = label.mock.calls.map(([{ html }]) => /拿铁|坚果/.exec(html)?.[0])
  expect(names).toEqual(['拿铁', '拿铁', '拿铁', '坚果'])
})

test('the cups of one order get their labels before those of the next', async () => {
  db.exec(`
    INSERT INTO orders (id, order_no, customer_no, status) VALUES (902, 'R2', 'A0008', 'completed');
    INSERT INTO order_items (order_id, order_no, dish_name, price, quantity)
    VALUES (902, 'R2', '红茶', 12, 2)`)
  declined.push('是否需要打印小票', '是否需要打印小票')
  // Each label answers only after a timer tick, which gives the second order the chance to slip in
  // between if the orders did not take turns.
  label.mockImplementation(async () => {
    await new Promise((resolve) => setTimeout(resolve))
    return { success: true }
  })
  await Promise.all(['R1', 'R2'].map((order) => promptPrintReceipt(order, { labels: true })))
  const names = label.mock.calls.map(([{ html }]) => /拿铁|坚果|红茶/.exec(html)?.[0])
  expect(names).toEqual(['拿铁', '拿铁', '拿铁', '坚果', '红茶', '红茶'])
  // The printer is looked at once for each order.
  expect(label.mock.calls.map(([{ isNext }]) => isNext)).toEqual([
    ...[false, true, true, true],
    ...[false, true],
  ])
})

test('a label that did not come out is told of, and so is a store that can print none', async () => {
  declined.push('是否需要打印小票')
  // Only the first label fails. The warning therefore names one latte, not three, and ends with
  // the printer's own error.
  label.mockResolvedValueOnce({ success: false, error: '缺纸' })
  await promptPrintReceipt('R1', { labels: true })
  expect(warn).toHaveBeenLastCalledWith('取餐号 A0007 的标签没有打印：拿铁（冰/少糖） x1。缺纸')

  // Changes both printers, as there is no `WHERE`. `mockClear` then forgets the earlier calls but
  // keeps the default answer, so the next check sees only the second attempt.
  db.exec(`UPDATE printers SET device_name = '', print_mode = 'escpos'`)
  label.mockClear()
  await promptPrintReceipt('R1', { labels: true })
  expect(label).not.toHaveBeenCalled()
  expect(warn).toHaveBeenLastCalledWith(expect.stringContaining('没有可用的标签打印机'))
})
