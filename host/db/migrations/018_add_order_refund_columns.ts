/*
 * Adds the refund time and operator columns to orders, giving a database that has one of them just
 * the other.
 */
import type { Connection } from '@/host/db/connection'
import { columnsOf, logOf, reported } from './helpers'

const log = logOf('018')

export function up(db: Connection): void {
  log('添加订单退款字段...')
  reported(log, '迁移失败:', () => {
    const present = columnsOf(db, 'orders')
    for (const [column, type] of [
      ['refund_time', 'DATETIME'],
      ['refund_operator', 'VARCHAR(50)'],
    ]) {
      // SQLite's ADD COLUMN has no IF NOT EXISTS and fails on a name already there.
      if (present.includes(column)) {
        log(`${column} 字段已存在，跳过`)
        continue
      }
      db.exec(`ALTER TABLE orders ADD COLUMN ${column} ${type}`)
      log(`✓ 添加 ${column} 字段`)
    }
    log('订单退款字段迁移完成')
  })
}
