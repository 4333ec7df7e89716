import type { Id } from '@/common/id'
import { toFen, toYuan } from '@/common/money'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { isOpenToPromotions } from '@/ui/lib/marketing/promotionMatches'
import { hasCombo } from '@/ui/lib/orders/cartLine'
import { computeOrderAdditionalFees, readStoredFees, sumFees } from '@/ui/lib/orders/fees'
import { lineSubtotalFen, thousandths } from '@/ui/lib/orders/lineAmounts'
import { isFreeOrder } from '@/ui/lib/orders/openOrder'
import { readRows } from '@/ui/lib/read'
import { isOpenSql, isUnreturnedSql, marksFor, sql } from '@/ui/lib/sql'

/** What decides the amount of a stored line, or of one that is about to be stored. */
export interface AmountLine {
  dish_id?: Id | null
  category_id?: Id | null
  price: number
  quantity: number
  /** Yuan before the line discount; without it price × quantity. */
  subtotal?: number | null
  /** Tenths. */
  discount_rate?: number | null
  is_gift?: number | boolean | null
  is_returned?: number | null
  status?: number | null
  combo_id?: Id | null
  combo_allow_marketing?: number | null
}

/** The amounts of a row of `orders`, in yuan. */
export interface AmountOrder {
  order_no: string
  /** Null is takeaway. */
  table_id?: Id | null
  guest_count?: number | null
  original_amount?: number | null
  discount_amount?: number | null
  /** Fraction. */
  discount_rate?: number | null
  wipe_zero_amount?: number | null
  service_fee?: number | null
  final_amount?: number | null
  pay_method?: string | null
  status?: string
  remark?: string | null
  /** Both decide its promotions. */
  member_id?: Id | null
  order_time?: string | null
  /** Missing for an order that the same transaction writes. */
  updated_at?: string | null
}

interface OrderSums {
  originalFen: number
  /** The part that promotions and the order discount may touch. */
  eligibleFen: number
  hasCombo: boolean
}

function lineFen(line: AmountLine): number {
  const fen = lineSubtotalFen(line)
  const rate = Number(line.discount_rate ?? 10)
  return rate > 0 && rate < 10 ? thousandths(fen, Math.round(rate * 100)) : fen
}

export const isLeft = (line: AmountLine) => line.is_returned !== 1 && Number(line.status ?? 0) !== 2
const counts = (line: AmountLine) => !line.is_gift && isLeft(line)

const sumFen = (lines: AmountLine[]) => lines.reduce((sum, line) => sum + lineFen(line), 0)

export function sumLines(lines: AmountLine[]): OrderSums {
  const counting = lines.filter(counts)
  return {
    originalFen: sumFen(counting),
    eligibleFen: sumFen(counting.filter(isOpenToPromotions)),
    hasCombo: hasCombo(lines.filter(isLeft)),
  }
}

export const computeItemsOriginalFen = (lines?: AmountLine[] | null): number =>
  sumLines(lines ?? []).originalFen

/** The same sums, worked out by the database over the lines as a transaction leaves them. */
const storedSumsSql = `
  SELECT COALESCE(SUM(fen), 0) AS original,
    COALESCE(SUM(CASE WHEN combo_id IS NOT NULL AND combo_allow_marketing = 0 THEN 0 ELSE fen END), 0)
      AS eligible
  FROM (
    SELECT combo_id, combo_allow_marketing,
      CASE WHEN discount_rate > 0 AND discount_rate < 10
        THEN (gross * CAST(ROUND(discount_rate * 100) AS INTEGER) + 500) / 1000
        ELSE gross END AS fen
    FROM (
      SELECT combo_id, combo_allow_marketing, discount_rate,
        COALESCE(CAST(ROUND(subtotal * 100) AS INTEGER),
          (CAST(ROUND(price * 100) AS INTEGER) * CAST(ROUND(quantity * 1000) AS INTEGER) + 500) / 1000
        ) AS gross
      FROM order_items
      WHERE order_no = ? AND ${isUnreturnedSql} AND COALESCE(is_gift, 0) = 0
    )
  )`

/** A rate of tenths or thousandths in whole thousandths; 1 is no discount. */
const permille = (discountRate: number | null | undefined) =>
  Math.round(Number(discountRate ?? 1) * 1000)

/** What an order discount, given as a fraction, takes off the eligible amount. */
export const orderDiscountFen = (eligibleFen: number, discountRate?: number | null): number =>
  thousandths(eligibleFen, 1000 - permille(discountRate))

async function readLines(query: QueryRows, orderNos: string | string[]): Promise<AmountLine[]> {
  const numbers = [orderNos].flat()
  if (!numbers.length) return []
  return readRows<AmountLine>(
    query,
    `SELECT dish_id, price, quantity, subtotal, discount_rate, is_gift, is_returned, status,
            combo_id, combo_allow_marketing
     FROM order_items WHERE order_no IN (${marksFor(numbers)})`,
    numbers,
  )
}

/** The sums over stored orders and over lines that are about to join them. */
export const queryOrderAmountsFen = async (
  query: QueryRows,
  orderNos: string | string[],
  extraLines: AmountLine[] = [],
): Promise<OrderSums> => sumLines([...(await readLines(query, orderNos)), ...extraLines])

/** What the order's rate took off; without one, the amount counts as a promotion. */
const storedDiscountFen = (order: AmountOrder): number =>
  permille(order.discount_rate) === 1000 ? 0 : toFen(order.discount_amount)

/**
 * The promotion reduction that an order's stored amounts imply. Without an order discount, the
 * stored discount is a plain amount that came with an order from outside, and counts as one.
 * It is never more than the dishes cost: the fees that an empty order lacks are no promotion.
 */
export function computeMarketingFen(order: AmountOrder, feesFen = 0): number {
  const original = toFen(order.original_amount)
  const dishes = original - storedDiscountFen(order) - toFen(order.wipe_zero_amount)
  const fees = isFreeOrder(order) ? 0 : toFen(order.service_fee) + feesFen
  return Math.max(0, Math.min(original, dishes + fees - toFen(order.final_amount)))
}

/** An order's additional fees at the given subtotal in yuan, by default its stored one. */
export const computeOrderFees = (
  query: QueryRows,
  order: AmountOrder,
  subtotal = Number(order.original_amount ?? 0),
) =>
  computeOrderAdditionalFees(query, {
    orderNo: order.order_no,
    subtotal,
    orderType: order.table_id === null ? 'takeout' : 'dine_in',
    peopleCount: order.guest_count || 1,
  })

/** Those that an order owes: placed without any, it is not charged what came since. */
export const readChargedFees = async (query: QueryRows, order: AmountOrder, subtotal?: number) =>
  (await readStoredFees(query, order.order_no)).length
    ? computeOrderFees(query, order, subtotal)
    : []

export const computeOrderFeesFen = async (...order: Parameters<typeof computeOrderFees>) =>
  toFen(sumFees(await computeOrderFees(...order)))

/**
 * All that the rate and the promotions take off an open order, in yuan. The discount was rounded by
 * itself, so the two are read as one.
 */
export async function storedReduction(query: QueryRows, order: AmountOrder): Promise<number> {
  const feesFen = await computeOrderFeesFen(query, order)
  return toYuan(computeMarketingFen({ ...order, discount_amount: 0 }, feesFen))
}

/**
 * Rewrites an open order's amounts. With `originalFromDb` they follow the lines as the earlier
 * statements of the same transaction left them, otherwise the sums given.
 */
export function buildOrderAmountUpdate({
  orderNo,
  newOriginalFen = 0,
  eligibleFen = newOriginalFen,
  discountRate,
  wipeZeroFen = 0,
  serviceFeeFen = 0,
  marketingFen = 0,
  feesFen = 0,
  isFree = false,
  now,
  originalFromDb = false,
  updatedAt,
  errorMessage = '订单状态已变化（可能已结账），操作失败',
}: {
  orderNo: string
  newOriginalFen?: number
  eligibleFen?: number
  /** Fraction. */
  discountRate?: number | null
  wipeZeroFen?: number
  serviceFeeFen?: number
  marketingFen?: number
  feesFen?: number
  /** It owes nothing, though its fees stay on record. */
  isFree?: boolean
  now: string
  originalFromDb?: boolean
  /** That of the order as it was read: changed since, it must be left alone. */
  updatedAt?: string | null
  errorMessage?: string
}): GuardedStatement {
  const sums = originalFromDb
    ? { sql: storedSumsSql, params: [orderNo] }
    : sql`SELECT ${newOriginalFen} AS original, ${Math.min(eligibleFen, newOriginalFen)} AS eligible`
  const due = sql`MAX(0, sums.original - sums.discount - ${wipeZeroFen}
    - MIN(${Math.max(0, marketingFen)}, sums.original)) + ${serviceFeeFen + feesFen}`
  return {
    ...sql`UPDATE orders
           SET original_amount = sums.original / 100.0,
               discount_amount = sums.discount / 100.0,
               service_fee = ${serviceFeeFen} / 100.0,
               final_amount = (${isFree ? 0 : due}) / 100.0,
               pay_method = ${isFree ? 'free' : { sql: "NULLIF(pay_method, 'free')" }},
               updated_at = ${now}
           FROM (SELECT original, (eligible * ${1000 - permille(discountRate)} + 500) / 1000 AS discount
                 FROM (${sums})) AS sums
           WHERE order_no = ${orderNo} AND ${{ sql: isOpenSql }}
             AND ${updatedAt === undefined ? 1 : sql`updated_at IS ${updatedAt}`}`,
    minChanges: 1,
    errorMessage,
  }
}
