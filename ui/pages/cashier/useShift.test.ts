/*
 * Runs the shift composable on a database opened by the page bridge, with the message popups
 * replaced by empty functions. One test closes a shift while a sale comes in and follows what
 * becomes of the typed reason; the other checks which print channel gets the report. Rows go in
 * before load(), which takes the open shift from the database.
 */
import { expect, test, vi } from 'vitest'
import { openPageBridge } from '@/testing/pageBridge'
import { useShift } from './useShift'

vi.mock('element-plus', () => ({ ElMessage: { success() {}, warning() {}, error() {} } }))

test('a reason does not outlive the difference that it was typed for', async () => {
  const db = openPageBridge()
  db.exec(`INSERT INTO shift_records (employee_id, shift_type, reserve_amount, status, created_at)
           VALUES (1, '早班', 500, 'open', '2020-03-01 08:00:00')`)
  const { load, closing, difference, closeShift } = useShift(() => {})
  await load()
  Object.assign(closing, { actualCash: 495, differenceReason: '少5元' })
  // The sale is stored after load(), so the page still expects 500 and shows 495 - 500 = -5, while
  // the books already hold 588.
  db.exec(`INSERT INTO payment_transactions
             (transaction_no, order_no, pay_method, trade_type, amount, pay_time)
           VALUES ('PAY1', '1', 'cash', 'pay', 88, '2020-03-01 09:00:00')`)
  const stored = () => db.prepare('SELECT status, difference_amount FROM shift_records').get()

  // The first try reads the figures again, finds 495 - 588 = -93 and drops the reason given for
  // -5. The second stops at the missing reason, so the shift is still open.
  await closeShift()
  await closeShift()
  expect([difference.value, closing.differenceReason]).toEqual([-93, ''])
  expect(stored()).toMatchObject({ status: 'open' })

  closing.differenceReason = '少93元'
  await closeShift()
  expect(stored()).toEqual({ status: 'closed', difference_amount: -93 })
})

/**
 * The shift below has neither a reserve nor payments, hence an expected cash of zero.
 */
const lines = expect.arrayContaining(['应有现金：¥0.00'])

test.each([
  [
    'html',
    'receipt',
    { html: expect.stringContaining('应有现金'), printerName: 'POS-58', dpi: 203 },
  ],
  ['escpos', 'dispatch', { printerId: 1, notice: { title: '交班报表', lines } }],
])('the report goes to the %s printer of the till', async (mode, channel, job) => {
  const db = openPageBridge()
  db.exec(`INSERT INTO shift_records (employee_id, shift_type, status, created_at)
             VALUES (1, '早班', 'open', '2020-03-01 08:00:00');
           INSERT INTO printers (name, type, status, device_name, paper_size, dpi, print_mode)
             VALUES ('前台', 'cashier', 1, 'POS-58', '58mm', 203, '${mode}')`)
  const print = vi.fn(async () => ({ success: true }))
  // Just the channel under test exists on the bridge, so a report sent the other way can't pass.
  Object.assign(window.mensaro, { print: { [channel]: print } })
  const { load, printShiftReport } = useShift(() => {})
  await load()
  await printShiftReport()
  expect(print).toHaveBeenCalledExactlyOnceWith(expect.objectContaining(job))
})
