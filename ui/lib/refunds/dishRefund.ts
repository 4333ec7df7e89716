import { roundTo, toFen, toYuan } from '@/common/money'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { isOpenToPromotions } from '@/ui/lib/marketing/promotionMatches'
import type { Signature } from '@/ui/lib/menu/stock'
import { readStoredFees, sumFees, type FeeRecord } from '@/ui/lib/orders/fees'
import {
  isOnlineOrder,
  isUnreturned,
  readOrderLines,
  type StoredLine,
} from '@/ui/lib/orders/openOrder'
import type { StoredOrder } from '@/ui/lib/orders/orderList'
import {
  computeItemsOriginalFen,
  orderDiscountFen,
  readChargedFees,
} from '@/ui/lib/pricing/orderAmounts'
import { repriceOrder } from '@/ui/lib/pricing/repriceOrder'
import { readRow } from '@/ui/lib/read'
import { grossSql } from '@/ui/lib/reports/revenue'
import { isOpenSql, mustChangeRow, updateRows } from '@/ui/lib/sql'
import { recordReturn, returnedColumns } from '@/ui/lib/tables/returnDish'
import {
  copyPart,
  linesLeft,
  servingState,
  takeFromLine,
  type LinePart,
} from '@/ui/lib/tables/tableOrders'
import { releaseTableOfOrder } from '@/ui/lib/tables/tableStatus'
import {
  lacksAccount,
  pointsEarnedBy,
  readAccount,
  refundBalance,
  returnCoupons,
  returnSpentPoints,
  takeBackGains,
  type Account,
} from './member'
import { paidLeftFen, readAppliedDeposit, refuseExcess, type AppliedDeposit } from './orderRefund'
import { bookRefund, isPaidOnline, refundedBy, unchangedOrder, type Reversal } from './refundRows'
import { buildStockRestoreOps, planRestock } from './stock'

export const takesDishesBack = ({ status }: StoredOrder): boolean =>
  ['pending', 'confirmed', 'completed'].includes(status)

export const isPaid = ({ status }: StoredOrder): boolean => status === 'completed'

export const refundableLines = (lines: StoredLine[]): StoredLine[] =>
  lines.filter((line) => isUnreturned(line) && !line.is_gift)

/** An order with all its lines, and the parts of them that go back. */
export interface DishRefund {
  order: StoredOrder
  lines: StoredLine[]
  parts: LinePart[]
}

const closedReasons: Record<string, string | undefined> = {
  partial_refunded: '已按金额退过款，不能再退菜；其余金额请用「退款」退还',
  refunded: '该订单已退款',
}

/** Why no dish of an order can go back, or null. */
export function refuseDishes(
  { order, lines }: Pick<DishRefund, 'order' | 'lines'>,
  deposit?: AppliedDeposit,
): string | null {
  const closed = closedReasons[order.status]
  if (closed) return closed
  if (!takesDishesBack(order) || !refundableLines(lines).length) return '没有可退的菜品'
  if (!isPaid(order)) return null
  if (isPaidOnline(order) || order.pay_method === 'mixed') {
    return '在线/组合支付订单的退款需原路退回支付渠道，请使用「整单退款」（支持部分金额）'
  }
  return deposit && !paidLeftFen(order, deposit)
    ? '账单已由押金全额支付，不能单独退菜；押金随「全额退款」退还'
    : null
}

async function readRefusal(query: QueryRows, dishRefund: DishRefund, refundFen: number) {
  const { order } = dishRefund
  const deposit = await readAppliedDeposit(query, order)
  return refuseDishes(dishRefund, deposit) ?? refuseExcess(order, refundFen, deposit)
}

/** What lines cost, less the parts that left them; a half fen has gone with these. */
const sumPaidFen = (lines: StoredLine[]): number =>
  lines.reduce((sum, line) => sum - Math.round(-roundTo(Number(line.paid_amount) * 100, 4)), 0)

/** The paid order without the returned dishes, in fen. They bring back what they cost. */
async function priceDishRefund(query: QueryRows, { order, lines, parts }: DishRefund) {
  const before = toFen(order.final_amount)
  const service = toFen(order.service_fee)
  const sold = linesLeft(lines, [])
  const left = linesLeft(lines, parts)
  const original = computeItemsOriginalFen(left)
  if (original <= 0) {
    const nothing = { original: 0, discount: 0, wiped: 0, byPoints: 0, fees: [], final: 0 }
    return { ...nothing, service, refund: before }
  }

  const isOnline = isOnlineOrder(order)
  let dishesBefore = sumPaidFen(sold)
  let dishes = sumPaidFen(left)
  // Earlier versions did not store what each dish cost, and may have paid back too little before.
  if (sold.some(({ paid_amount }) => paid_amount == null)) {
    const feesBefore = isOnline ? [] : await readStoredFees(query, order.order_no)
    dishesBefore = Math.max(0, before - service - toFen(sumFees(feesBefore)))
    const originalBefore = computeItemsOriginalFen(sold)
    dishes = Math.max(
      Math.round((dishesBefore * original) / originalBefore),
      dishesBefore - (originalBefore - original),
    )
  }
  const fees = await readChargedFees(query, order, toYuan(original))
  // What head office charged for an order from outside does not follow its dishes.
  const charges = isOnline ? before - dishesBefore : service + toFen(sumFees(fees))
  const final = Math.min(before, dishes + charges)

  // What was taken off shrinks with the dishes, also 抹零 and what points paid: promotions are what
  // these leave of it.
  const reduced = Math.max(0, original - dishes)
  const eligible = computeItemsOriginalFen(left.filter(isOpenToPromotions))
  const discount = Math.min(reduced, orderDiscountFen(eligible, order.discount_rate || 1))
  const shrink = (yuan: number | null | undefined) =>
    dishesBefore ? Math.round((toFen(yuan) * dishes) / dishesBefore) : toFen(yuan)
  const wiped = Math.min(reduced - discount, shrink(order.wipe_zero_amount))
  const byPoints = Math.min(reduced - discount - wiped, shrink(order.points_deduction_amount))
  return { original, discount, wiped, byPoints, service, fees, final, refund: before - final }
}

/** What returned dishes of a paid order bring back, in fen, or why they can't go back. */
export async function quoteDishRefund(query: QueryRows, dishRefund: DishRefund) {
  const { original, refund } = await priceDishRefund(query, dishRefund)
  return {
    refundFen: refund,
    /** Spent points that a whole refund would give back. */
    lostPoints: original === 0 && refund > 0 ? (dishRefund.order.points_used ?? 0) : 0,
    refusal: await readRefusal(query, dishRefund, refund),
  }
}

const ordersPage = '订单页退菜'
const orderChanged = '订单状态已变化，无法退菜'

/** A part of a line becomes a returned line of its own. */
function returnPart({ order, by }: Reversal, part: LinePart): GuardedStatement[] {
  const { line, quantity } = part
  const cause = { reason: ordersPage, operator: by.operator_name, now: by.created_at }
  const returned = returnedColumns(cause)
  const take = takeFromLine(part, returned)
  const record = recordReturn(order, part, cause)
  if (quantity >= line.quantity) {
    return [{ ...take, errorMessage: `菜品「${line.dish_name}」已被退菜，请刷新后重试` }, record]
  }
  const splitOff = copyPart(part, { ...returned, created_at: by.created_at })
  const errorMessage = `菜品「${line.dish_name}」退菜审计行写入失败`
  return [take, mustChangeRow(splitOff, errorMessage), record]
}

/**
 * A paid order's fees are its stored rows, in their order. They keep their ids: head office hears
 * of no deleted fee, and would have each of them twice.
 */
function rewriteFees({ order_no }: StoredOrder, fees: FeeRecord[]): GuardedStatement[] {
  const stored = 'FROM order_additional_fees WHERE order_no = ?'
  if (!fees.length) return [{ sql: `DELETE ${stored}`, params: [order_no] }]
  return fees.map(({ amount, base_amount }, place) =>
    updateRows(
      'order_additional_fees',
      { amount, base_amount: base_amount ?? 0 },
      { sql: `id = (SELECT id ${stored} ORDER BY id LIMIT 1 OFFSET ?)`, params: [order_no, place] },
    ),
  )
}

function payBack(reversal: Reversal, account: Account | undefined, fen: number) {
  const { order } = reversal
  const points = account ? pointsEarnedBy(order, fen) : 0
  return [
    bookRefund(reversal, `RFD${order.order_no}${Date.now().toString(36).toUpperCase()}`, {
      refund_amount: toYuan(fen),
      extra_data: JSON.stringify({ source: 'dish_refund' }),
    }),
    ...(account ? takeBackGains(reversal, { fen, points }, '退菜积分回扣') : []),
    {
      sql: 'UPDATE orders SET points_earned = MAX(0, points_earned - ?) WHERE id = ?',
      params: [points, order.id],
    },
    ...refundBalance(reversal, account, fen, {
      remark: '退菜退款',
      errorMessage: '会员退菜回补记账失败',
    }),
  ]
}

/** An order that the orders page leaves without a dish has nothing to wait for. */
async function planReturn(query: QueryRows, { order, parts }: DishRefund, by: Signature) {
  const stored = await readOrderLines(query, order.order_no)
  const left = linesLeft(stored, parts)
  // A full gift goes with what has earned it: it can't be returned, and would keep the table.
  const gifts = left.every((line) => line.full_gift_activity_id != null) ? left : []
  const lines = gifts.length ? [] : left
  const { dueFen, statements } = await repriceOrder(query, order, {
    ...{ stored, lines },
    now: by.created_at,
    errorMessage: orderChanged,
  })
  const reversal = { order, by }
  const cancel = updateRows(
    'orders',
    { status: 'cancelled', final_amount: 0, ...refundedBy(reversal) },
    { sql: `id = ? AND ${isOpenSql}`, params: [order.id] },
  )
  return {
    statements: [
      ...parts.flatMap((part) => returnPart(reversal, part)),
      ...statements,
      ...(lines.length
        ? []
        : [cancel, returnCoupons(reversal), releaseTableOfOrder(order.order_no)]),
    ],
    refundFen: toFen(order.final_amount) - (lines.length ? dueFen : 0),
    calledOff: [
      ...parts,
      ...gifts
        .filter((line) => servingState(line) === 'waiting')
        .map((line) => ({ line, quantity: line.quantity })),
    ],
    isUnpaid: false,
    goneDishes: [],
  }
}

export async function planDishRefund(query: QueryRows, dishRefund: DishRefund, by: Signature) {
  const { order, parts } = dishRefund
  if (!isPaid(order)) return planReturn(query, dishRefund, by)
  const reversal = { order, by }
  const { original, discount, wiped, byPoints, service, fees, final, refund } =
    await priceDishRefund(query, dishRefund)
  const isEmptied = original === 0
  const { soldFor } = (await readRow<{ soldFor: number }>(
    query,
    `SELECT ${grossSql()} AS soldFor FROM orders o WHERE id = ?`,
    [order.id],
  ))!
  const refusal = await readRefusal(query, dishRefund, refund)
  if (refusal) throw new Error(refusal)
  const account = await readAccount(query, order)
  const restock = await planRestock(query, parts)
  return {
    statements: [
      ...parts.flatMap((part) => returnPart(reversal, part)),
      mustChangeRow(
        updateRows(
          'orders',
          {
            original_amount: toYuan(original),
            discount_amount: toYuan(discount),
            wipe_zero_amount: toYuan(wiped),
            points_deduction_amount: toYuan(byPoints),
            service_fee: toYuan(service),
            final_amount: toYuan(final),
            updated_at: by.created_at,
            ...(isEmptied && { status: 'refunded', ...refundedBy(reversal) }),
          },
          unchangedOrder(order),
        ),
        orderChanged,
      ),
      ...(isEmptied ? [returnCoupons(reversal)] : []),
      // Points that paid for everything are all there is to give back.
      ...(isEmptied && account && !soldFor ? returnSpentPoints(reversal) : []),
      ...rewriteFees(order, fees),
      ...(refund > 0 ? payBack(reversal, account, refund) : []),
      ...buildStockRestoreOps(reversal, restock, '退菜回填'),
    ],
    refundFen: refund,
    calledOff: [],
    /** The refund is booked, but there is no account to take it. */
    isUnpaid: refund > 0 && lacksAccount(order, account),
    goneDishes: restock.goneDishes,
  }
}
