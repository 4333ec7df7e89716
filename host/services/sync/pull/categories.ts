import type { Id } from '@/common/id'
import { readList } from '@/common/json'
import type { Connection } from '@/host/db/connection'
import { PASS_THROUGH } from '@/host/db/syncMarks'
import { applier } from './applier'
import { findKnown, writeKnown } from './catalogue'
import { findRow } from './rows'

/* Every store is born with categories that head office has too, which then take their place. */

const scopedByType = ['time_discounts', 'member_day_activities', 'full_gift_activities']

/** Where a category's id stands in the list of a rule. */
const rulesForCategories = [
  { table: 'second_half_price', list: 'category_ids', only: 'TRUE' },
  ...scopedByType.map((table) => ({ table, list: 'scope_ids', only: "scope_type = 'category'" })),
]

function replaceCategory(db: Connection, from: Id, to: Id, whoseRules = 'TRUE'): void {
  for (const table of ['dishes', 'combo_packages'])
    db.prepare(`UPDATE ${table} SET category_id = ?, ${PASS_THROUGH} WHERE category_id = ?`).run(
      to,
      from,
    )
  for (const { table, list, only } of rulesForCategories) {
    const rules = db
      .prepare(`SELECT id, ${list} AS ids FROM ${table} WHERE ${only} AND ${whoseRules}`)
      .all()
    for (const { id, ids } of rules) {
      const named = readList(ids).map(String)
      if (!named.includes(String(from))) continue
      const renamed = named.map((each) => (each === String(from) ? String(to) : each))
      db.prepare(`UPDATE ${table} SET ${list} = ?, ${PASS_THROUGH} WHERE id = ?`).run(
        JSON.stringify(renamed),
        id,
      )
    }
  }
  db.prepare('DELETE FROM dish_categories WHERE id = ?').run(from)
}

/** Rules of head office name its categories by their ids, so the store's own one gets another. */
function makeRoom(db: Connection, id: Id): void {
  const columns = 'name, parent_id, sort, image, created_at'
  const moved = db
    .prepare(
      `INSERT INTO dish_categories (${columns}) SELECT ${columns} FROM dish_categories WHERE id = ?`,
    )
    .run(id)
  replaceCategory(db, id, moved.lastInsertRowid, 'server_id IS NULL')
}

export const categories = applier((target, change) => {
  const inTheWay = findRow(target, 'id = ? AND server_id IS NULL', change.cloudId)
  if (inTheWay) makeRoom(target.db, inTheWay.id)
  writeKnown(target, change)
  const own = findRow(target, 'name = ? AND server_id IS NULL', change.data.name)
  if (own) replaceCategory(target.db, own.id, findKnown(target, change)!.id)
})
