/*
 * Creates the tables for stock changes and stock counts with their indexes. An adjustment stands
 * alone, with the stock before and after it, while a count is one stock_checks row with a
 * stock_check_items row for each dish. IF NOT EXISTS keeps existing tables and rows on a repeated
 * run.
 */
import type { Connection } from '@/host/db/connection'
import { logOf } from './helpers'

const log = logOf('016')

export function up(db: Connection): void {
  log('开始添加库存管理表...')
  // With foreign keys enforced, deleting a dish removes its adjustments, but a dish that occurs in
  // a count cannot be deleted; deleting a count removes its items. actual_stock may be null and
  // has no default, so a line can exist before its dish is counted, whereas system_stock must be
  // given at once. check_no must be unique. CURRENT_TIMESTAMP stores UTC.
  db.exec(`
    CREATE TABLE IF NOT EXISTS stock_adjustments (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      dish_id INTEGER NOT NULL REFERENCES dishes (id) ON DELETE CASCADE,
      dish_name VARCHAR(100) NOT NULL,
      adjust_type VARCHAR(20) NOT NULL,
      before_stock INTEGER NOT NULL,
      adjust_amount INTEGER NOT NULL,
      after_stock INTEGER NOT NULL,
      reason VARCHAR(200),
      operator_id INTEGER REFERENCES employees (id),
      operator_name VARCHAR(50),
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS stock_checks (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      check_no VARCHAR(50) UNIQUE NOT NULL,
      status VARCHAR(20) DEFAULT 'pending',
      total_items INTEGER DEFAULT 0,
      checked_items INTEGER DEFAULT 0,
      diff_items INTEGER DEFAULT 0,
      diff_amount INTEGER DEFAULT 0,
      operator_id INTEGER REFERENCES employees (id),
      operator_name VARCHAR(50),
      remark TEXT,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      completed_at DATETIME
    );

    CREATE TABLE IF NOT EXISTS stock_check_items (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      check_id INTEGER NOT NULL REFERENCES stock_checks (id) ON DELETE CASCADE,
      dish_id INTEGER NOT NULL REFERENCES dishes (id),
      dish_name VARCHAR(100) NOT NULL,
      system_stock INTEGER NOT NULL,
      actual_stock INTEGER,
      diff_amount INTEGER DEFAULT 0,
      status VARCHAR(20) DEFAULT 'pending',
      remark TEXT,
      checked_at DATETIME
    );

    CREATE INDEX IF NOT EXISTS idx_stock_adjustments_dish_id ON stock_adjustments (dish_id);
    CREATE INDEX IF NOT EXISTS idx_stock_adjustments_created_at ON stock_adjustments (created_at);
    CREATE INDEX IF NOT EXISTS idx_stock_adjustments_operator_id ON stock_adjustments (operator_id);
    CREATE INDEX IF NOT EXISTS idx_stock_checks_status ON stock_checks (status);
    CREATE INDEX IF NOT EXISTS idx_stock_checks_created_at ON stock_checks (created_at);
    CREATE INDEX IF NOT EXISTS idx_stock_check_items_check_id ON stock_check_items (check_id);
    CREATE INDEX IF NOT EXISTS idx_stock_check_items_dish_id ON stock_check_items (dish_id);
  `)
  log('库存管理表创建完成')
}
