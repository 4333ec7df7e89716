import type { GuardedStatement } from '@/common/sql'
import { takenOff } from '@/ui/lib/cart/cartOperations'
import { isPlaced } from '@/ui/lib/orders/openOrder'
import { isStoredAs, type WrittenOrder } from '@/ui/lib/orders/orderRows'
import { orderNoTaken } from '@/ui/lib/plainReason'
import { dishText } from '@/ui/lib/printing/kitchenTicket'
import { readOrder, type LinePart } from '@/ui/lib/tables/tableOrders'
import { dbQuery, dbTransaction } from './database'
import { callOffDishes } from './printing/kitchenNotices'
import { readKnownDishes, type KnownDishes } from './printing/kitchenTickets'
import { logStatement } from './staff/operationLog'

/**
 * Orders whose write failed without being refused, with their dishes before it: it may be only the
 * answer that was lost.
 */
const inDoubt = new Map<string, KnownDishes>()

/** The entry that a return at the table leaves, for dishes that the till takes off a placed order. */
async function logReturn(orderNo: string, taken: LinePart[]): Promise<GuardedStatement[]> {
  const ordered = taken.filter(({ line }) => !line.is_held)
  if (!ordered.length || !isPlaced(await readOrder(dbQuery, orderNo))) return []
  const dishes = ordered.map(({ line, quantity }) => dishText(line, quantity)).join('、')
  const content = `订单 ${orderNo} 退菜：${dishes}，原因：收银台修改了订单`
  return [logStatement({ module: '桌台管理', action: '退菜', content })]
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
  const known = inDoubt.get(orderNo) ?? (await readKnownDishes(orderNo))
  const taken = takenOff(known.lines, lines)
  const reply = await dbTransaction([...statements, ...(await logReturn(orderNo, taken))])
  const isTaken = !reply.success && reply.error === orderNoTaken
  if (!reply.success) {
    const isGuard = statements.some(({ errorMessage }) => errorMessage === reply.error)
    if (!isGuard && !isTaken) inDoubt.set(orderNo, known)
    // Without a doubt of our own, an open order that refuses us was handled by somebody else.
    const mayStand = isTaken || (isGuard && inDoubt.has(orderNo))
    if (!mayStand || !(await isStoredAs(dbQuery, order))) throw new Error(reply.error)
  }
  inDoubt.delete(orderNo)
  // A new order that was already there has lost nothing.
  if (!isTaken) void callOffDishes(orderNo, known, taken)
  return reply.success ? 'stored' : 'found'
}
