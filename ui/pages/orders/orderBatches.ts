import { ElMessage } from 'element-plus'
import { messageOf } from '@/common/error'
import { fail, refuse, succeed } from '@/ui/core/actions'
import { confirmAction } from '@/ui/core/dialogs'
import { printReceiptCopies, readReceipt } from '@/ui/core/printing/receipts'
import { exportOrders } from '@/ui/core/spreadsheets'
import { addLog } from '@/ui/core/staff/operationLog'
import { checkPermission } from '@/ui/core/staff/permissionGuard'
import type { OrderRow } from '@/ui/lib/orders/orderList'

const module = '订单管理'

/** Null where the store has no printer for it. */
async function printOnce({ order_no, member_name }: OrderRow) {
  try {
    const { order, lines } = await readReceipt(order_no, member_name)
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

export async function exportOrderRows(
  read: () => OrderRow[] | Promise<OrderRow[]>,
  { action, verb }: { action: string; verb: string },
): Promise<boolean> {
  if (!(await checkPermission('export_data'))) return false
  try {
    const orders = await read()
    if (!orders.length) return refuse('没有可导出的数据')
    // The writer holds the page for seconds on years of orders: let it first say so.
    await new Promise((painted) => setTimeout(painted, 50))
    const result = await exportOrders(orders)
    if (!result.success) return fail('导出失败：', result.error)
    return succeed(`导出成功！文件名：${result.fileName}`, {
      module,
      action,
      content: `${verb}了 ${orders.length} 条订单数据`,
    })
  } catch (error) {
    return fail('导出失败：', messageOf(error))
  }
}
