import type { GuardedStatement } from '@/common/sql'
import { isStoredAs, type WrittenOrder } from '@/ui/lib/orders/orderRows'
import { orderNoTaken } from '@/ui/lib/plainReason'
import { dbQuery, dbTransaction } from './database'
import { callOffDishes } from './printing/kitchenNotices'
import { readKnownDishes, type KnownDishes } from './printing/kitchenTickets'

/**
 * Orders whose write failed without being refused, with their dishes before it: it may be only the
 * answer that was lost.
 */
const inDoubt = new Map<string, KnownDishes>()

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
  const reply = await dbTransaction(statements)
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
  if (!isTaken) void callOffDishes(orderNo, known, lines)
  return reply.success ? 'stored' : 'found'
}
