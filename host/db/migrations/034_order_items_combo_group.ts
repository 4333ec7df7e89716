import type { Connection } from '@/host/db/connection'
import { addColumns, change, logOf } from './helpers'

const log = logOf('034')

/** Older versions kept the mark of a combo's lines in the column of the combo's id. */
export function up(db: Connection): void {
  addColumns(db, log, 'order_items', { combo_group_id: 'VARCHAR(64)' })
  const moved = change(
    db,
    `UPDATE order_items SET combo_group_id = combo_id, combo_id = NULL
      WHERE typeof(combo_id) = 'text' AND combo_id LIKE 'combo\\_%' ESCAPE '\\'`,
  )
  log(`✓ 已迁移 ${moved} 条套餐分组标记`)
}
