/*
 * Sums up the dishes returned and the dishes added over a span of days. Both loaders read the span
 * in pieces and add the rows up again in memory, since one dish or reason can turn up in several
 * pieces. Shares and averages are taken only from those final sums, and the lists are ranked last.
 */
import { roundQuantity } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { percentOf, ranked, ratio } from './figures'
import { hourSql, queryOrderCount } from './revenue'
import { addUp, inSpanSql, readInPieces, sumOf, type Span } from './span'

/* Dishes that were returned or added. Their amounts are stored unrounded, and added up so. */

interface Change {
  dish_name: string
  count: number
  quantity: number
  amount: number
}

/**
 * The ten most frequent, whatever their amounts. Quantities are rounded only after the adding up,
 * so that no rounding error builds up.
 */
const topDishes = <Row extends Change>(dishes: Row[]) =>
  ranked(dishes, (dish) => dish.count)
    .slice(0, 10)
    .map((dish) => ({ ...dish, quantity: roundQuantity(dish.quantity) }))

interface Return extends Change {
  reason: string
  is_served: number | null
  cost: number
}

export async function loadDishRefundStats(query: QueryRows, span: Span) {
  const rows = await readInPieces<Return>(
    query,
    span,
    `SELECT dish_name, COALESCE(NULLIF(refund_reason, ''), '未填写') AS reason, is_served,
            COUNT(*) AS count, TOTAL(quantity) AS quantity, TOTAL(refund_amount) AS amount,
            TOTAL(cost_amount) AS cost
     FROM order_item_refunds WHERE ${inSpanSql('refund_time')} GROUP BY +dish_name, 2, 3`,
  )
  // One read serves both groupings: the rows are split by dish, reason and served state, and each
  // call folds them along one key.
  const by = (key: keyof Return) =>
    addUp(rows, (row) => row[key], ['count', 'quantity', 'amount', 'cost'])
  // A row whose `is_served` is null is in neither list, though the totals include it.
  const served = rows.filter((row) => row.is_served === 1)
  const unserved = rows.filter((row) => row.is_served === 0)
  const totalCount = sumOf(rows, 'count')
  const totalCost = sumOf(rows, 'cost')
  // The rate takes the cost of served dishes as lost: with 20 in all and 10 of it served, (20 -
  // 10) ÷ 20 gives 50 %.
  const servedCost = sumOf(served, 'cost')
  return {
    totalCount,
    totalAmount: sumOf(rows, 'amount'),
    totalCost,
    avgCost: ratio(totalCost, totalCount),
    servedCount: sumOf(served, 'count'),
    unservedCount: sumOf(unserved, 'count'),
    servedCost,
    costRecoveryRate: percentOf(totalCost - servedCost, totalCost),
    reasons: ranked(by('reason'), (row) => row.count).map((row) => ({
      ...row,
      percentage: percentOf(row.count, totalCount),
    })),
    dishes: topDishes(by('dish_name')).map((dish) => ({
      ...dish,
      costRate: percentOf(dish.cost, dish.amount),
    })),
  }
}

export type DishRefundStats = Awaited<ReturnType<typeof loadDishRefundStats>>

const meals = [
  { name: '早餐(6-10点)', first: 6, last: 10 },
  { name: '午餐(11-13点)', first: 11, last: 13 },
  { name: '晚餐(17-20点)', first: 17, last: 20 },
]

/**
 * Whole hours, both ends included: 10:59 has hour 10 and is still breakfast, while 14:30 fits no
 * meal.
 */
const mealAt = (hour: number) =>
  meals.find(({ first, last }) => hour >= first && hour <= last)?.name ?? '其他时段'

export async function loadDishAdditionStats(query: QueryRows, span: Span) {
  const found = await readInPieces<Change & { order_id: unknown; hour: number }>(
    query,
    span,
    `SELECT order_id, dish_name, ${hourSql('add_time')} AS hour, 1 AS count, quantity,
            price * quantity AS amount
     FROM order_item_additions WHERE ${inSpanSql('add_time')}`,
  )
  const rows = found.map((row) => ({ ...row, period: mealAt(row.hour) }))
  const by = (key: 'dish_name' | 'period') =>
    addUp(rows, (row) => row[key], ['count', 'quantity', 'amount'])
  // Counts orders, not additions: three additions to one order make 1, so `avgAmount` is the
  // average per order.
  const totalCount = new Set(rows.map((row) => row.order_id)).size
  const totalAmount = sumOf(rows, 'amount')
  return {
    totalCount,
    totalAmount,
    avgAmount: ratio(totalAmount, totalCount),
    orderPercentage: percentOf(totalCount, (await queryOrderCount(query, span)) || 1),
    dishes: topDishes(by('dish_name')),
    periods: ranked(by('period'), (row) => row.amount),
  }
}

export type DishAdditionStats = Awaited<ReturnType<typeof loadDishAdditionStats>>
