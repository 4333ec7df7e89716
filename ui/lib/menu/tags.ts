/*
 * Reads `dish_tags` by `sort` and then `id`, either whole or only the rows with status 1.
 */
import type { Id } from '@/common/id'
import type { QueryRows } from '@/common/sql'
import { readRows } from '@/ui/lib/read'

export interface Tag {
  id: Id
  name: string
  color: string | null
  sort: number | null
  status: number
  created_at: string | null
  server_id: Id | null
}

/**
 * Rows without a `sort` come first, as SQLite puts NULL before numbers.
 */
export const loadDishTags = (query: QueryRows) =>
  readRows<Tag>(query, 'SELECT * FROM dish_tags ORDER BY sort, id')

export const loadActiveTags = (query: QueryRows) =>
  readRows<Tag>(query, 'SELECT * FROM dish_tags WHERE status = 1 ORDER BY sort, id')
