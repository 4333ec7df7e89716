/*
 * Builds the figures for a span of days: spending per order, sales by dish and orders by hour. The
 * spending query groups by day and band at once, and its rows are then added up by band for the
 * distribution and by day for the daily averages. The combined analysis awaits the three parts one
 * after another and grades the dishes before returning them.
 */
import { toYuan } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { gradeDishes, queryDishSales } from './dishSales'
import { percentOf, ratio } from './figures'
import { countedOrdersSql, daySql, queryHourlyRevenue } from './revenue'
import { addUp, readInPieces, sumFenSql, sumOf, type Span } from './span'

/**
 * Each band includes its lower bound and excludes its upper one, so an order of exactly 20 falls
 * into the second.
 */
const bands = [
  { range: '0-20元', from: 0, below: 20 },
  { range: '20-50元', from: 20, below: 50 },
  { range: '50-100元', from: 50, below: 100 },
  { range: '100-200元', from: 100, below: 200 },
  { range: '200-500元', from: 200, below: 500 },
  { range: '500元以上', from: 500, below: 999_999 },
]

/**
 * Yields a band's index in the list above, which is how rows find their band again. With no ELSE,
 * an amount outside them all, such as a negative one, gives NULL.
 */
const bandSql = `CASE ${bands
  .map(
    ({ from, below }, at) => `WHEN final_amount >= ${from} AND final_amount < ${below} THEN ${at}`,
  )
  .join(' ')} END`

/**
 * Sums are in fen, while least and most stay in the unit of final_amount.
 */
interface BandOfDay {
  date: string
  band: number | null
  count: number
  fen: number
  least: number
  most: number
}

export async function loadSpendingDistribution(query: QueryRows, span: Span) {
  const rows = await readInPieces<BandOfDay>(
    query,
    span,
    `SELECT ${daySql('order_time')} AS date, ${bandSql} AS band, COUNT(*) AS count,
            ${sumFenSql('final_amount')} AS fen, MIN(final_amount) AS least, MAX(final_amount) AS most
     FROM orders o WHERE ${countedOrdersSql} AND final_amount IS NOT NULL GROUP BY 1, 2 ORDER BY 1`,
  )
  // Percentages are shares of the banded orders only. The average, maximum and minimum also take
  // in rows without a band.
  const inBands = rows.filter(({ band }) => band !== null)
  return {
    avgAmount: toYuan(ratio(sumOf(rows, 'fen'), sumOf(rows, 'count'))),
    maxAmount: rows.length ? Math.max(...rows.map(({ most }) => most)) : 0,
    minAmount: rows.length ? Math.min(...rows.map(({ least }) => least)) : 0,
    bands: bands.map(({ range }, index) => {
      // A band without orders finds no rows here and still appears, with a count of 0.
      const own = rows.filter(({ band }) => band === index)
      const count = sumOf(own, 'count')
      const percentage = percentOf(count, sumOf(inBands, 'count'))
      return { range, count, totalAmount: toYuan(sumOf(own, 'fen')), percentage }
    }),
    days: addUp(rows, (row) => row.date, ['count', 'fen']).map(({ date, count, fen }) => ({
      date,
      avgAmount: toYuan(fen / count),
    })),
  }
}

export type Spending = Awaited<ReturnType<typeof loadSpendingDistribution>>

export async function loadHourlyDistribution(query: QueryRows, span: Span) {
  const hours = await queryHourlyRevenue(query, span)
  // With no orders at all the peak is 0: peakHour is then 0, but no hour is marked as peak. On a
  // tie peakHour is the first such hour, while isPeak marks them all.
  const peakOrders = Math.max(...hours.map(({ orderCount }) => orderCount))
  return {
    peakOrders,
    peakHour: hours.findIndex(({ orderCount }) => orderCount === peakOrders),
    hours: hours.map((hour) => ({
      ...hour,
      percentage: percentOf(hour.orderCount, sumOf(hours, 'orderCount')),
      isPeak: peakOrders > 0 && hour.orderCount === peakOrders,
    })),
  }
}

export type Hourly = Awaited<ReturnType<typeof loadHourlyDistribution>>

export async function runAdvancedAnalysis(query: QueryRows, span: Span) {
  const spending = await loadSpendingDistribution(query, span)
  const dishes = await queryDishSales(query, span)
  const hourly = await loadHourlyDistribution(query, span)
  return { spending, dishes: gradeDishes(dishes), hourly }
}

export type Analysis = Awaited<ReturnType<typeof runAdvancedAnalysis>>
