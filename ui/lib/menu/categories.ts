import type { Id } from '@/common/id'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { readRows } from '@/ui/lib/read'
import { mustChangeRow, updateById } from '@/ui/lib/sql'

export interface Category {
  id: Id
  name: string
  sort: number | null
  server_id: Id | null
}

export const readCategories = (query: QueryRows) =>
  readRows<Category>(
    query,
    `SELECT id, name, sort, server_id FROM dish_categories
     WHERE COALESCE(parent_id, 0) = 0 ORDER BY sort, id`,
  )

/** A category that keeps its number is not written, and so goes on following head office. */
export const categoryOrder = (categories: Category[]): GuardedStatement[] =>
  categories.flatMap(({ id, sort }, position) =>
    sort === position ? [] : mustChangeRow(updateById('dish_categories', id, { sort: position })),
  )
