import type { QueryRows } from '@/common/sql'
import { queryDishSales } from './dishSales'
import { precedingSpan } from './periods'
import {
  queryDailyRevenue,
  queryRevenueByPayMethod,
  queryRevenueSummary,
  queryTopMembersByRevenue,
  summarise,
} from './revenue'
import type { Span } from './span'

export async function loadSalesReport(query: QueryRows, span: Span) {
  const [days, preceding, payMethods, dishes, members] = await Promise.all([
    queryDailyRevenue(query, span),
    queryRevenueSummary(query, precedingSpan(span)),
    queryRevenueByPayMethod(query, span),
    queryDishSales(query, span),
    queryTopMembersByRevenue(query, span),
  ])
  const summary = summarise(days)
  return { span, summary, preceding, days, payMethods, dishes: dishes.slice(0, 10), members }
}
