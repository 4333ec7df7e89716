/*
 * Deletes an open order by statements that the caller supplies, logs it, and calls the order off
 * in the kitchen.
 */
import { yuanText } from '@/common/money'
import type { GuardedStatement } from '@/common/sql'
import { dbQuery } from '@/ui/core/database'
import { hasReceived, printKitchenNotice } from '@/ui/core/printing/kitchenNotices'
import { readKnownDishes } from '@/ui/core/printing/kitchenTickets'
import { guestsOfOrder } from '@/ui/core/printing/orderData'
import { prepareReceipt, runWithReceipt } from '@/ui/core/staff/operationLog'
import { announceTables } from '@/ui/core/tableChanges'
import { readOrder } from '@/ui/lib/tables/tableOrders'

interface DeletedOrder {
  orderNo: string
  tableNumber?: string | null
}

/** Runs and logs the statements, throws their failure, and tells a kitchen that knows the order. */
export async function deleteOpenOrder(
  { orderNo, tableNumber }: DeletedOrder,
  statements: GuardedStatement[],
) {
  // Read before the statements run, since afterwards the order and its lines may be gone.
  const [known, guests, order] = await Promise.all([
    readKnownDishes(orderNo),
    guestsOfOrder(orderNo),
    readOrder(dbQuery, orderNo),
  ])
  const receipt = await prepareReceipt({
    module: '订单管理',
    action: '删除订单',
    content: `删除订单 ${orderNo}，金额 ${yuanText(order?.final_amount)}`,
  })
  // A failure is thrown from here, so neither the tables nor the kitchen hear of a deletion that
  // did not happen.
  await runWithReceipt(statements, receipt)
  announceTables()
  // Not awaited: a slow printer does not hold up the cashier.
  void callOffOrder()

  async function callOffOrder() {
    if (!(await hasReceived(orderNo, known))) return
    // The guests get a line of their own only without a table number, and not if it would repeat
    // the order number.
    const lines = [
      `桌台 ${tableNumber ?? '外带'} 的订单已清空取消`,
      `订单号：${orderNo}`,
      '如有已打印的厨房单请作废',
      // What else stands on the ticket that is to go.
      ...(tableNumber || guests.endsWith(` ${orderNo}`) ? [] : [guests]),
    ]
    await printKitchenNotice({ title: '删单通知', lines, guests })
  }
}
