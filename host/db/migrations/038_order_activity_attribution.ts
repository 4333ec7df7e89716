/*
 * Creates order_activities, which ties an order number to an activity and its discount, and
 * indexes it by order and by activity. The order number is not unique, so one order may have
 * several rows.
 */
import type { Connection } from '@/host/db/connection'
import { logOf } from './helpers'

const log = logOf('038')

export function up(db: Connection): void {
  // created_at defaults to local time, where CURRENT_TIMESTAMP would give UTC.
  db.exec(`
    CREATE TABLE IF NOT EXISTS order_activities (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      order_no TEXT NOT NULL,
      activity_type TEXT NOT NULL,
      activity_id INTEGER,
      activity_name TEXT,
      discount_amount REAL DEFAULT 0,
      detail TEXT,
      created_at TEXT DEFAULT (datetime('now', 'localtime'))
    );
    CREATE INDEX IF NOT EXISTS idx_order_activities_order ON order_activities (order_no);
    CREATE INDEX IF NOT EXISTS idx_order_activities_act
      ON order_activities (activity_type, activity_id);
  `)
  log('✓ 订单活动归因表已就绪')
}
