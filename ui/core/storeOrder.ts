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

interface Doubt {
  order: WrittenOrder
  /** Its dishes before. */
  known: KnownDishes
}

/** The last write of an order that failed without being refused: maybe only the answer was lost. */
const inDoubt = new Map<string, Doubt>()

function callOffTaken({ order: { orderNo, lines }, known }: Doubt) {
  void callOffDishes(orderNo, known, takenOff(known.lines, lines))
}

/** Whether the last write of the order was in doubt, and yet stands. */
async function settleDoubt(orderNo: string): Promise<boolean> {
  const doubt = inDoubt.get(orderNo)
  const stands = !!doubt && (await isStoredAs(dbQuery, doubt.order))
  inDoubt.delete(orderNo)
  if (stands) callOffTaken(doubt)
  return stands
}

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
  const wasStored = await settleDoubt(orderNo)
  const known = await readKnownDishes(orderNo)
  const log = await logReturn(orderNo, takenOff(known.lines, lines))
  const reply = await dbTransaction([...statements, ...log])
  if (reply.success) {
    callOffTaken({ order, known })
    return 'stored'
  }
  const isTaken = reply.error === orderNoTaken
  const isGuard = statements.some(({ errorMessage }) => errorMessage === reply.error)
  if (!isGuard && !isTaken) inDoubt.set(orderNo, { order, known })
  // Without a doubt of our own, an open order that refuses us was handled by somebody else.
  const mayStand = isTaken || (isGuard && wasStored)
  if (!mayStand || !(await isStoredAs(dbQuery, order))) throw new Error(reply.error)
  return 'found'
}
