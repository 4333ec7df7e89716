/*
 * Moves chosen dishes from the open orders of one table to another table, joining the newest open
 * order there or starting a new one. The moves are grouped by the order they leave; each such
 * order is repriced, or closed if nothing remains, and reports the money that leaves with its
 * dishes. The target is then repriced with the moved lines and those sums. Everything ends in one
 * list of statements whose order matters, since later guards look at what earlier statements
 * wrote.
 */
import { sameId, type Id } from '@/common/id'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { givenAway } from '@/ui/lib/orders/cartLine'
import type { CartTable } from '@/ui/lib/orders/cartTable'
import { noteDividedDish } from '@/ui/lib/orders/kitchenRecord'
import {
  isFreeOrder,
  isPlaced,
  isUnreturned,
  readOrderLines,
  type OpenOrder,
} from '@/ui/lib/orders/openOrder'
import { ofFurtherOrder, readCharges, takeOver } from '@/ui/lib/pricing/charges'
import type { AmountOrder } from '@/ui/lib/pricing/orderAmounts'
import { repriceOrder } from '@/ui/lib/pricing/repriceOrder'
import { insertInto, mustChangeRow, orderIdOf, type SqlRow } from '@/ui/lib/sql'
import { readToJoin } from './freeOrder'
import {
  asLine,
  closeEmptiedOrder,
  copyPart,
  countAsPlaced,
  linesLeft,
  mustBeAsRead,
  readOpenOrders,
  sumDue,
  takeFromLine,
  type LinePart,
} from './tableOrders'
import { occupyFreeTableStatement, occupyUnreservedTableStatement } from './tableStatus'

export async function readSplittableLines(query: QueryRows, tableId: Id) {
  const orders = await readOpenOrders(query, tableId)
  const lines = await Promise.all(orders.map((order) => readOrderLines(query, order.order_no)))
  return lines.flat().filter(isUnreturned)
}

/**
 * A whole line is simply reassigned to the target order. For a part, say 2 of 5, the stored line
 * shrinks to 3 and a copy with quantity 2 is written under the target.
 */
function buildMoveItemStatements(
  move: LinePart,
  orderNo: string,
  asGift: SqlRow,
  now: string,
): GuardedStatement[] {
  const { line, quantity } = move
  // The order is referred to by number because a newly created target has no id yet while the
  // statements are being built.
  const ofTarget = { order_id: orderIdOf(orderNo), order_no: orderNo, ...asGift }
  const taken = takeFromLine(move, ofTarget)
  if (quantity >= line.quantity) return [taken]
  const copy = copyPart(move, { ...ofTarget, created_at: now })
  return [
    taken,
    mustChangeRow(copy, `菜品「${line.dish_name}」转出写入失败`),
    noteDividedDish(line.id),
  ]
}

const sourceChanged = (orderNo: string) => `源订单 ${orderNo} 状态已变化（可能已结账），拆台失败`

/** What becomes of an order that the moves leave, and what goes along with them. */
async function leaveSource(query: QueryRows, order: OpenOrder, moves: LinePart[], now: string) {
  const errorMessage = sourceChanged(order.order_no)
  const [stored, charges] = await Promise.all([
    readOrderLines(query, order.order_no),
    readCharges(query, order),
  ])
  // The moves may include lines of other source orders; matching goes by line id, so those have no
  // effect here.
  const lines = linesLeft(stored, moves)
  // Runs even for an order that ends up empty, because the sum leaving with the dishes is taken
  // from this result.
  const repriced = await repriceOrder(query, order, { stored, lines, now, errorMessage })
  // Returned lines don't count, so an order left with nothing but returns is closed as well.
  const isEmptied = !lines.length
  const { dueFen, statements } = isEmptied
    ? { dueFen: 0, statements: closeEmptiedOrder(order, 'split', now, errorMessage) }
    : repriced
  // Dishes of a free order bring no money to the target.
  const leavingFen = isFreeOrder(order) ? 0 : repriced.leavingFen
  return { order, charges, isEmptied, leavingFen, dueFen, statements }
}

interface Split {
  from: CartTable
  to: CartTable
  /**
   * Must not be empty, and each line's order must be among the open orders of `from`.
   */
  moves: LinePart[]
  /** All open orders, newest first, as they were when the sums were shown. */
  orders: OpenOrder[]
  /** For a target without an open order. */
  newOrderNo: string
  /**
   * Written only when a new target order is inserted.
   */
  operatorId: Id | null
}

/** It began with the order that it leaves, and so keeps that one's promotions. */
const insertTargetOrder = (split: Split, target: AmountOrder, now: string): GuardedStatement =>
  mustChangeRow(
    insertInto('orders', {
      order_no: target.order_no,
      table_id: split.to.id,
      guest_count: target.guest_count ?? 1,
      status: 'confirmed',
      employee_id: split.operatorId,
      operator_id: split.operatorId,
      remark: '拆台转入',
      order_time: target.order_time ?? now,
      created_at: now,
      updated_at: now,
    }),
    '目标订单创建失败',
  )

export async function buildSplitStatements(query: QueryRows, split: Split, now: string) {
  const { from, to, moves, orders } = split
  const ordersAt = ({ id }: CartTable) => orders.filter(({ table_id }) => sameId(table_id, id))
  // One entry per distinct order, so two dishes from the same order reprice it once. The entries
  // follow the order of the moves, and the first one supplies the time and fees of a new target.
  const sources = await Promise.all(
    [...new Set(moves.map(({ line }) => line.order_no))].map((orderNo) => {
      const order = ordersAt(from).find(({ order_no }) => order_no === orderNo)
      if (!order) throw new Error(sourceChanged(orderNo))
      return leaveSource(query, order, moves, now)
    }),
  )

  // The list is newest first, so this is the latest open order at the target table.
  const joined = ordersAt(to).at(0)
  const touched = [...sources.map(({ order }) => order), ...(joined ? [joined] : [])]
  const target: AmountOrder = joined ?? {
    order_no: split.newOrderNo,
    table_id: to.id,
    guest_count: ordersAt(from)[0].guest_count || 1,
    order_time: sources[0].order.order_time,
  }
  const rates = sources[0].charges.fees
  // The result is free only if every order involved is. When a free order meets a paying one, the
  // dishes from the free order are marked as given away instead.
  const isFree = touched.every(isFreeOrder)
  const isGivenAway = (order: OpenOrder) => !isFree && isFreeOrder(order)
  const into = await readToJoin(query, target, isFree)
  // An existing target keeps its own charges. A new one takes the fees of the first source, or
  // those read for the target if that source has none.
  const charges = joined
    ? into.charges
    : ofFurtherOrder({ table: to, fees: rates.length ? rates : into.charges.fees })
  const asGift = ({ line }: LinePart) =>
    sources.some(({ order }) => order.order_no === line.order_no && isGivenAway(order))
      ? givenAway
      : {}
  // Only emptied sources hand over their charges; an order that stays open keeps its own. The
  // joining sums add up, so sources giving 3000 and 1500 fen bring 4500.
  const { dueFen, statements } = await repriceOrder(query, into.order, {
    stored: into.lines,
    lines: [...into.lines, ...moves.map((move) => ({ ...asLine(move), ...asGift(move) }))],
    joiningFen: sources.reduce((sum, { leavingFen }) => sum + leavingFen, 0),
    charges: sources
      .filter(({ isEmptied }) => isEmptied)
      .reduce(
        (own, { order, charges }) =>
          takeOver(own, isGivenAway(order) ? ofFurtherOrder(charges) : charges, to),
        charges,
      ),
    isFree,
    now,
    errorMessage: '目标订单状态已变化（可能已结账），拆台失败',
  })
  // A new order is inserted before lines point to it. The check of the source table compares
  // `updated_at`, so it precedes the statements for the sources. Those follow the moves, because
  // an emptied order can be closed only once no unreturned line is left on it.
  return {
    target,
    sources,
    /** Of all orders that the split touches. */
    dueBefore: sumDue(touched),
    dueAfter: sources.reduce((sum, source) => sum + source.dueFen, dueFen),
    statements: [
      ...(joined ? [] : [insertTargetOrder(split, target, now)]),
      ...(!joined || touched.some(isPlaced) ? countAsPlaced(target.order_no, touched) : []),
      ...into.statements,
      ...moves.flatMap((move) => buildMoveItemStatements(move, target.order_no, asGift(move), now)),
      mustBeAsRead(ordersAt(from)),
      ...sources.flatMap((source) => source.statements),
      ...statements,
      (joined ? occupyUnreservedTableStatement : occupyFreeTableStatement)(to.id, now),
    ],
  }
}
