/*
 * Adds paper_size to printers unless it is there. Rows that already exist read the default '80mm'
 * as well.
 */
import type { Connection } from '@/host/db/connection'
import { columnsOf, logOf } from './helpers'

const log = logOf('006')

export function up(db: Connection): void {
  log('添加打印机纸张规格字段...')
  if (columnsOf(db, 'printers').includes('paper_size')) {
    log('✓ paper_size 字段已存在，跳过')
    return
  }
  db.exec("ALTER TABLE printers ADD COLUMN paper_size VARCHAR(50) DEFAULT '80mm'")
  log('✓ paper_size 字段添加成功')
  log('迁移完成')
}
