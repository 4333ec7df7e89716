import { toYuan } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { ranked, ratio } from './figures'
import { countedLinesSql, countedOrdersSql, discountsSql } from './revenue'
import { addUp, inSpanSql, LINE_DAYS, readInPieces, sumFenSql, sumOf, type Span } from './span'

/** What promotions and coupons took off an order; rounded, or the noise of floats would count. */
const residualSql = `MAX(0, ROUND(${discountsSql} - COALESCE(discount_amount, 0), 2))`

/** For each kind: which rows are of it, and the yuan (or points) that such a row brings. */
type Kinds<Kind extends string> = Record<Kind, [when: string, amount: string]>

interface Tally {
  count: number
  amount: number
}

/** Counts and sums all kinds in one pass over the rows that `select` is given. */
async function tally<Kind extends string>(
  kinds: Kinds<Kind>,
  select: (columns: string) => Promise<Record<string, number>[]>,
) {
  const entries = Object.entries<[string, string]>(kinds)
  const columns = entries.map(
    ([kind, [when, amount]]) =>
      `TOTAL(${when}) AS ${kind}Count, ${sumFenSql(`IIF(${when}, ${amount}, 0)`)} AS ${kind}Fen`,
  )
  const rows = await select(columns.join())
  return Object.fromEntries(
    entries.map(([kind]) => [
      kind,
      { count: sumOf(rows, `${kind}Count`), amount: toYuan(sumOf(rows, `${kind}Fen`)) },
    ]),
  ) as Record<Kind, Tally>
}

const tallyOrders = (query: QueryRows, span: Span) =>
  tally(
    {
      orderDiscounts: ['discount_amount > 0', 'discount_amount'],
      // A free order is stored at 0: what was waived lies in its residual.
      freeOrders: [`pay_method = 'free'`, 'final_amount + residual'],
      promotions: ['residual > 0', 'residual'],
      promotedOrders: ['residual > 0', 'final_amount'],
      pointsDeductions: ['points_used > 0', 'points_deduction_amount'],
      pointsUsed: ['points_used > 0', 'points_used'],
    },
    (columns) =>
      readInPieces(
        query,
        span,
        `WITH counted AS MATERIALIZED (
           SELECT discount_amount, final_amount, pay_method, points_used, points_deduction_amount,
                  ${residualSql} AS residual
           FROM orders o WHERE ${countedOrdersSql})
         SELECT ${columns} FROM counted`,
        { days: LINE_DAYS },
      ),
  )

const tallyLines = (query: QueryRows, span: Span) =>
  tally(
    {
      itemDiscounts: ['i.discount_rate < 10', 'price * quantity * (10 - i.discount_rate) / 10'],
      gifts: ['is_gift = 1 AND is_returned IS NOT 1', 'price * quantity'],
    },
    (columns) =>
      readInPieces(query, span, `SELECT ${columns} ${countedLinesSql} AND i.status IS NOT 2`, {
        days: LINE_DAYS,
      }),
  )

/** A discount coupon's face is a rate; what it took off stands with the order it was used on. */
const couponValueSql = `IIF(COALESCE(m.coupon_type, c.type) = 'discount',
  (SELECT a.discount_amount FROM orders o CROSS JOIN order_activities a ON a.order_no = o.order_no
   WHERE o.id = m.order_id AND +a.activity_type = 'coupon'),
  COALESCE(m.discount_value, c.discount_value))`

async function readUsedCoupons(query: QueryRows, span: Span) {
  const rows = await readInPieces<{ name: string | null; count: number; fen: number }>(
    query,
    span,
    `SELECT COALESCE(NULLIF(m.coupon_name, ''), c.name) AS name, COUNT(*) AS count,
            ${sumFenSql(couponValueSql)} AS fen
     FROM member_coupons m LEFT JOIN coupons c ON c.id = m.coupon_id
     WHERE +m.status = 1 AND ${inSpanSql('m.used_at')} GROUP BY 1`,
  )
  const coupons = addUp(rows, (row) => row.name, ['count', 'fen'])
  return ranked(coupons, (coupon) => coupon.count).map(({ name, count, fen }) => ({
    name,
    count,
    amount: toYuan(fen),
    average: toYuan(fen / count),
  }))
}

export async function loadMarketingEffectStats(query: QueryRows, span: Span) {
  const { promotedOrders, pointsUsed, ...orders } = await tallyOrders(query, span)
  return {
    ...orders,
    ...(await tallyLines(query, span)),
    pointsUsed: pointsUsed.amount,
    avgPromotedOrder: ratio(promotedOrders.amount, promotedOrders.count),
    coupons: await readUsedCoupons(query, span),
  }
}

export type MarketingEffectStats = Awaited<ReturnType<typeof loadMarketingEffectStats>>
