/*
 * Replaces order_items by a copy whose dish_id has no foreign key, because SQLite cannot drop such
 * a constraint from a table in place. The steps depend on their order: create the new table, copy
 * the rows, drop the old table, then give the new one its name.
 */
import type { Connection } from '@/host/db/connection'
import { logOf, reported } from './helpers'

const log = logOf('009')

/**
 * Definitions by column name, in the order of the rebuilt table. dish_id has no REFERENCES clause,
 * while order_id keeps its own.
 */
const columns: Record<string, string> = {
  id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
  order_id: 'INTEGER NOT NULL REFERENCES orders (id) ON DELETE CASCADE',
  order_no: 'VARCHAR(50)',
  dish_id: 'INTEGER NOT NULL DEFAULT 0',
  dish_name: 'VARCHAR(100)',
  spec_id: 'INTEGER',
  spec_name: 'VARCHAR(50)',
  spec_selections: 'TEXT',
  price: 'DECIMAL(10,2) NOT NULL',
  quantity: 'INTEGER NOT NULL',
  discount: 'DECIMAL(5,2)',
  subtotal: 'DECIMAL(10,2)',
  is_gift: 'INTEGER DEFAULT 0',
  is_temp: 'INTEGER DEFAULT 0',
  combo_id: 'INTEGER',
  combo_name: 'VARCHAR(100)',
  combo_allow_marketing: 'INTEGER DEFAULT NULL',
  status: 'INTEGER DEFAULT 0',
  serving_status: 'INTEGER DEFAULT 0',
  refund_reason: 'VARCHAR(200)',
  refund_time: 'DATETIME',
  refund_operator: 'VARCHAR(50)',
  is_added: 'INTEGER DEFAULT 0',
  kitchen_printed: 'INTEGER DEFAULT 0',
  kitchen_printed_at: 'DATETIME',
  remark: 'TEXT',
  created_at: 'DATETIME DEFAULT CURRENT_TIMESTAMP',
}

interface Column {
  name: string
  type: string
  dflt_value: string | null
}

/** Rebuilds the order lines so that a dish that is not on the menu can have the id 0. */
export function up(db: Connection): void {
  log('修改 order_items 表：移除 dish_id 外键约束...')
  reported(log, '✗ 迁移失败:', () => {
    // The sync triggers come later and would be lost: a table that has them was rebuilt before.
    const triggers = db.prepare(
      "SELECT 1 FROM sqlite_master WHERE type = 'trigger' AND tbl_name = 'order_items'",
    )
    if (triggers.get()) {
      log('order_items 已是新结构，跳过')
      return
    }

    const present = db.prepare("SELECT * FROM pragma_table_info('order_items')").all<Column>()
    const definitions = { ...columns }
    // Columns the table has beyond the fixed list are carried over with their type and default;
    // ??= leaves the listed ones alone. An INTEGER column with the default 0 becomes INTEGER
    // DEFAULT (0), and the parentheses also admit expressions.
    for (const { name, type, dflt_value } of present) {
      definitions[name] ??= `${type}${dflt_value === null ? '' : ` DEFAULT (${dflt_value})`}`
    }
    const layout = Object.entries(definitions).map(
      ([name, definition]) => `"${name}" ${definition}`,
    )
    db.exec(`CREATE TABLE IF NOT EXISTS order_items_new (${layout.join(', ')})`)
    log('  ✓ 新表创建成功')

    const { count } = db
      .prepare('SELECT COUNT(*) AS count FROM order_items')
      .get<{ count: number }>()!
    log(`  开始复制数据 (${count} 条记录)...`)
    // Only columns of the old table are copied, by name, so the two column orders may differ.
    // Listed columns it lacks take their defaults.
    const names = present.map(({ name }) => `"${name}"`).join(', ')
    db.exec(`INSERT INTO order_items_new (${names}) SELECT ${names} FROM order_items`)
    log('  ✓ 数据复制完成')

    db.exec('DROP TABLE order_items')
    log('  ✓ 旧表已删除')
    db.exec('ALTER TABLE order_items_new RENAME TO order_items')
    log('  ✓ 新表已重命名')
    log('✓ 迁移完成：临时菜品现在可以使用 dish_id = 0')
  })
}
