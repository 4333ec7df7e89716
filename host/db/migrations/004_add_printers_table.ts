/*
 * Creates the printers table unless the database already has one. An existing table is left as it
 * is, whatever its columns.
 */
import type { Connection } from '@/host/db/connection'
import { columnsOf, hasTable, logOf } from './helpers'

const log = logOf('004')

export function up(db: Connection): void {
  log('检查打印机配置表...')
  if (hasTable(db, 'printers')) {
    // device_name only selects the message here; both cases return before any schema change.
    log(
      columnsOf(db, 'printers').includes('device_name')
        ? '✓ 打印机配置表已存在（新结构），跳过创建'
        : '✓ 打印机配置表已存在，跳过迁移',
    )
    return
  }
  db.exec(`
    CREATE TABLE IF NOT EXISTS printers (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name VARCHAR(100) NOT NULL,
      type VARCHAR(20),
      device_name VARCHAR(255),
      config TEXT,
      connection_type VARCHAR(20) DEFAULT 'usb',
      connection_config TEXT,
      print_mode VARCHAR(20) DEFAULT 'html',
      escpos_config TEXT,
      status INTEGER DEFAULT 1,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );
  `)
  log('✓ 打印机配置表创建成功')
  log('迁移完成')
}
