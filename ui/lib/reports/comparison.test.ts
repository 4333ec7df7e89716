/*
 * Pins down the edge cases of comparing two periods, and the scales of a chart with two axes.
 */
import { expect, it } from 'vitest'
import { byCalendar, change, growth, pairDailyRevenue } from './comparison'
import { twinAxes } from './twinAxes'

// The two differ only in what they compare with. After 0, a rise is 100 on the card and 0 in the
// row; after -40, a rise to 100 is 140 / 40, or 350 percent, against 0.
it.each([
  { current: 30, previous: 20, onCard: 50, inRow: 50 },
  { current: 5, previous: 0, onCard: 100, inRow: 0 },
  { current: 0, previous: 0, onCard: 0, inRow: 0 },
  { current: -10, previous: 10, onCard: -200, inRow: -200 },
  { current: 100, previous: -40, onCard: 350, inRow: 0 },
])('$current after $previous', ({ current, previous, onCard, inRow }) => {
  expect([change(current, previous), growth(current, previous)]).toEqual([onCard, inRow])
})

it('sets the days that one period lacks against zeros', () => {
  const day = { orderCount: 2, netAmount: 50 }
  expect(pairDailyRevenue([{ orderCount: 3, netAmount: 40 }], [day, day])).toMatchObject([
    { dayLabel: '第1天', orderChange: 50, revenueChange: -20 },
    { dayLabel: '第2天', currentOrders: 0, previousRevenue: 50, revenueChange: -100 },
  ])
})

// The period starts on the 21st, so the 22nd takes the second place and the 23rd stays as a zero
// between the two sales.
it('keeps the place of a day that sold nothing', () => {
  const figures = { orderCount: 2, netAmount: 50 }
  const days = ['2026-12-22', '2026-12-24'].map((date) => ({ date, ...figures }))
  const places = byCalendar(days, '2026-12-21').map(({ orderCount }) => orderCount)
  expect(places).toEqual([0, 2, 0, 2])
  expect(byCalendar([], '2026-12-21')).toEqual([])
})

it.each([
  { amounts: [37_330.6], counts: [251] },
  { amounts: [260, -180], counts: [1, 0] },
  { amounts: [-0.5], counts: [0] },
  { amounts: [0], counts: [7] },
])('gives $amounts and $counts room on the same grid lines', ({ amounts, counts }) => {
  const scales = twinAxes(amounts, counts)
  // Dividing by the interval gives the ends in grid steps from zero; equal steps mean that both
  // axes share their lines.
  const lines = ({ min, max, interval }: typeof scales.counts) => [min / interval, max / interval]
  expect(lines(scales.counts)).toEqual(lines(scales.amounts))
  expect(scales.amounts.min).toBeLessThanOrEqual(Math.min(...amounts))
  expect(scales.amounts.max).toBeGreaterThanOrEqual(Math.max(...amounts))
  // Even when all counts are 0 the axis must reach 1.
  expect(scales.counts.max).toBeGreaterThanOrEqual(Math.max(1, ...counts))
  expect(scales.counts.interval % 1).toBe(0)
})
