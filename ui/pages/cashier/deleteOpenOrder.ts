import { yuanText } from '@/common/money'
import type { GuardedStatement } from '@/common/sql'
import { dbQuery, dbTransaction } from '@/ui/core/database'
import { printKitchenNotice } from '@/ui/core/printing/kitchenNotices'
import { ticketUnderWay } from '@/ui/core/printing/kitchenTickets'
import { logStatement } from '@/ui/core/staff/operationLog'
import { announceTables } from '@/ui/core/tableChanges'
import { readRow } from '@/ui/lib/read'

interface DeletedOrder {
  orderNo: string
  status: string | null
  tableNumber?: string | null
}

/** Runs and logs the statements, throws their failure, and tells a kitchen that knows the order. */
export async function deleteOpenOrder(
  { orderNo, status, tableNumber }: DeletedOrder,
  statements: GuardedStatement[],
) {
  const ticket = ticketUnderWay(orderNo)
  const order = await readRow<{ final_amount: number | null; is_printed: number }>(
    dbQuery,
    `SELECT final_amount,
       EXISTS (SELECT 1 FROM order_items i WHERE i.order_no = o.order_no AND kitchen_printed = 1) AS is_printed
     FROM orders o WHERE order_no = ?`,
    [orderNo],
  )
  const log = logStatement({
    module: '订单管理',
    action: '删除订单',
    content: `删除订单 ${orderNo}，金额 ${yuanText(order?.final_amount)}`,
  })
  const reply = await dbTransaction([...statements, log])
  if (!reply.success) throw new Error(reply.error)
  announceTables()
  if (status !== 'confirmed' && !order?.is_printed && !ticket) return

  const lines = [
    `桌台 ${tableNumber ?? '外带'} 的订单已清空取消`,
    `订单号：${orderNo}`,
    '如有已打印的厨房单请作废',
  ]
  // Behind the ticket that it calls off.
  void Promise.resolve(ticket).then(() => printKitchenNotice({ title: '删单通知', lines }))
}
