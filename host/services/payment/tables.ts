import type { Connection } from '@/host/db/connection'
import { columnsOf } from '@/host/db/migrations/helpers'

/** The gateway's tables stand outside the migration chain, and are made at every start. */
export function initDatabase(db: Connection): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS payment_gateway_config (
      id INTEGER PRIMARY KEY CHECK (id = 1),
      server_url TEXT,
      merchant_no TEXT,
      api_key TEXT,
      api_secret TEXT,
      enabled INTEGER DEFAULT 0,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );
    CREATE TABLE IF NOT EXISTS online_payment_orders (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      order_no TEXT UNIQUE,
      platform_order_no TEXT,
      local_order_id INTEGER,
      channel TEXT,
      amount REAL,
      status TEXT DEFAULT 'pending',
      qrcode_url TEXT,
      trade_no TEXT,
      pay_time DATETIME,
      error_msg TEXT,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_online_payment_orders_platform_no
      ON online_payment_orders (platform_order_no);
    CREATE INDEX IF NOT EXISTS idx_online_payment_orders_created_at
      ON online_payment_orders (created_at);
  `)
  // Whether somebody has seen to a payment without a sale; earlier versions noted that as an error.
  if (!columnsOf(db, 'online_payment_orders').includes('is_settled'))
    db.transaction(() =>
      db.exec(`
        ALTER TABLE online_payment_orders ADD COLUMN is_settled INTEGER NOT NULL DEFAULT 0;
        UPDATE online_payment_orders SET is_settled = 1 WHERE error_msg IS NOT NULL
      `),
    )
}
