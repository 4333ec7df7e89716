import type { GuardedStatement } from '@/common/sql'
import { isStoredAs, type WrittenOrder } from '@/ui/lib/orders/orderRows'
import { orderNoTaken } from '@/ui/lib/plainReason'
import { dbQuery, dbTransaction } from './database'

/** Orders whose write failed without being refused: it may be only the answer that was lost. */
const inDoubt = new Set<string>()

/**
 * Runs the statements that store an order, and throws their failure. When they are refused because
 * an earlier press has stored that very order, it is "found" and counts as done.
 */
export async function storeOrderOnce(
  order: WrittenOrder,
  statements: GuardedStatement[],
): Promise<'stored' | 'found'> {
  const reply = await dbTransaction(statements)
  if (!reply.success) {
    const isGuard = statements.some(({ errorMessage }) => errorMessage === reply.error)
    const isTaken = reply.error === orderNoTaken
    if (!isGuard && !isTaken) inDoubt.add(order.orderNo)
    // Without a doubt of our own, an open order that refuses us was handled by somebody else.
    const mayStand = isTaken || (isGuard && inDoubt.has(order.orderNo))
    if (!mayStand || !(await isStoredAs(dbQuery, order))) throw new Error(reply.error)
  }
  inDoubt.delete(order.orderNo)
  return reply.success ? 'stored' : 'found'
}
