import type { GuardedStatement } from '@/common/sql'
import { localNow } from '@/common/time'
import { takenOff } from '@/ui/lib/cart/cartOperations'
import { isPlaced } from '@/ui/lib/orders/openOrder'
import { isStoredAs, type WrittenOrder } from '@/ui/lib/orders/orderRows'
import { orderNoTaken } from '@/ui/lib/plainReason'
import { dishText } from '@/ui/lib/printing/kitchenTicket'
import { recordReturn } from '@/ui/lib/tables/returnDish'
import { readOrder, type LinePart } from '@/ui/lib/tables/tableOrders'
import { dbQuery, dbTransaction, isRefusal } from './database'
import { callOffDishes } from './printing/kitchenNotices'
import { readKnownDishes } from './printing/kitchenTickets'
import { prepareReceipt } from './staff/operationLog'
import { getCurrentOperatorName } from './staff/user'

/**
 * Orders whose last write failed without being refused: maybe only the answer was lost. What it took
 * off is called off once the log can tell that it stands.
 */
const inDoubt = new Map<string, (() => Promise<void>) | undefined>()

async function settleDoubt(orderNo: string) {
  const settle = inDoubt.get(orderNo)
  if (!settle) return
  await settle()
  inDoubt.set(orderNo, undefined)
}

/** Dishes that the till takes off a placed order leave what a return at the table does. */
async function prepareReturn(orderNo: string, taken: LinePart[]) {
  const ordered = taken.filter(({ line }) => !line.is_held)
  const order = ordered.length ? await readOrder(dbQuery, orderNo) : undefined
  if (!order || !isPlaced(order)) return
  const dishes = ordered.map(({ line, quantity }) => dishText(line, quantity)).join('、')
  const reason = '收银台修改了订单'
  const content = `订单 ${orderNo} 退菜：${dishes}，原因：${reason}`
  const entry = await prepareReceipt({ module: '桌台管理', action: '退菜', content })
  const cause = { reason, operator: getCurrentOperatorName(), now: localNow() }
  const records = ordered.map((part) => recordReturn(order, part, cause))
  return { statements: [...records, entry.statement], isWritten: entry.isWritten }
}

/**
 * Runs the statements that store an order, and throws their failure. When they are refused because
 * an earlier press has stored that very order, it is "found" and counts as done.
 */
export async function storeOrderOnce(
  order: WrittenOrder,
  statements: GuardedStatement[],
): Promise<'stored' | 'found'> {
  const { orderNo, lines } = order
  await settleDoubt(orderNo)
  const known = await readKnownDishes(orderNo)
  const taken = takenOff(known.lines, lines)
  const callOff = () => void callOffDishes(orderNo, known, taken)
  const returned = await prepareReturn(orderNo, taken)
  const reply = await dbTransaction([...statements, ...(returned?.statements ?? [])])
  if (!reply.success) {
    const isTaken = reply.error === orderNoTaken
    if (!isTaken && !isRefusal(reply.error, statements)) {
      inDoubt.set(orderNo, async () => {
        if (await returned?.isWritten()) callOff()
      })
      // Otherwise the next press asks.
      await settleDoubt(orderNo).catch(() => {})
      throw new Error(reply.error)
    }
    // Without a doubt of our own, an open order that refuses us was handled by somebody else.
    const mayStand = isTaken || inDoubt.has(orderNo)
    const stands = mayStand && (await isStoredAs(dbQuery, order))
    inDoubt.delete(orderNo)
    if (!stands) throw new Error(reply.error)
    return 'found'
  }
  inDoubt.delete(orderNo)
  callOff()
  return 'stored'
}
