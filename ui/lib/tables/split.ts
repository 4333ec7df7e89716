import { sameId, type Id } from '@/common/id'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import type { CartTable } from '@/ui/lib/orders/cartTable'
import { noteDividedDish, notePlaced } from '@/ui/lib/orders/kitchenRecord'
import {
  isFreeOrder,
  isPlaced,
  isUnreturned,
  readOrderLines,
  type OpenOrder,
} from '@/ui/lib/orders/openOrder'
import { ofFurtherOrder, readCharges, takeOver } from '@/ui/lib/pricing/charges'
import { orderDiscountFen, sumLines, type AmountOrder } from '@/ui/lib/pricing/orderAmounts'
import { repriceOrder } from '@/ui/lib/pricing/repriceOrder'
import { insertInto, mustChangeRow, orderIdOf } from '@/ui/lib/sql'
import {
  asLine,
  closeEmptiedOrder,
  copyPart,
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

function buildMoveItemStatements(move: LinePart, orderNo: string, now: string): GuardedStatement[] {
  const { line, quantity } = move
  const ofTarget = { order_id: orderIdOf(orderNo), order_no: orderNo }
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
  const lines = linesLeft(stored, moves)
  const repriced = await repriceOrder(query, order, { stored, lines, now, errorMessage })
  const isEmptied = !lines.length
  const { dueFen, statements } = isEmptied
    ? { dueFen: 0, statements: closeEmptiedOrder(order, 'split', now, errorMessage) }
    : repriced
  return { order, charges, isEmptied, leavingFen: repriced.leavingFen, dueFen, statements }
}

/** Dishes that were given away cost nothing in another order either, whatever its rate. */
function givenFen(order: OpenOrder, moves: LinePart[], target: AmountOrder): number {
  const given = moves.filter(({ line }) => line.order_no === order.order_no).map(asLine)
  const { originalFen, eligibleFen } = sumLines(given)
  return originalFen - orderDiscountFen(eligibleFen, target.discount_rate)
}

interface Split {
  from: CartTable
  to: CartTable
  moves: LinePart[]
  /** All open orders, newest first, as they were when the sums were shown. */
  orders: OpenOrder[]
  /** For a target without an open order. */
  newOrderNo: string
  operatorId: Id | null
}

/** Whether dishes that were ordered are among them. */
const movesPlaced = ({ orders, moves }: Split): boolean =>
  moves.some(({ line }) => isPlaced(orders.find(({ order_no }) => order_no === line.order_no)))

/** It began with the order that it leaves, and so keeps that one's promotions. */
const insertTargetOrder = (split: Split, target: AmountOrder, now: string): GuardedStatement =>
  mustChangeRow(
    insertInto('orders', {
      order_no: target.order_no,
      table_id: split.to.id,
      guest_count: target.guest_count ?? 1,
      status: movesPlaced(split) ? 'confirmed' : 'pending',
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
  const sources = await Promise.all(
    [...new Set(moves.map(({ line }) => line.order_no))].map((orderNo) => {
      const order = ordersAt(from).find(({ order_no }) => order_no === orderNo)
      if (!order) throw new Error(sourceChanged(orderNo))
      return leaveSource(query, order, moves, now)
    }),
  )

  const joined = ordersAt(to).at(0)
  const target: AmountOrder = joined ?? {
    order_no: split.newOrderNo,
    table_id: to.id,
    guest_count: ordersAt(from)[0].guest_count || 1,
    order_time: sources[0].order.order_time,
  }
  const rates = sources[0].charges.fees
  const own = await readCharges(query, target)
  const charges = joined
    ? own
    : ofFurtherOrder({ table: to, fees: rates.length ? rates : own.fees })
  const stored = await readOrderLines(query, target.order_no)
  const { dueFen, statements } = await repriceOrder(query, target, {
    stored,
    lines: [...stored, ...moves.map(asLine)],
    joiningFen: sources.reduce(
      (sum, { order, leavingFen }) =>
        sum + (isFreeOrder(order) ? givenFen(order, moves, target) : leavingFen),
      0,
    ),
    charges: sources
      .filter(({ isEmptied }) => isEmptied)
      .reduce((charges, source) => takeOver(charges, source.charges, to), charges),
    isFree: [...sources.map(({ order }) => order), ...(joined ? [joined] : [])].every(isFreeOrder),
    now,
    errorMessage: '目标订单状态已变化（可能已结账），拆台失败',
  })
  return {
    target,
    sources,
    /** Of all orders that the split touches. */
    dueBefore: sumDue([...sources.map(({ order }) => order), ...(joined ? [joined] : [])]),
    dueAfter: sources.reduce((sum, source) => sum + source.dueFen, dueFen),
    statements: [
      ...(joined ? [] : [insertTargetOrder(split, target, now)]),
      ...moves.flatMap((move) => buildMoveItemStatements(move, target.order_no, now)),
      mustBeAsRead(ordersAt(from)),
      ...sources.flatMap((source) => source.statements),
      ...statements,
      (joined ? occupyUnreservedTableStatement : occupyFreeTableStatement)(to.id, now),
      ...(movesPlaced(split) ? [notePlaced(target.order_no)] : []),
    ],
  }
}
