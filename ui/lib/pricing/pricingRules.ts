/*
 * Gathers the marketing rules that hold at a given moment by running one reader per kind, and
 * lists the tables that open orders occupy. The keys of the reader table become the keys of the
 * result.
 */
import type { Id } from '@/common/id'
import type { QueryRows } from '@/common/sql'
import {
  loadFullGiftActivities,
  loadFullReduceActivities,
  loadMemberDayActivities,
  loadSecondHalfActivities,
  loadTimeDiscounts,
  type Promotions,
} from '@/ui/lib/marketing/promotions'
import { readLevels } from '@/ui/lib/members/levels'
import { readRows } from '@/ui/lib/read'
import { isOpenSql } from '@/ui/lib/sql'

/** So that a new kind of rule asks for its reader. */
export type Readers<Rules> = {
  [Name in keyof Rules]: (query: QueryRows, moment: Date) => Promise<Rules[Name]>
}

/** The offers of a moment, kind by kind. */
export const promotionReaders: Readers<Promotions> = {
  fullReduceActivities: loadFullReduceActivities,
  timeDiscounts: loadTimeDiscounts,
  secondHalfActivities: loadSecondHalfActivities,
  memberDayActivities: loadMemberDayActivities,
  fullGiftActivities: loadFullGiftActivities,
  memberLevels: readLevels,
}

export async function loadAllActivities(query: QueryRows, moment: Date): Promise<Promotions> {
  // All readers start before the first is awaited. One that rejects makes the whole load reject,
  // so no kind is silently left out.
  const read = Object.entries(promotionReaders).map(
    async ([name, reader]) => [name, await reader(query, moment)] as const,
  )
  return Object.fromEntries(await Promise.all(read)) as unknown as Promotions
}

export const readSeatedTables = async (query: QueryRows): Promise<Id[]> => {
  // Several open orders at one table give its id once.
  const orders = await readRows<{ table_id: Id }>(
    query,
    `SELECT DISTINCT table_id FROM orders WHERE ${isOpenSql} AND table_id IS NOT NULL`,
  )
  return orders.map(({ table_id }) => table_id)
}
