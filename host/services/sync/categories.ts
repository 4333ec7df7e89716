import type { Id } from '@/common/id'
import type { SqlValue } from '@/common/sql'
import type { Connection } from '@/host/db/connection'
import { defaultCategories } from '@/host/db/migrations/defaultRows'
import { localIdOf } from './writes'

/*
 * A store's own categories are not exchanged, and its tills number theirs alike. Between them count
 * only those of head office, and those that every store is born with: whatever has become of their
 * rows, their ids stand for their names.
 */

const bornNames = new Map(defaultCategories.map((name, index) => [String(index + 1), name]))

/** The category here that a frame means. */
export const categoryMeant = (db: Connection, sent: SqlValue): Id | undefined =>
  db
    .prepare(
      `SELECT id FROM dish_categories WHERE server_id = ? OR name = ?
       ORDER BY server_id IS NULL, id LIMIT 1`,
    )
    .get<{ id: Id }>(sent, bornNames.get(String(sent)) ?? null)?.id

/** The id by which the others know a category; null when it would mean another one to them. */
export function categoryToSend(db: Connection, id: Id): string | null {
  const category = db.prepare('SELECT name, server_id FROM dish_categories WHERE id = ?').get(id)
  if (category?.server_id != null) return String(category.server_id)
  const [bornId] = [...bornNames].find(([, name]) => name === category?.name) ?? []
  const sent = bornId ?? (bornNames.has(String(id)) ? null : String(id))
  return localIdOf(db, 'dish_categories', sent) === null ? sent : null
}
