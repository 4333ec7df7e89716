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

/** One read after the other: side by side, a sale would wait behind a piece of each. */
export async function loadSalesReport(query: QueryRows, span: Span) {
  const days = await queryDailyRevenue(query, span)
  const preceding = await queryRevenueSummary(query, precedingSpan(span))
  const payMethods = await queryRevenueByPayMethod(query, span)
  const dishes = await queryDishSales(query, span)
  const members = await queryTopMembersByRevenue(query, span)
  const summary = summarise(days)
  return { span, summary, preceding, days, payMethods, dishes: dishes.slice(0, 10), members }
}
