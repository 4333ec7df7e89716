/*
 * Adds dpi to printers unless it is there. Rows that already exist read the default 300 as well.
 */
import type { Connection } from '@/host/db/connection'
import { columnsOf, logOf } from './helpers'

const log = logOf('007')

export function up(db: Connection): void {
  log('添加打印机DPI字段...')
  if (columnsOf(db, 'printers').includes('dpi')) {
    log('✓ dpi 字段已存在，跳过')
    return
  }
  db.exec('ALTER TABLE printers ADD COLUMN dpi INTEGER DEFAULT 300')
  log('✓ dpi 字段添加成功')
  log('迁移完成')
}
