/*
 * Builds the guarded statements that move the open orders of one table to another; it runs none of
 * them itself. For each order the room fee is worked out anew for the new table and swaps places
 * with the old one in the amount due. The statements then occupy the new table, check and move the
 * orders, and release the old table last. Sums are kept in fen while counting and go back to yuan
 * for storing.
 */
import { toFen, toYuan } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { hasCombo } from '@/ui/lib/orders/cartLine'
import type { CartTable } from '@/ui/lib/orders/cartTable'
import { readStoredFees, roomFee, sumFees } from '@/ui/lib/orders/fees'
import {
  isFreeOrder,
  isOnlineOrder,
  isUnreturned,
  readOrderLines,
  type OpenOrder,
} from '@/ui/lib/orders/openOrder'
import { hasFixedFee, withoutFixedFee } from '@/ui/lib/pricing/charges'
import { isOpenSql, mustChangeRow, updateRows } from '@/ui/lib/sql'
import { mustBeAsRead, sumDue } from './tableOrders'
import { occupyFreeTableStatement, releaseTableStatement, tableChangedMessage } from './tableStatus'

interface Transfer {
  from: CartTable
  to: CartTable
  /** The open orders of the old table, newest first. */
  orders: OpenOrder[]
}

/** The fee of the old room leaves the bill, and that of the new one enters it. */
async function newRoomFeeFen(query: QueryRows, order: OpenOrder, { from, to, orders }: Transfer) {
  const storedFen = toFen(order.service_fee)
  const lines = await readOrderLines(query, order.order_no)
  // An order without lines, or an online one, keeps the fee it was stored with.
  if (!lines.length || isOnlineOrder(order)) return storedFen
  const feesFen = toFen(sumFees(await readStoredFees(query, order.order_no)))
  // What remains is the price of the dishes: 128 due with 18 of service fee and 10 of other fees
  // leaves 100.
  const dishes = toYuan(toFen(order.final_amount) - storedFen - feesFen)
  // Where the old room had a fixed fee, an order that was charged a fee goes on paying. Otherwise
  // the oldest order alone, the last in the list, takes on that of the new room.
  const paysFixedFee = hasFixedFee(from) ? storedFen > 0 : order === orders.at(-1)
  const room = paysFixedFee ? to : withoutFixedFee(to)
  return toFen(roomFee(room, hasCombo(lines.filter(isUnreturned)), dishes))
}

export async function buildTransferStatements(query: QueryRows, transfer: Transfer, now: string) {
  const { from, to, orders } = transfer
  const noOrder = '源桌台没有进行中订单（可能已结账），无法转台'
  if (!orders.length) throw new Error(noOrder)
  const moved = await Promise.all(
    orders.map(async (order) => {
      const feeFen = await newRoomFeeFen(query, order, transfer)
      // With 128 due, an old fee of 18 and a new one of 30, the order now owes 140. A free order
      // still owes nothing.
      const dueFen = isFreeOrder(order)
        ? 0
        : toFen(order.final_amount) - toFen(order.service_fee) + feeFen
      return { order, feeFen, dueFen }
    }),
  )
  return {
    dueBefore: sumDue(orders),
    dueAfter: moved.reduce((sum, { dueFen }) => sum + dueFen, 0),
    statements: [
      occupyFreeTableStatement(to.id, now),
      mustBeAsRead(orders),
      ...moved.map(({ order: { order_no }, feeFen, dueFen }) =>
        mustChangeRow(
          updateRows(
            'orders',
            {
              table_id: to.id,
              service_fee: toYuan(feeFen),
              final_amount: toYuan(dueFen),
              updated_at: now,
            },
            {
              sql: `order_no = ? AND table_id = ? AND ${isOpenSql}`,
              params: [order_no, from.id],
            },
          ),
          // Another one may still be there.
          orders.length > 1 ? tableChangedMessage : noOrder,
        ),
      ),
      releaseTableStatement(from.id),
    ],
  }
}
