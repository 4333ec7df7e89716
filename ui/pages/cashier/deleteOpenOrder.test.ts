/*
 * Deletes one order the kitchen never heard of and one it is cooking, with printers in different
 * states, and checks who is told.
 */
import { expect, test, vi } from 'vitest'
import { openDiningRoom } from '@/testing/diningRoom'
import { salesOf } from '@/testing/sales'
import { deleteHeldOrderStatements } from '@/ui/lib/cart/storedCart'
import { deleteOpenOrder } from './deleteOpenOrder'

const warn = vi.hoisted(() => vi.fn())
// Only the call for staff is replaced; the other actions stay real.
vi.mock('@/ui/core/actions', async (original) => ({
  ...(await original<object>()),
  leaveToStaff: warn,
}))

test.each([
  ['out of paper', 'kitchen', 1],
  ['switched off', 'kitchen', 0],
  ['of another type and switched off', 'thermal', 0],
])(
  'with its printer %s, somebody tells the kitchen of an order that is gone',
  async (_, type, status) => {
    warn.mockReset()
    const { db } = openDiningRoom()
    db.exec(`UPDATE printers SET type = '${type}', status = ${status};
      REPLACE INTO settings (key, value) SELECT 'default_kitchen_printer', id FROM printers`)
    const dispatch = vi.fn().mockResolvedValue({ success: false, error: '缺纸' })
    Object.assign(window.mensaro.print, { dispatch })
    const sales = salesOf(db)
    // The value is `kitchen_printed` of the order's line, so only `cooking` may cause a notice or
    // a warning.
    for (const [orderNo, kitchen_printed] of Object.entries({ unheard: 0, cooking: 1 })) {
      const row = { status: 'pending', customer_no: 'A0012' }
      sales.order(orderNo, '2026-01-01 12:00:00', 10, row)
      sales.line(orderNo, 1, 10, 1, { kitchen_printed })
      await deleteOpenOrder({ orderNo }, deleteHeldOrderStatements(orderNo))
    }
    // The notice goes out after `deleteOpenOrder` has resolved, hence the wait.
    await vi.waitUntil(() => warn.mock.calls.length)
    expect(warn.mock.calls).toEqual([['取餐号 A0012 的删单通知没有打印。请通知后厨，并检查打印机']])
    const lines = ['桌台 外带 的订单已清空取消', '订单号：cooking', '如有已打印的厨房单请作废']
    // A printer that is switched off gets no job at all, but the warning above comes all the same.
    expect(dispatch.mock.calls.map(([{ notice }]) => notice.lines)).toEqual(
      status ? [[...lines, '取餐号 A0012']] : [],
    )
  },
)
