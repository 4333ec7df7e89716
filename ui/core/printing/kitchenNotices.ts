import { sameId } from '@/common/id'
import { roundQuantity } from '@/common/money'
import { localNow } from '@/common/time'
import { leaveToStaff } from '@/ui/core/actions'
import { createLogger } from '@/ui/core/log'
import { getCurrentOperatorName } from '@/ui/core/staff/user'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import { noticeHtml, type KitchenNotice } from '@/ui/lib/printing/kitchenTicket'
import { getKitchenPrinter, ticketUnderWay, type KnownDishes } from './kitchenTickets'
import { getTableNumberByOrderNo } from './orderData'
import { dispatchPrint, printWithHistory } from './printJobs'

const log = createLogger('KitchenPrint')

interface NoticeRequest {
  title: string
  lines?: string[]
  orderNo?: string | null
}

/** Answers false when a printer should have brought it to the kitchen, and did not. */
export async function printKitchenNotice({
  title,
  lines = [],
  orderNo,
}: NoticeRequest): Promise<boolean> {
  try {
    // Behind the ticket that it corrects.
    if (orderNo) await ticketUnderWay(orderNo)
    const printer = await getKitchenPrinter()
    if (!printer) {
      log.debug('未配置厨房打印机，跳过通知单打印')
      return true
    }
    const tableNo = await getTableNumberByOrderNo(orderNo)
    const notice: KitchenNotice = {
      title,
      lines: tableNo ? [`桌台：${tableNo}`, ...lines] : lines,
      timeText: localNow(),
    }
    const { success } = await printWithHistory(
      { printer, printType: 'kitchen', contentType: 'notice', orderNo, tableNo },
      () => dispatchPrint({ printer, printType: 'notice', html: noticeHtml(notice), notice }),
    )
    log.debug(`厨房通知单：${title}, 成功: ${success}`)
    return success
  } catch (error) {
    console.error('厨房通知单打印失败:', error)
    return false
  }
}

export const byOperator = () => `操作人：${getCurrentOperatorName() ?? '系统'}`

/** `dishes` are names with their quantities. */
export async function printReturnNotice(orderNo: string, dishes: string[], reason: string) {
  const lines = [...dishes.map((dish) => `菜品：${dish}`), `原因：${reason}`, byOperator()]
  if (await printKitchenNotice({ title: '退菜通知', orderNo, lines })) return
  leaveToStaff(`退菜通知没有打印：${dishes.join('、')}。请通知后厨，并检查打印机`)
}

/** Tells the kitchen which of the dishes that it has are gone from the order. */
export async function callOffDishes(orderNo: string, known: KnownDishes, left: CartLine[]) {
  await ticketUnderWay(orderNo)
  const dishes = known.lines.flatMap((line) => {
    const received = line.kitchen_printed ? line : known.sent.find(({ id }) => sameId(id, line.id))
    const kept = left.find(({ order_item_id }) => sameId(order_item_id, line.id))
    // A corrected weight is no returned portion.
    if (!received || (kept && line.is_weight)) return []
    const gone = roundQuantity(received.quantity - (kept?.quantity ?? 0))
    return gone > 0 ? `${line.dish_name} x${gone}` : []
  })
  if (dishes.length) await printReturnNotice(orderNo, dishes, `收银台修改了订单 ${orderNo}`)
}
