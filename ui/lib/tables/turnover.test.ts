/*
 * Checks the turnover report against a real schema, with orders and refunds placed on and just
 * beyond the edges of a span of 40 days.
 */
import { expect, test } from 'vitest'
import { migratedDatabase, queryRowsOf } from '@/testing/database'
import { salesOf } from '@/testing/sales'
import { readTurnover } from './turnover'

test('orders count when they are paid and refunds when they are made, over the pieces of a span', async () => {
  const db = migratedDatabase()
  db.exec(`INSERT INTO tables (id, number) VALUES (1, 'A1'), (2, 'A2'), (3, 'A3')`)
  const { order, refund, dishRefund } = salesOf(db)
  const dine = (
    no: string,
    table_id: number | null,
    from: string,
    pay_time: string,
    status = 'completed',
  ) => order(no, from, 100, { table_id, pay_time, status })
  // Opened the year before, but paid in the first second of the span, so it counts; the next one
  // is paid in the last second.
  dine('overnight', 2, '2024-12-31 23:30:00', '2025-01-01 00:00:00')
  dine('last', 2, '2025-02-09 22:59:59', '2025-02-09 23:59:59')
  dishRefund('last', '2025-02-09 23:59:59', 30.1)
  dine('refunded', 2, '2025-01-05 12:00:00', '2025-01-05 12:10:00', 'refunded')
  refund('refunded', '2025-01-06 12:00:00', 100)
  // Paid before the span and refunded within it: only the 20 given back shows, as negative
  // revenue.
  dine('before', 3, '2024-12-20 12:00:00', '2024-12-20 13:00:00', 'partial_refunded')
  refund('before', '2025-01-02 12:00:00', 20)
  dine('after', 1, '2025-02-09 23:00:00', '2025-02-10 00:00:00')
  dine('merged', 1, '2025-01-05 12:00:00', '2025-01-05 12:10:00', 'merged')
  dine('takeaway', null, '2025-01-05 12:00:00', '2025-01-05 12:10:00')

  // Table A2 has dining times of 30, 60 and 10 minutes, so 33 on average, and 300 - 30.1 - 100 =
  // 169.9 of revenue. Three orders in 40 days are 0.075, shown as 0.1.
  expect(await readTurnover(queryRowsOf(db), ['2025-01-01', '2025-02-09'])).toMatchObject({
    rows: [
      { number: 'A2', order_count: 3, turnoverRate: '0.1', avg_minutes: 33, revenue: 169.9 },
      { number: 'A1', order_count: 0, turnoverRate: '0.0', avg_minutes: null, revenue: 0 },
      { number: 'A3', order_count: 0, revenue: -20 },
    ],
    totalOrders: 3,
    avgMinutes: 33,
    totalRevenue: 149.9,
  })
  // One order on one day over three tables.
  const oneDay = await readTurnover(queryRowsOf(db), ['2025-01-01', '2025-01-01'])
  expect(oneDay.avgTurnover).toBe('0.3')
})
