import type { Id } from '@/common/id'
import { toYuan } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { ratio } from '@/ui/lib/reports/figures'
import { countedOrdersSql, countedRefundsSql, daySql, grossSql } from '@/ui/lib/reports/revenue'
import { addUp, readInPieces, sumFenSql, sumOf, type Span } from '@/ui/lib/reports/span'
import type { Attribution } from './promotions'

interface Promotion {
  type: Attribution['activity_type']
  activity_id: Id | null
}

interface Named extends Promotion {
  /** At the time of the order: a renamed promotion has a row for each name. */
  name: string | null
}

interface Share extends Named {
  order_count: number
  discountFen: number
  revenueFen: number
  /** The part of the revenue that members brought. */
  memberFen: number
  /** Ids joined by commas; pieces can't count them, since a member comes back. */
  members: string | null
}

const sharesSql = `
  SELECT a.activity_type AS type, a.activity_id, a.activity_name AS name,
         COUNT(DISTINCT o.id) AS order_count, group_concat(DISTINCT o.member_id) AS members,
         ${sumFenSql('a.discount_amount')} AS discountFen,
         ${sumFenSql(grossSql())} AS revenueFen,
         ${sumFenSql(`IIF(o.member_id IS NULL, 0, ${grossSql()})`)} AS memberFen
  FROM orders o CROSS JOIN order_activities a ON a.order_no = o.order_no
  WHERE ${countedOrdersSql} GROUP BY 1, 2, 3`

interface Day {
  date: string
  orders: number
  discountFen: number
  grossFen: number
}

const attributedSql = 'FROM order_activities WHERE order_no = o.order_no'

const daysSql = `
  SELECT ${daySql('o.order_time')} AS date, COUNT(*) AS orders, ${sumFenSql(grossSql())} AS grossFen,
         ${sumFenSql(`(SELECT TOTAL(discount_amount) ${attributedSql})`)} AS discountFen
  FROM orders o WHERE ${countedOrdersSql} AND EXISTS (SELECT 1 ${attributedSql})
  GROUP BY 1 ORDER BY 1`

/** A refund stands here once for each promotion of its order, whenever that was placed. */
type Refund = Named & { id: Id; refundFen: number; of_member: 0 | 1 }

const refundsSql = `
  SELECT DISTINCT p.id, a.activity_type AS type, a.activity_id, a.activity_name AS name,
         ROUND(COALESCE(p.refund_amount, 0) * 100) AS refundFen,
         EXISTS (SELECT 1 FROM orders WHERE order_no = p.order_no AND member_id IS NOT NULL) AS of_member
  FROM payment_transactions p CROSS JOIN order_activities a ON a.order_no = p.order_no
  WHERE ${countedRefundsSql}`

const promotionKey = ({ type, activity_id }: Promotion) => `${type} ${activity_id}`
const nameKey = (named: Named) => `${promotionKey(named)} ${named.name}`

/** Each refund comes off one row: that of its order's name, or another of the same promotion. */
function takeOff(refunds: Refund[], shares: Share[]) {
  for (const refund of refunds) {
    if (refund.activity_id === null) continue
    const share =
      shares.find((each) => nameKey(each) === nameKey(refund)) ??
      shares.find((each) => promotionKey(each) === promotionKey(refund))
    if (!share) continue
    share.revenueFen -= refund.refundFen
    if (refund.of_member) share.memberFen -= refund.refundFen
  }
}

function effectOfEach(pieces: Share[], refunds: Refund[]) {
  const members = new Map(pieces.map((share) => [nameKey(share), new Set<string>()]))
  for (const share of pieces) {
    const seen = members.get(nameKey(share))!
    for (const id of share.members?.split(',') ?? []) seen.add(id)
  }
  const fields = ['order_count', 'discountFen', 'revenueFen', 'memberFen'] as const
  const shares = addUp(pieces, nameKey, [...fields]).sort((a, b) => b.discountFen - a.discountFen)
  takeOff(refunds, shares)
  return shares.map((share) => {
    const { type, activity_id, name, order_count, discountFen, revenueFen, memberFen } = share
    const customer_count = members.get(nameKey(share))!.size
    return {
      type,
      activity_id,
      name,
      order_count,
      customer_count,
      discount_amount: toYuan(discountFen),
      revenue: toYuan(revenueFen),
      roi: ratio(revenueFen, discountFen),
      avg_spend: toYuan(ratio(memberFen, customer_count)),
    }
  })
}

/** Half as many as a plain report takes at once, since each order is looked up. */
const days = 15

/** What the promotions of a span gave away and brought; an order counts whole for each of its own. */
export async function loadActivityEffectStats(query: QueryRows, span: Span) {
  const shares = await readInPieces<Share>(query, span, sharesSql, { days })
  const daily = await readInPieces<Day>(query, span, daysSql, { days })
  const refunds = await readInPieces<Refund>(query, span, refundsSql)

  const eachOnce = [...new Map(refunds.map((refund) => [refund.id, refund])).values()]
  const revenueFen = sumOf(daily, 'grossFen') - sumOf(eachOnce, 'refundFen')
  const discountFen = sumOf(daily, 'discountFen')
  return {
    totalOrders: sumOf(daily, 'orders'),
    totalDiscount: toYuan(discountFen),
    totalRevenue: toYuan(revenueFen),
    roi: ratio(revenueFen, discountFen),
    promotions: effectOfEach(shares, refunds),
    trend: daily.map(({ date, discountFen }) => ({ date, value: toYuan(discountFen) })),
  }
}

export type ActivityEffect = Awaited<ReturnType<typeof loadActivityEffectStats>>
