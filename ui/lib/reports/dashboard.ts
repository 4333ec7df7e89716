/*
 * Joins one day's turnover with that day's new members and the tables' state at this moment into
 * one flat object.
 */
import type { QueryRows } from '@/common/sql'
import { localNow } from '@/common/time'
import { readRow } from '@/ui/lib/read'
import { tableStatusSql } from '@/ui/lib/tableState'
import { queryRevenueSummary } from './revenue'
import { boundsOf, inSpanSql } from './span'

type Counts = Record<'newMembers' | 'free' | 'occupied' | 'reserved', number>

export async function loadDashboardStats(query: QueryRows, day: string) {
  // The values follow the placeholders: first the day's bounds for `created_at`, then the current
  // time for the table state.
  const [revenue, counts] = await Promise.all([
    queryRevenueSummary(query, [day, day]),
    readRow<Counts>(
      query,
      `SELECT (SELECT COUNT(*) FROM members WHERE ${inSpanSql('created_at')}) AS newMembers,
              TOTAL(state = 0) AS free, TOTAL(state = 1) AS occupied, TOTAL(state = 2) AS reserved
       FROM (SELECT ${tableStatusSql} AS state FROM tables)`,
      [...boundsOf([day, day]), localNow()],
    ),
  ])
  // Aggregates without GROUP BY give one row even where there are no tables, so `counts` is set.
  return { ...revenue, ...counts! }
}

export type DashboardStats = Awaited<ReturnType<typeof loadDashboardStats>>
