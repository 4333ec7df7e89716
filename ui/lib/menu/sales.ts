import type { Id } from '@/common/id'
import type { QueryRows } from '@/common/sql'
import { readRows } from '@/ui/lib/read'
import { isLiveLineSql } from '@/ui/lib/sql'

/** How much of each dish was ordered in the last thirty days, by dish id. */
export async function readSales(query: QueryRows): Promise<Map<string, number>> {
  // Only orders have an index on their time.
  const rows = await readRows<{ dish_id: Id; sold: number }>(
    query,
    `SELECT dish_id, SUM(quantity) AS sold FROM order_items
     WHERE order_id IN (SELECT id FROM orders WHERE created_at >= datetime('now', '-30 days'))
       AND ${isLiveLineSql}
     GROUP BY dish_id`,
  )
  return new Map(rows.map(({ dish_id, sold }) => [String(dish_id), sold]))
}
