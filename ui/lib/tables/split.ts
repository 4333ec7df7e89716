import type { Id } from '@/common/id'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { isUnreturned, readOrderLines, type OpenOrder } from '@/ui/lib/orders/openOrder'
import {
  computeItemsOriginalFen,
  queryOrderAmountsFen,
  sumLines,
  type AmountOrder,
} from '@/ui/lib/pricing/orderAmounts'
import { insertInto, mustChangeRow, orderIdOf } from '@/ui/lib/sql'
import {
  asLine,
  closeEmptiedOrder,
  copyPart,
  linesLeft,
  readOpenOrders,
  repriceOrder,
  scaleMarketingFen,
  storedMarketingFen,
  takeFromLine,
  type LinePart,
} from './tableOrders'
import { occupyUnreservedTableStatement } from './tableStatus'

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
  return [taken, mustChangeRow(copy, `菜品「${line.dish_name}」转出写入失败`)]
}

const sourceChanged = (orderNo: string) => `源订单 ${orderNo} 状态已变化（可能已结账），拆台失败`

/** What becomes of an order that the moves leave, and the share of its reduction that goes along. */
async function leaveSource(query: QueryRows, order: OpenOrder, moves: LinePart[], now: string) {
  const errorMessage = sourceChanged(order.order_no)
  const lines = await readOrderLines(query, order.order_no)
  const left = linesLeft(lines, moves)
  const sums = sumLines(left)
  const reduction = await storedMarketingFen(query, order)
  const grossFen = computeItemsOriginalFen(lines)
  const marketingFen = scaleMarketingFen(reduction, grossFen, sums.originalFen)
  return {
    movedReduction: reduction - marketingFen,
    statements: left.length
      ? await repriceOrder(query, order, { sums, marketingFen, now, errorMessage })
      : closeEmptiedOrder(order.order_no, 'split', now, errorMessage),
  }
}

interface Split {
  from: Id
  to: Id
  moves: LinePart[]
  /** For a target without an open order. */
  newOrderNo: string
  operatorId: Id | null
}

/** It began with the order that it leaves, and so keeps that one's promotions. */
const insertTargetOrder = (
  split: Split,
  source: OpenOrder,
  guests: number,
  now: string,
): GuardedStatement =>
  mustChangeRow(
    insertInto('orders', {
      order_no: split.newOrderNo,
      table_id: split.to,
      guest_count: guests,
      status: 'confirmed',
      employee_id: split.operatorId,
      operator_id: split.operatorId,
      remark: '拆台转入',
      order_time: source.order_time ?? now,
      created_at: now,
      updated_at: now,
    }),
    '目标订单创建失败',
  )

export async function buildSplitStatements(query: QueryRows, split: Split, now: string) {
  const { moves } = split
  const openOrders = await readOpenOrders(query, split.from)
  const sourceOrderNos = [...new Set(moves.map(({ line }) => line.order_no))]
  const sourceOrders = sourceOrderNos.map((orderNo) => {
    const order = openOrders.find(({ order_no }) => order_no === orderNo)
    if (!order) throw new Error(sourceChanged(orderNo))
    return order
  })
  const sources = await Promise.all(
    sourceOrders.map((order) => leaveSource(query, order, moves, now)),
  )

  const guests = openOrders[0].guest_count || 1
  const joined = (await readOpenOrders(query, split.to)).at(0)
  const target: AmountOrder = joined ?? {
    order_no: split.newOrderNo,
    table_id: split.to,
    guest_count: guests,
  }
  const statements = [
    ...(joined ? [] : [insertTargetOrder(split, sourceOrders[0], guests, now)]),
    ...moves.flatMap((move) => buildMoveItemStatements(move, target.order_no, now)),
    ...sources.flatMap((source) => source.statements),
    ...(await repriceOrder(query, target, {
      sums: await queryOrderAmountsFen(query, target.order_no, moves.map(asLine)),
      marketingFen: sources.reduce(
        (sum, source) => sum + source.movedReduction,
        await storedMarketingFen(query, target),
      ),
      now,
      errorMessage: '目标订单状态已变化（可能已结账），拆台失败',
    })),
    occupyUnreservedTableStatement(split.to),
  ]
  return { statements, sourceOrderNos, targetOrderNo: target.order_no }
}
