/*
 * Creates the tables for finished and running print jobs, the state of printers and the waiting
 * queue, all tied to printers by printer_id. Each statement has IF NOT EXISTS, so a repeated run
 * keeps the tables and their rows.
 */
import type { Connection } from '@/host/db/connection'
import { logOf } from './helpers'

const log = logOf('005')

/** Creates the print records; the repair of the print data uses it too, at any time. */
export function up(db: Connection): void {
  log('创建打印历史记录表...')
  // Where foreign keys are enforced, deleting a printer only clears printer_id here. The history
  // row stays, and printer_name still tells where it was printed.
  db.exec(`
    CREATE TABLE IF NOT EXISTS print_history (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      printer_id INTEGER REFERENCES printers (id) ON DELETE SET NULL,
      printer_name VARCHAR(100),
      print_type VARCHAR(20) NOT NULL,
      content_type VARCHAR(20),
      order_no VARCHAR(50),
      table_no VARCHAR(20),
      status VARCHAR(20) DEFAULT 'pending',
      error_message TEXT,
      print_mode VARCHAR(20),
      paper_size VARCHAR(20),
      copies INTEGER DEFAULT 1,
      duration INTEGER,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      completed_at DATETIME
    );
    CREATE INDEX IF NOT EXISTS idx_print_history_printer ON print_history (printer_id);
    CREATE INDEX IF NOT EXISTS idx_print_history_status ON print_history (status);
    CREATE INDEX IF NOT EXISTS idx_print_history_created ON print_history (created_at DESC);
  `)
  log('✓ 打印历史记录表创建成功')
  // UNIQUE allows one status row per printer, so a new check has to update that row instead of
  // inserting another. The row goes when its printer is deleted.
  db.exec(`
    CREATE TABLE IF NOT EXISTS printer_status (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      printer_id INTEGER UNIQUE REFERENCES printers (id) ON DELETE CASCADE,
      online INTEGER DEFAULT 0,
      last_check DATETIME,
      last_success DATETIME,
      error_count INTEGER DEFAULT 0,
      last_error TEXT,
      paper_status VARCHAR(20),
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );
  `)
  log('✓ 打印机状态监控表创建成功')
  // The index matches reading the queue by status, highest priority first and oldest first within
  // a priority: of the pending jobs, priority 5 comes before priority 0.
  db.exec(`
    CREATE TABLE IF NOT EXISTS print_queue (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      printer_id INTEGER NOT NULL REFERENCES printers (id) ON DELETE CASCADE,
      print_type VARCHAR(20) NOT NULL,
      content TEXT NOT NULL,
      priority INTEGER DEFAULT 0,
      status VARCHAR(20) DEFAULT 'pending',
      retry_count INTEGER DEFAULT 0,
      max_retries INTEGER DEFAULT 3,
      error_message TEXT,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      scheduled_at DATETIME,
      started_at DATETIME,
      completed_at DATETIME
    );
    CREATE INDEX IF NOT EXISTS idx_print_queue_status
      ON print_queue (status, priority DESC, created_at);
  `)
  log('✓ 打印队列表创建成功')
  log('迁移完成')
}
