import { ElMessage } from 'element-plus'
import { confirmAction } from '@/ui/core/dialogs'
import { exportList } from '@/ui/core/exportList'
import { printReceiptCopies, readReceipt } from '@/ui/core/printing/receipts'
import { exportOrders } from '@/ui/core/spreadsheets'
import { addLog } from '@/ui/core/staff/operationLog'
import type { OrderRow } from '@/ui/lib/orders/orderList'

const module = '订单管理'

/** Null where the store has no printer for it. */
async function printOnce({ order_no }: OrderRow) {
  try {
    const { order, lines } = await readReceipt(order_no)
    return await printReceiptCopies(order, lines, { copies: 1 })
  } catch (error) {
    console.error(`订单 ${order_no} 打印失败:`, error)
    return { success: false }
  }
}

/** A receipt that fails does not keep back the others. */
export async function batchPrintReceipts(orders: OrderRow[]): Promise<boolean> {
  const count = orders.length
  const question = { title: '批量打印确认', confirm: '确认打印' }
  if (!(await confirmAction(`确定要打印 ${count} 个订单的小票吗？`, question))) return false

  let printed = 0
  for (const order of orders) {
    const result = await printOnce(order)
    if (!result) return false
    if (result.success) printed++
  }
  const outcome = `成功 ${printed} 个，失败 ${count - printed} 个`
  void addLog({ module, action: '批量打印', content: `批量打印 ${count} 个订单，${outcome}` })
  if (printed === count) ElMessage.success(`批量打印完成，共打印 ${printed} 个订单`)
  else ElMessage.warning(`批量打印完成，${outcome}`)
  return true
}

export const exportOrderRows = (
  read: () => OrderRow[] | Promise<OrderRow[]>,
  { action, verb }: { action: string; verb: string },
) =>
  exportList({
    read,
    write: exportOrders,
    log: (count) => ({ module, action, content: `${verb}了 ${count} 条订单数据` }),
  })
