import type { GuardedStatement } from '@/common/sql'
import { takenOff } from '@/ui/lib/cart/cartOperations'
import { isPlaced } from '@/ui/lib/orders/openOrder'
import { isStoredAs, type WrittenOrder } from '@/ui/lib/orders/orderRows'
import { orderNoTaken } from '@/ui/lib/plainReason'
import { dishText } from '@/ui/lib/printing/kitchenTicket'
import { readOrder, type LinePart } from '@/ui/lib/tables/tableOrders'
import { dbQuery, dbTransaction } from './database'
import { callOffDishes } from './printing/kitchenNotices'
import { readKnownDishes } from './printing/kitchenTickets'
import { prepareReceipt } from './staff/operationLog'

interface Doubt {
  /** Asks the log for what the write took off the order. */
  isWritten(): Promise<boolean>
  callOff(): unknown
}

/** Orders whose last write failed without being refused: maybe only the answer was lost. */
const inDoubt = new Map<string, Doubt | undefined>()

/** Dishes that the till takes off a placed order leave the entry that a return at the table does. */
async function prepareReturn(orderNo: string, taken: LinePart[]) {
  const ordered = taken.filter(({ line }) => !line.is_held)
  if (!ordered.length || !isPlaced(await readOrder(dbQuery, orderNo))) return
  const dishes = ordered.map(({ line, quantity }) => dishText(line, quantity)).join('、')
  const content = `订单 ${orderNo} 退菜：${dishes}，原因：收银台修改了订单`
  return prepareReceipt({ module: '桌台管理', action: '退菜', content })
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
  const doubt = inDoubt.get(orderNo)
  if (doubt) {
    if (await doubt.isWritten()) doubt.callOff()
    inDoubt.set(orderNo, undefined)
  }
  const known = await readKnownDishes(orderNo)
  const taken = takenOff(known.lines, lines)
  const callOff = () => void callOffDishes(orderNo, known, taken)
  const entry = await prepareReturn(orderNo, taken)
  const reply = await dbTransaction([...statements, ...(entry ? [entry.statement] : [])])
  if (!reply.success) {
    const isTaken = reply.error === orderNoTaken
    const isGuard = statements.some(({ errorMessage }) => errorMessage === reply.error)
    if (!isGuard && !isTaken) {
      inDoubt.set(orderNo, entry && { isWritten: entry.isWritten, callOff })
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
