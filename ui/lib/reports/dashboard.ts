import type { QueryRows } from '@/common/sql'
import { readRow } from '@/ui/lib/read'
import { queryRevenueSummary } from './revenue'
import { boundsOf, inSpanSql } from './span'

type Counts = Record<'newMembers' | 'free' | 'occupied' | 'reserved', number>

export async function loadDashboardStats(query: QueryRows, day: string) {
  const [revenue, counts] = await Promise.all([
    queryRevenueSummary(query, [day, day]),
    readRow<Counts>(
      query,
      `SELECT (SELECT COUNT(*) FROM members WHERE ${inSpanSql('created_at')}) AS newMembers,
              TOTAL(status = 0) AS free, TOTAL(status = 1) AS occupied, TOTAL(status = 2) AS reserved
       FROM tables`,
      boundsOf([day, day]),
    ),
  ])
  return { ...revenue, ...counts! }
}

export type DashboardStats = Awaited<ReturnType<typeof loadDashboardStats>>
