import type { GuardedStatement } from '@/common/sql'
import { dbQuery, dbTransaction } from '@/ui/core/database'
import { printKitchenNotice, ticketUnderWay } from '@/ui/core/printing/kitchenTickets'
import { announceTables } from '@/ui/core/tableChanges'
import { readRow } from '@/ui/lib/read'

interface DeletedOrder {
  orderNo: string
  status: string | null
  tableNumber?: string | null
}

/** Runs the statements, throws their failure, and tells a kitchen that has heard of the order. */
export async function deleteOpenOrder(
  { orderNo, status, tableNumber }: DeletedOrder,
  statements: GuardedStatement[],
) {
  const ticket = ticketUnderWay(orderNo)
  const printedLine = await readRow(
    dbQuery,
    'SELECT id FROM order_items WHERE order_no = ? AND kitchen_printed = 1',
    [orderNo],
  )
  const reply = await dbTransaction(statements)
  if (!reply.success) throw new Error(reply.error)
  announceTables()
  if (status !== 'confirmed' && !printedLine && !ticket) return

  const lines = [
    `桌台 ${tableNumber ?? '外带'} 的订单已清空取消`,
    `订单号：${orderNo}`,
    '如有已打印的厨房单请作废',
  ]
  // Behind the ticket that it calls off.
  void Promise.resolve(ticket).then(() => printKitchenNotice({ title: '删单通知', lines }))
}
